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

/// For so long the thread lets lines gather after it has written some. Meanwhile nobody who logs
/// has to wake it.
constexpr std::chrono::milliseconds k_Gather{5};

constexpr float k_ShortestInterval = 0.1f;
constexpr float k_LongestInterval = 1e9f;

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
    // Under the lock, so that the thread can't have emptied the queue before it is announced.
    queue.SetAnnounced();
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
        // The thread either waits already or is yet to look at its run level.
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
    vector<std::shared_ptr<Log>> logs; // may be the last to hold them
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
    m_Changed.wait_for(hold, k_Gather, [this] { return !IsRunning(); });
    m_Asleep = true;
    m_Changed.wait_until(hold, m_NextCheck, [this] { return !IsRunning() || !m_Logs.empty(); });
    m_Asleep = false;
    return std::exchange(m_Logs, {});
}

void _LoggingThread::CheckSizes()
{
    _CallEntry here;

    // In this order also what is no number gets a value.
    const float seconds = std::max(k_ShortestInterval, std::min(k_LongestInterval, m_Interval));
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
            // It is logged, and the log goes on in the file that it has.
        }
    });
}

}
