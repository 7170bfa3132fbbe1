#include "report/loggingthread.h"

#include <algorithm>
#include <utility>

#include <zelk/calltrace.h>
#include <zelk/commandline.h>
#include <zelk/file.h>
#include <zelk/format.h>

#include "report/logqueue.h"

namespace zelk {
namespace {

/// After each write the thread lets lines accumulate for this long. Callers do not have to wake it
/// during that time.
constexpr std::chrono::milliseconds k_BatchDelay{5};

constexpr float k_MinInterval = 0.1f;
constexpr float k_MaxInterval = 1e9f;

}

_LoggingThread& _LoggingThread::Get()
{
    static _LoggingThread& thread = *new _LoggingThread;
    return thread;
}

bool _LoggingThread::Write(const std::shared_ptr<Log>& log, LogQueue& queue)
{
    std::lock_guard hold(m_Lock);
    if (!m_Open || queue.IsOverfull())
        return false;

    m_Logs.push_back(log);
    // Set under the lock; otherwise the thread could drain the queue before the flag is set.
    queue.SetScheduled();
    if (m_Asleep)
        m_Changed.notify_one();
    return true;
}

void _LoggingThread::Flush()
{
    Log::ForEach([](Log& log) { log.WriteQueued(); });
}

void _LoggingThread::Shutdown()
{
    _CallEntry here;

    Signal(0);
    {
        // Notify under the lock, so that the thread cannot miss the new run level.
        std::lock_guard hold(m_Lock);
        m_Changed.notify_one();
    }
    WaitFor();
}

void _LoggingThread::OnLibStartup(CommandLine& commandLine)
{
    _CallEntry here;

    constexpr const char* k_Switch = "LogCleanup";
    m_Interval = commandLine.GetArgument(k_Switch, 0, "900").Float32();
    m_SizeLimit = commandLine.GetArgument(k_Switch, 1, "5").Int64() << 20;
    LogStatus(SFormat("Log files greater than %lld bytes will be cleaned up every %g seconds",
                      m_SizeLimit, m_Interval));
    Start();
}

bool _LoggingThread::Startup()
{
    LogInfo("Logging thread starting up");
    std::lock_guard hold(m_Lock);
    m_Open = true;
    return true;
}

void _LoggingThread::Cleanup()
{
    vector<std::shared_ptr<Log>> logs; // may hold the last references; released outside the lock
    {
        std::lock_guard hold(m_Lock);
        m_Open = false;
        logs.swap(m_Logs);
    }
    Flush();
}

bool _LoggingThread::Execute()
{
    for (const std::shared_ptr<Log>& log : WaitForWork())
        log->WriteQueued();
    if (Clock::now() >= m_NextCheck)
        CheckSizes();
    return true;
}

vector<std::shared_ptr<Log>> _LoggingThread::WaitForWork()
{
    std::unique_lock hold(m_Lock);
    m_Changed.wait_for(hold, k_BatchDelay, [this] { return !IsRunning(); });
    m_Asleep = true;
    m_Changed.wait_until(hold, m_NextCheck, [this] { return !IsRunning() || !m_Logs.empty(); });
    m_Asleep = false;
    return std::exchange(m_Logs, {});
}

void _LoggingThread::CheckSizes()
{
    _CallEntry here;

    // Unlike std::clamp, this also handles NaN.
    const float seconds = std::max(k_MinInterval, std::min(k_MaxInterval, m_Interval));
    m_NextCheck = Clock::now() + std::chrono::milliseconds(static_cast<int64>(seconds * 1000));

    LogDebug("Running Log cleanup...");
    Log::ForEach([this](Log& log) {
        const Path file = log.Filename();
        if (file.Empty())
            return;

        log.WriteQueued();
        const int64 size = File::Size(file);
        LogDebug(file + SFormat(": %lld bytes", size));
        if (size <= m_SizeLimit)
            return;
        try {
            log.SetFile(file);
            log.DoLog(LogLevel::Info, "Flushed log '" + log.Name() + "' :  " + file);
        } catch (const Exception&) {
            // The exception has been logged, and the log keeps its current file.
        }
    });
}

}
