#pragma once

#include <plonix/handlerlist.h>

namespace plonix {

/// Connects jobs to the events of this process for as long as it exists.
///
/// In a master or an engine it runs the event commands of the jobs that called
/// Job::SetEventHandlers. In every program it deletes the local directory of a finished job. The
/// library creates the one instance when the application starts.
class JobEventHandler : public Receiver {
public:
    JobEventHandler();
    /// Unregisters all jobs.
    ~JobEventHandler() override;
    JobEventHandler(const JobEventHandler&) = delete;
    JobEventHandler& operator=(const JobEventHandler&) = delete;

    /// The number of IDs for which a job is registered.
    static size_t WatchedJobCount();

private:
    void ConnectEventCommands();
    void ReportStatistics(FILE* out);
};

}
