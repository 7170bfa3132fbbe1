#pragma once

#include <cstdio>
#include <functional>
#include <optional>
#include <unordered_map>

#include <plonix/clock.h>
#include <plonix/job.h>
#include <zelk/adaptivemutex.h>
#include <zelk/guarded.h>

#include "farm/worktally.h"

namespace plonix {

class Masters;

/// A unit of work in progress.
struct WorkInfo {
    std::shared_ptr<Job> unit; ///< The live unit. Its values are thread-safe.
    UID job;
    UID type;
    UID engine;
    UID pool; ///< From which the unit was dispatched; may be null.
    TimePoint registered;
    std::optional<TimePoint> started; ///< Empty until the engine reports the start.
    String name; ///< "<job>: <unit>"
    String creator;
    int cpus = 0; ///< The unit's "DispatchCPUs".
    bool overtime = false; ///< The master stops it because it takes too long.
};

/// The units of work that are on engines, with the counts that limits are checked against.
///
/// Thread-safe. Its lock is an object lock: changes are relayed to the mirrors under it.
class Work {
public:
    explicit Work(Masters& masters);

    /// Registers the unit's event commands too. A known unit keeps its entry and is not counted
    /// again, but moves to `engine`. Returns true for a new unit.
    bool InsertWork(const std::shared_ptr<Job>& unit, const String& jobName, const UID& engine,
                    const UID& pool);
    /// Returns false for an unknown unit.
    bool WorkStarted(const UID& unit, TimePoint now);
    /// Claims the end of a unit. Only the first caller gets its entry, and must call EraseWork.
    [[nodiscard]] std::optional<WorkInfo> BeginEnding(const UID& unit);
    /// Returns how long the unit ran; zero if it never started or is unknown.
    Time EraseWork(const UID& unit, TimePoint now);
    /// Returns true only the first time that it is called for a unit.
    [[nodiscard]] bool MarkOvertime(const UID& unit);
    void Clear();

    /// Both relay a change that was made to the live unit.
    void UpdateMirrorsWork(const Job& unit);
    void UpdateMirrorsWorkParameter(const UID& unit, const String& name, const String& value);

    std::optional<WorkInfo> Find(const UID& unit) const;
    /// Calls `use` under the lock, unless the unit is unknown. A unit that is not ending can be sent to
    /// clients there, because the message about its end will follow.
    void With(const UID& unit,
              const std::function<void(const WorkInfo& info, bool isEnding)>& use) const;
    /// True if the unit is unknown, or if somebody has begun to end it.
    bool IsEnding(const UID& unit) const;
    /// Both in ascending order of the units' IDs.
    vector<WorkInfo> UnitsOfJob(const UID& job) const;
    vector<WorkInfo> GetAll() const;
    /// The names of the job's units, or "None".
    String OutstandingWorkString(const UID& job) const;

    // Without an engine these count units. With one they count the other engines that run any.

    uint64 OutstandingOfJob(const UID& job, const UID& engine = UID::Null) const;
    uint64 OutstandingOfType(const UID& type, const UID& engine = UID::Null) const;
    uint64 OutstandingOfPool(const UID& pool, const UID& engine = UID::Null) const;
    uint64 OutstandingForCreator(const String& creator, const UID& engine = UID::Null) const;

    void ReportStatistics(FILE* out) const;

private:
    struct Entry {
        WorkInfo info;
        bool ending = false;
    };

    struct Tables {
        std::unordered_map<UID, Entry> units;
        map<UID, set<UID>> unitsByJob;
        WorkTally<UID> byJob;
        WorkTally<UID> byType;
        WorkTally<UID> byPool;
        WorkTally<String> byCreator; // in lower case

        Entry* Find(const UID& unit);
        void Count(const WorkInfo& info, int change);
    };

    Masters& m_Masters;
    Guarded<Tables, AdaptiveMutex> m_Tables;
};

}
