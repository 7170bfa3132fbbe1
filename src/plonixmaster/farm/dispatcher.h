#pragma once

#include <cstdio>
#include <memory>

#include <plonix/clock.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

class JobLastDispatchMap;
class WOLThread;
struct Farm;

/// Gives units of work to the engines that have room for them, and wakes engines for waiting work.
///
/// Thread-safe. Passes never overlap: each holds a mutex that comes before every entry lock. Events
/// run under it, so a handler must not call ProcessJobs, StartLog or Clear. If a job has a command
/// for them, they run on a thread of their own.
///
/// It is implemented in dispatch/, on top of the farm.
class Dispatcher {
public:
    /// Only stores the reference: the farm is still being constructed.
    explicit Dispatcher(Farm& farm);
    ~Dispatcher();

    /// Runs one pass over all engines.
    void ProcessJobs(const Moment& now);
    /// Opens the file of the dispatch log, if the options ask for one, before the next pass does.
    void StartLog(TimePoint now);

    /// The next pass sends the client its log lines about the job or the engine.
    void WatchJob(const UID& job, const UID& client);
    void WatchEngine(const UID& engine, const UID& client);

    JobLastDispatchMap& LastDispatches();
    WOLThread& WakeOnLan();

    /// Ends the jobs' commands, and forgets the cached job lists and the record of past dispatches.
    void Clear();
    void ReportStatistics(FILE* out) const;

private:
    struct State;

    const std::unique_ptr<State> m_State;
};

}
