#pragma once

#include <functional>

#include <plonix/clock.h>
#include <zelk/guarded.h>
#include <zelk/log.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

class ClientEngine;
class Job;
struct Farm;

/// Decides which sleeping engines to wake.
///
/// It works in cycles of one or more turns. A cycle serves one job: it counts the online engines
/// that could take the job, and wakes others until there are as many as the job can use. A cycle
/// without a job keeps "MinOnlineEngines" idle engines available.
///
/// AddJob is thread-safe; the other members belong to one thread.
class WakePlanner {
public:
    using WakeFunction = std::function<void(const ClientEngine&)>;

    WakePlanner(Farm& farm, WakeFunction wake) : m_Farm(farm), m_Wake(std::move(wake)) {}

    /// Call it before the first turn. Without a log, nothing is logged.
    void SetLog(std::shared_ptr<Log> log) { m_Log = std::move(log); }
    void Write(const String& line, LogLevel level = LogLevel::Debug) const;

    /// Queues a job that is about to be inserted.
    void AddJob(const UID& id, TimePoint now);
    /// Returns how long to wait before the next turn.
    Timeout Turn(const Moment& now);
    /// Forgets the jobs. The next turn reads them from the farm again.
    void Reset();

private:
    struct Arrival {
        UID job;
        TimePoint time;
    };

    struct EngineInfo {
        std::shared_ptr<ClientEngine> engine;
        bool handled = false; // in this cycle
        bool online = false; // at the start of this cycle
        unsigned int wakeCount = 0;
        TimePoint nextWake;
    };

    // The queues of jobs
    void QueueLoadedJobs();
    void QueueArrivals(TimePoint now);
    void OfflineCleanup();
    bool CannotUseEnginesNow(const Job& job, const Moment& now) const;
    void FindNextJob(const Moment& now);

    // The engines
    void ForgetRemovedEngines();
    void UpdateData(TimePoint now);
    uint64 EnginesWanted() const;
    vector<EngineInfo*> GetEnginesForCurrentJob(TimePoint now);
    String WhyNotEligible(const EngineInfo& info, TimePoint now) const;
    bool IsBusy(const ClientEngine& engine, Time now) const;

    // Cycles
    void BeginCycle(const Moment& now);
    bool WakeGoodEngines(int& budget, const Moment& now);
    bool CountOrWake(EngineInfo& info, const Moment& now);
    String Subject(const char* jobPrefix) const;

    Farm& m_Farm;
    const WakeFunction m_Wake;
    std::shared_ptr<Log> m_Log;

    Guarded<vector<Arrival>> m_Arrivals;
    bool m_QueuedLoadedJobs = false;
    deque<UID> m_Pending;
    deque<UID> m_Processed; // jobs that cannot use engines now; they follow the pending ones

    std::shared_ptr<const Job> m_CurrentJob; // null in a cycle for idle engines
    bool m_KeepsFailing = false; // the current job, so that it gets one engine at a time
    uint64 m_CurrentCount = 0; // the engines that the cycle has yet to count or wake
    map<UID, EngineInfo> m_Engines;
};

}
