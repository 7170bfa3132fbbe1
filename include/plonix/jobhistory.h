#pragma once

#include <set>
#include <unordered_map>

#include <plonix/workhistory.h>

namespace plonix {

/// The record of all work done for one job: its units of work by name, an index by work ID and by
/// engine, and job-wide statistics.
///
/// Not thread-safe.
class JobHistory {
public:
    using Units = map<String, WorkHistory>;
    using const_iterator = Units::const_iterator;

    /// Locates the try of one work ID.
    struct WorkIndex {
        String name;
        size_t run = WorkHistory::k_NoTry;
        UID engine;
        UID work;
    };

    /// Adds a status record of `unit`, which is a unit of work of `job`.
    void Append(const Job& job, const Job& unit, const UID& engine,
                const WorkHistoryElement& element);
    void Append(const Job& job, const String& unitName, const UID& work, const UID& engine,
                const WorkHistoryElement& element);
    /// Appends every record of another history, without looking for duplicates.
    void Merge(const JobHistory& other, const Job& job);

    void Swap(JobHistory& other);

    // Units of work, in name order

    size_t size() const { return m_Records.units.size(); }
    bool Empty() const { return m_Records.units.empty(); }
    /// Returns end() for an unknown name.
    const_iterator operator[](const String& name) const { return m_Records.units.find(name); }
    const_iterator begin() const { return m_Records.units.begin(); }
    const_iterator end() const { return m_Records.units.end(); }
    auto rbegin() const { return m_Records.units.rbegin(); }
    auto rend() const { return m_Records.units.rend(); }

    // One WorkIndex per try, ordered by engine. Lookups return an empty object for an unknown ID.

    auto ebegin() const { return m_Records.byEngine.begin(); }
    auto eend() const { return m_Records.byEngine.end(); }
    size_t esize() const { return m_Records.byEngine.size(); }

    const WorkIndex& FindWorkIndex(const UID& work) const;
    const WorkRun& FindWork(const UID& work) const;
    const UID& FindEngine(const UID& work) const { return FindWork(work).EngineID(); }
    const EngineWorkStats& EngineStatistics(const UID& engine) const;
    /// The mean run time of the engine's tries that have started and ended. Zero if there are none.
    Time AverageWork(const UID& engine) const;

    // Statistics

    unsigned int ActiveWork() const { return m_Stats.activity.count; }
    unsigned int FinishedWork() const { return m_Stats.finishedWork; }
    Time FirstWorkStartTime() const { return m_Stats.firstStart; }
    Time LatestWorkFinishTime() const { return m_Stats.latestFinish; }
    /// The mean and the sum of the run times of the tries that finished their unit.
    Time AverageWorkTime() const { return m_Stats.averageTime; }
    Time FinishedEngineTime() const { return m_Stats.finishedEngineTime; }
    /// How long at least one try has been in progress, up to now.
    Time ElapsedRealTime() const;
    /// The sum of all run times, up to now.
    Time TotalEngineTime() const;

    // Extremes: unit name, position of the try and its run time. "Work" covers every try that
    // ended, "Finished" those that finished their unit.

    const String& ShortestWork() const { return m_Stats.shortestWork.name; }
    unsigned int ShortestWorkRun() const { return m_Stats.shortestWork.run; }
    Time ShortestWorkTime() const { return RunTimeOf(m_Stats.shortestWork); }

    const String& ShortestFinished() const { return m_Stats.shortestFinished.name; }
    unsigned int ShortestFinishedRun() const { return m_Stats.shortestFinished.run; }
    Time ShortestFinishedTime() const { return RunTimeOf(m_Stats.shortestFinished); }

    const String& LongestWork() const { return m_Stats.longestWork.name; }
    unsigned int LongestWorkRun() const { return m_Stats.longestWork.run; }
    Time LongestWorkTime() const { return RunTimeOf(m_Stats.longestWork); }

