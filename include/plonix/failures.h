#pragma once

#include <zelk/path.h>
#include <zelk/uid.h>

namespace zelk {
class DynamicBuffer;
}

namespace plonix {
using namespace zelk;

class Job;

/// The process-wide table of how often each job has failed on each engine.
///
/// The master counts and stores the failures; clients keep a copy for display. A reset moves a
/// row's count to its `resetFailures` and keeps the row. Thread-safe. File errors are logged, never
/// thrown.
class Failures {
public:
    struct FailureItem {
        UID job;
        uint64 failures = 0;
        uint64 resetFailures = 0;
    };

    /// Totals over the rows of one engine that currently count failures.
    struct EngineCounts {
        uint64 types = 0;
        uint64 jobs = 0;
        uint64 failures = 0;
    };

    Failures() = delete;

    /// Counts one failure for the parent job of `unit`.
    static void Add(const Job& unit, const UID& engine);

    /// Both resets remove the rows of jobs that the program no longer knows. They call
    /// PlonixApp::GetJobByID.
    static void ResetEngineFailures(const UID& engine);
    static void ResetJobFailures(const UID& job);

    // These lists include rows that were reset.

    /// Keyed by product type.
    static map<UID, vector<FailureItem>> AllEngineFailures(const UID& engine);
    static vector<UID> JobsFailedOnEngine(const UID& engine);
    static vector<UID> EnginesFailedOnJob(const UID& job);

    static EngineCounts EngineFailureCounts(const UID& engine);
    static uint64 EngineJobFailuresCount(const UID& engine, const UID& job);
    /// Summed over all engines.
    static FailureItem JobFailureCounts(const UID& job);
    static uint64 JobFailureCount(const UID& job);

    /// From now on, changes are saved to "Failures.db" in `directory` within a second.
    static void SetDatabase(const Path& directory);
    /// Replaces the table with the file's content. A missing or damaged file leaves it empty.
    static void Load();
    /// Writes unsaved changes now.
    static void Flush();
    /// Flushes, then empties the table without changing the file.
    static void Clear();

    static void Archive(DynamicBuffer& buffer);
    /// Replaces the table with what Archive wrote. Returns false, and keeps the table, if the
    /// archive is damaged.
    static bool Restore(const DynamicBuffer& archive);
};

}
