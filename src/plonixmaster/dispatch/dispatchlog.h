#pragma once

#include <concepts>
#include <memory>

#include <plonix/clock.h>
#include <zelk/log.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

class ClientEngine;
struct DistributionOptions;
struct Farm;

Path DispatchLogPath(const Path& directory);

/// The file that receives every pass while the option "LogDispatch" is on.
///
/// Not thread-safe.
class DispatchLogFile {
public:
    /// Starts a period of logging if the options ask for one and none is running.
    void OpenIfRequested(const DistributionOptions& options, TimePoint now);
    bool IsOpen() const { return m_Log != nullptr; }
    /// After the first pass beyond the period, closes the file and turns the option off.
    void WritePass(Farm& farm, const String& lines, TimePoint now);

private:
    std::shared_ptr<Log> m_Log;
    TimePoint m_StopTime;
};

/// The clients that wait for a pass's lines about an engine or a job.
struct DispatchWatches {
    using Clients = map<UID, set<UID>>;

    Clients engines;
    Clients jobs;
};

/// Collects the lines in which one pass explains its decisions.
///
/// Not thread-safe.
class DispatchLog {
public:
    DispatchLog(DispatchLogFile& file, DispatchWatches watches);

    /// Calls `line` only if somebody will read its result.
    void Write(std::invocable auto line)
    {
        if (IsRead())
            Append(line());
    }
    void Write(const char* line)
    {
        if (IsRead())
            Append(line);
    }

    /// Both set the subject of the following lines. Null means none.
    void SetEngine(const ClientEngine* engine);
    void SetJob(const UID& job);

    /// True if a line about the current engine and job has a reader.
    bool IsRead() const { return m_ToFile || m_EngineText || m_JobText; }
    /// True if any line of this pass can have a reader.
    bool HasReaders() const;
    bool IsJobWatched(const UID& job) const { return m_Watches.jobs.contains(job); }

    /// Writes the file and answers the watches, at the end of the pass.
    void Deliver(Farm& farm, TimePoint now);

private:
    void Append(const String& line);

    DispatchLogFile& m_File;
    const bool m_ToFile;
    const DispatchWatches m_Watches;

    String m_FileText;
    map<UID, String> m_WatchedTexts; // by engine or job
    const ClientEngine* m_Engine = nullptr;
    String* m_EngineText = nullptr; // set while the current engine is watched
    String* m_JobText = nullptr; // set while the current job is watched
};

}
