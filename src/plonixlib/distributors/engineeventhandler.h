#pragma once

#include <plonix/handlerlist.h>
#include <plonix/job.h>
#include <zelk/guarded.h>

namespace plonix {

/// Passes the engine events on to the jobs that run once on each engine. Not used in a master.
///
/// Thread-safe. Calls the jobs on the thread that triggers the event, without holding its lock.
class EngineEventHandler : public Receiver {
public:
    static EngineEventHandler& Instance();

    /// Does nothing for a job that no shared pointer owns.
    void Add(const Job::Distributor& distributor, const Job& job);
    void Del(const Job::Distributor& distributor);

private:
    EngineEventHandler();

    void DirectlyModify(const char* name, const UID& engine);

    Guarded<map<const Job::Distributor*, std::weak_ptr<const Job>>> m_Jobs;
};

}
