#pragma once

#include <cstdio>
#include <optional>

#include <plonix/clock.h>
#include <zelk/guarded.h>
#include <zelk/uid.h>

// Staggering limits how many units start within a window of time.
namespace plonix {

using namespace zelk;

class DispatchLog;
struct DistributionOptions;

/// The rule of a job, a pool or a product: at most `count` units within `start` seconds.
struct StaggerSettings {
    enum Mode : int {
        AllWork = 0, ///< One window for all engines. Unknown modes act like this one.
        WorkOnEngines = 1, ///< One window for each engine.
        NewEngines = 2, ///< One window, for the engines that run no unit under the rule yet.
    };
    enum class Source { Job, Pool, Product };

    bool IsOn() const { return count > 0 && start > 0; }
    bool DependsOnEngine() const { return mode == WorkOnEngines || mode == NewEngines; }
    const char* SourceName() const;
    /// The dispatch log's reason for a full window.
    String Refusal() const;

    unsigned int count = 0;
    float start = 0;
    int mode = AllWork;
    Source source = Source::Job;
    UID sourceID;
};

/// When each job was last dispatched, and the unfinished units in each rule's current window.
///
/// Thread-safe. Its lock is a leaf.
class JobLastDispatchMap {
public:
    /// Opens a new window if the last one has closed.
    [[nodiscard]] bool HitStaggerLimit(const StaggerSettings& rule, const UID& engine,
                                       TimePoint now);
    void DispatchedFrom(const UID& job, const UID& unit, const UID& engine,
                        const StaggerSettings& rule, TimePoint now);

    /// Frees the unit's place in its window.
    void WorkFinished(const UID& job, const UID& unit, const UID& engine);
    void JobFinished(const UID& job);

    bool LessRecentlyDispatched(const UID& candidate, const UID& best) const;

    void Clear();
    void ReportStatistics(FILE* out) const;

private:
    struct Window {
        std::optional<TimePoint> start;
        set<UID> units;
    };

    struct Record {
        map<UID, Window> windows; // by engine; the null ID stands for all engines
        std::optional<TimePoint> lastDispatch;

        void Erase(const UID& unit, const UID& engine);
    };

    struct Records {
        map<UID, Record> ofJobs;
        map<UID, Record> ofPoolsAndProducts; // few enough to visit for each finished unit

        Record& Of(const StaggerSettings& rule);
    };

    Guarded<Records> m_Records;
};

/// The master's own limit on the general-purpose units that start within a window.
///
/// Not thread-safe.
class GlobalStagger {
public:
    /// Returns false if the pass must wait for the current window to end.
    [[nodiscard]] bool BeginPass(const DistributionOptions& options, TimePoint now,
                                 DispatchLog& log);
    [[nodiscard]] bool HitLimit(DispatchLog& log) const;
    void CountStart(DispatchLog& log);

private:
    bool IsFull() const { return m_Count > 0 && m_Started >= m_Count; }

    int m_Count = -1;
    float m_Delay = 0;
    int64 m_Started = 0;
    TimePoint m_WindowEnd;
};

}