    const String& LongestFinished() const { return m_Stats.longestFinished.name; }
    unsigned int LongestFinishedRun() const { return m_Stats.longestFinished.run; }
    Time LongestFinishedTime() const { return RunTimeOf(m_Stats.longestFinished); }

    /// Recorded only by WorkHistory::TotalTime.
    const String& LongestTotal() const { return m_Stats.longestTotal; }
    Time LongestTotalTime() const;
    const String& MostTries() const { return m_Stats.mostTries; }

    // Message form: the records and the statistics

    void PackHistory(OutStream& out) const;
    /// Call on a new history. Keeps what was read if it throws.
    void UnpackHistory(InStream& in, unsigned int version);

    // File form: a header, then records as WorkHistoryElement::Save writes them

    static void SaveHeader(OutStream& out, const UID& jobID);
    /// Replaces the file atomically. Logs a warning and returns false on failure.
    bool Save(const UID& jobID, const Path& file) const;
    /// Appends the records from `in`, which is in binary mode and positioned after the header, and
    /// returns the time of the latest. Drops a truncated last record. If the job is finished, tries
    /// that never ended are canceled. Keeps what was read if it throws.
    Time Load(const Job& job, InStream& in, unsigned int version);

    // Reports, for a stream in text mode

    void Display(OutStream& out, bool groupByEngine) const;
    /// Writes one line per record.
    void Dump(OutStream& out, const String& separator) const;

private:
    friend class WorkHistory;

    struct EngineOrder {
        bool operator()(const WorkIndex& a, const WorkIndex& b) const
        {
            return a.engine < b.engine;
        }
    };

    struct Records {
        Units units;
        std::unordered_map<UID, WorkIndex> byWork;
        std::multiset<WorkIndex, EngineOrder> byEngine;

        /// Returns false if the work ID is already indexed.
        bool Index(const WorkIndex& entry);
        const WorkRun* FindRun(const String& name, size_t run) const;
    };

    /// The number of tries in progress, and its integrals over time.
    struct Activity {
        unsigned int count = 0;
        Time lastChange; // zero while idle
        Time busyStart; // zero while idle
        Time busyTotal; // of the busy periods that have ended
        Time engineTime; // up to lastChange

        void Start(Time at);
        void Stop(Time at);
        Time EngineTimeAt(Time at) const;
    };

    struct RunName {
        String name;
        unsigned int run = 0;
    };

    struct Statistics {
        Activity activity;
        unsigned int finishedWork = 0;
        Time firstStart;
        Time latestFinish;
        Time averageTime;
        unsigned int averageCount = 0;
        Time finishedEngineTime;
        RunName shortestWork;
        RunName shortestFinished;
        RunName longestWork;
        RunName longestFinished;
        String longestTotal;
        Time longestTotalTime;
        String mostTries;
        map<UID, EngineWorkStats> engines;
    };

    /// This history's share of the totals in the program's statistics report.
    class HistoryReporter {
    public:
        HistoryReporter();
        HistoryReporter(const HistoryReporter& other);
        HistoryReporter& operator=(const HistoryReporter& other);
        ~HistoryReporter();

        void SetItems(size_t items);

    private:
        size_t m_Items = 0;
    };

    void CountStart(const String& unitName, const UID& engine, Time at);
    /// `counted` is the run time that an earlier end of the same try has already added.
    void CountEnd(const RunName& ended, const UID& engine, Time counted, bool finishes);
    void CountLost(const WorkRun& run);
    void UpdateExtremes(RunName& shortest, RunName& longest, const RunName& candidate) const;
    Time RunTimeOf(const RunName& run) const;
    unsigned int TriesOf(const String& unitName) const;

    void UnpackStatistics(InStream& in, unsigned int version);
    void RecomputeFirstAndLatest();
    void CancelOpenTries(const Job& job, Time at);

    void DisplayStatistics(OutStream& out) const;
    void DisplayByEngine(OutStream& out) const;
    void DisplayByUnit(OutStream& out) const;

    Records m_Records;
    Statistics m_Stats;
    HistoryReporter m_Reporter;
};

}
