#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

#include <zelk/log.h>
#include <zelk/thread.h>

namespace zelk {

class LogQueue;

/// Writes the logs that are owned by a shared_ptr, so that their callers do not wait for the disk,
/// and rotates files that have grown too large. Thread-safe.
class _LoggingThread final : public Thread {
public:
    static _LoggingThread& Get();

    /// Schedules the log's queued lines for writing. Returns false if the thread is not running or
    /// cannot keep up, in which case the caller must write them.
    bool Write(const std::shared_ptr<Log>& log, LogQueue& queue);

    /// Writes the queued lines of all logs on the calling thread.
    static void Flush();

    /// Writes everything and stops the thread. Afterwards callers write their own lines.
    void Shutdown();

private:
    using Clock = std::chrono::steady_clock;

    _LoggingThread() : Thread("LoggingThread") {}

    void OnLibStartup(CommandLine& commandLine) override;
    /// Other objects log during their cleanup, so the thread keeps running until Shutdown.
    void OnLibCleanup() override {}
    bool Startup() override;
    bool Execute() override;
    void Cleanup() override;
    bool OnException(const Exception*) override { return true; }

    vector<std::shared_ptr<Log>> WaitForWork();
    void CheckSizes();

    std::mutex m_Lock; // lock order: before a LogQueue's lock
    std::condition_variable m_Changed;
    vector<std::shared_ptr<Log>> m_Logs; // logs with queued lines
    bool m_Open = false; // the thread accepts work
    bool m_Asleep = false;

    // Settings for rotation by size; set before the thread starts.
    float m_Interval = 0;
    int64 m_SizeLimit = 0;
    Clock::time_point m_NextCheck;
};

}
