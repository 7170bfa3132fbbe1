#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>

#include <zelk/log.h>
#include <zelk/thread.h>

namespace zelk {

class LogQueue;

/// Writes the lines of the logs that shared pointers own, so that their callers needn't wait for a
/// disk, and begins files anew that have grown too large.
class _LoggingThread final : public Thread {
public:
    static _LoggingThread& Get();

    /// Lets the thread write what waits in a log. False when it doesn't run, or can't keep up:
    /// the caller then writes.
    bool Write(const std::shared_ptr<Log>& log, LogQueue& queue);

    /// Writes every line that waits in any log, on the calling thread.
    static void Flush();

    /// Ends the thread after everything has been written. Callers then write by themselves.
    void Shutdown();

private:
    using Clock = std::chrono::steady_clock;

    _LoggingThread() : Thread("LoggingThread") {}

    void OnLibStartup(CommandLine& commandLine) override;
    /// It serves the others' last words too: Shutdown ends it.
    void OnLibCleanup() override {}
    bool Startup() override;
    bool Execute() override;
    void Cleanup() override;
    bool OnException(const Exception*) override { return true; }

    vector<std::shared_ptr<Log>> WaitForWork();
    void CheckSizes();

    std::mutex m_Lock; // before the lock of a log's queue
    std::condition_variable m_Changed;
    vector<std::shared_ptr<Log>> m_Logs; // those with lines that wait
    bool m_Open = false; // the thread comes for what is announced
    bool m_Asleep = false;

    // Of the size checks; set before the thread starts.
    float m_Interval = 0;
    int64 m_SizeLimit = 0;
    Clock::time_point m_NextCheck;
};

}
