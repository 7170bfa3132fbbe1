#pragma once

#include <chrono>

#include <zelk/guarded.h>

#include "masterlink.h"

namespace plonix {

class Job;
class ProcessingWorkMsg;

/// Sends the status of units of work, and keeps each ended unit until the master has acknowledged
/// its result. A result that a broken connection has lost can then be sent again.
///
/// Thread-safe. Never sends while it holds its lock.
class WorkResults {
public:
    using Clock = std::chrono::steady_clock;

    explicit WorkResults(MasterLink& master) : m_Master(master) {}

    /// Call this before Send, because the acknowledgement can arrive at once.
    void Keep(std::shared_ptr<Job> unit, int status);
    /// Sends a ProcessingWorkMsg or a FinishedWorkMsg, whether or not its unit is kept.
    void Send(const std::shared_ptr<ProcessingWorkMsg>& report, Clock::time_point now);
    /// Sends a FinishedWorkMsg for each kept result that was last sent at least `age` ago, unless
    /// that message is still queued.
    void Resend(Clock::time_point now, Clock::duration age);
    void Forget(const UID& workID);

    bool IsKept(const UID& workID) const;
    vector<std::shared_ptr<Job>> KeptUnits() const;

private:
    struct Result {
        std::shared_ptr<Job> unit;
        int status;
        UID messageID{}; // of the last report; null while a thread is sending one
        Clock::time_point sent{};
    };

    /// Returns the results that are due, and marks them as being sent.
    map<UID, Result> Claim(Clock::time_point cutoff);
    void RecordSent(const UID& workID, const UID& messageID, Clock::time_point now);

    MasterLink& m_Master;
    Guarded<map<UID, Result>> m_Kept;
};

}
