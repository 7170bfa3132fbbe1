#pragma once

#include <zelk/thread.h>
#include <zelk/trigger.h>

#include "dispatch/wakeplanner.h"

namespace plonix {

/// Runs the wake-on-LAN turns while this master is the primary, and writes "WOL.log".
///
/// AddJob is thread-safe. StartWOL and StopWOL must not overlap.
class WOLThread : private Thread {
public:
    /// Only stores the reference: the farm is still being constructed.
    explicit WOLThread(Farm& farm);
    ~WOLThread() override;

    void StartWOL();
    /// Blocks until the thread has ended.
    void StopWOL();
    void AddJob(const UID& id);

private:
    bool Startup() override;
    bool Execute() override;
    void Cleanup() override;
    bool OnException(const Exception* e) override;

    WakePlanner m_Planner;
    Trigger m_Stop;
    std::once_flag m_LogOpened;
};

}
