#pragma once

#include <plonix/handlerlist.h>

namespace plonix {

class DeleteJobMsg;
class FinishedJobMsg;
class Job;
class JobMsg;
class JobParameterMsg;
class JobTable;
class StartWorkMsg;
class StopWorkMsg;
class WorkThreads;

/// Handles the master's messages about jobs and units of work, on the main thread.
class WorkHandlers : public Receiver {
public:
    WorkHandlers(JobTable& jobs, WorkThreads& threads);

private:
    void OnStartWorkMsg(const std::shared_ptr<StartWorkMsg>& message);
    void OnStopWorkMsg(const std::shared_ptr<StopWorkMsg>& message);
    void OnJobMsg(const std::shared_ptr<JobMsg>& message);
    void OnJobParameterMsg(const std::shared_ptr<JobParameterMsg>& message);
    void OnFinishedJobMsg(const std::shared_ptr<FinishedJobMsg>& message);
    void OnDeleteJobMsg(const std::shared_ptr<DeleteJobMsg>& message);

    void UpdateJob(const std::shared_ptr<Job>& job);

    JobTable& m_Jobs;
    WorkThreads& m_Threads;
    bool m_IsAnswer = false; // while the master answers the question about jobs with local copies
};

}
