#include "workthreads.h"

#include <plonix/distributornames.h>
#include <plonix/job.h>
#include <plonix/jobevents.h>
#include <plonix/processnames.h>
#include <plonix/workmessages.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {

WorkThreads::WorkThreads(const EngineRecord& engine, MasterLink& master)
    : m_Engine(engine),
      m_Results(master)
{
    WorkParameterChangedEvt::AddHandler(this, &WorkThreads::OnWorkParameterChanged);
}

WorkThreads::~WorkThreads()
{
    ShutdownAll();
    DisconnectAll();
}

void WorkThreads::StartJob(const Assignment& assignment)
{
    _CallEntry here;

    const auto thread = JobThread::Create(assignment, m_Engine, m_Results);
    const size_t slot = Occupy(thread);
    JobThread::Launch(thread);
    LogDebug("Job '" + assignment.job->Name() + "' work '" + assignment.work->Name()
             + SFormat("' running in slot %zu", slot));
}

size_t WorkThreads::Occupy(const std::shared_ptr<JobThread>& thread)
{
    const auto slots = m_Slots.Lock();
    auto slot = std::ranges::find_if(*slots, [](const auto& held) { return held.expired(); });
    if (slot == slots->end()) {
        LogDebug("WorkThreads::StartJob added new thread");
        slot = slots->emplace(slot);
    }
    *slot = thread;
    return slot - slots->begin();
}

void WorkThreads::Interrupt(const UID& workID, int status, const String& reason)
{
    _CallEntry here;

    const auto slots = Slots();
    const auto slot = std::ranges::find_if(slots, [&](const auto& thread) {
        return thread && thread->Work()->ID() == workID && !thread->HasEnded();
    });
    if (slot == slots.end()) {
        if (!m_Results.IsKept(workID))
            m_Results.Send(FinishedWorkMsg::Create(workID, JobStatus::Lost),
                           WorkResults::Clock::now());
        return;
    }

    Job& work = *(*slot)->Work();
    LogDebug("Job {" + workID.ToString() + "} found '" + work.Name()
             + SFormat("' in slot %td to interrupt", slot - slots.begin()));
    work.DoWorkParameterChange(p_Note, "INTERRUPTED: " + reason);
    // For the event commands. The master has set it in its own copy.
    if (status == JobStatus::TimedOut)
        work.Set(p_LastError, reason);
    (*slot)->Interrupt(status);
}

void WorkThreads::JobUpdated(const std::shared_ptr<Job>& job)
{
    for (const auto& thread : Running())
        thread->JobUpdated(job);
}

void WorkThreads::ShutdownAll(std::chrono::milliseconds grace)
{
    _CallEntry here;

    for (auto running = Running(); !running.empty(); running = Running()) {
        for (const auto& thread : running)
            thread->Interrupt(JobStatus::AdministratorAbort);
        const auto deadline = std::chrono::steady_clock::now() + grace;
        for (const auto& thread : running)
            thread->WaitUntilEnded(deadline);
    }
    for (const auto& thread : Slots()) {
        if (thread)
            thread->WaitFor();
    }
}

vector<std::shared_ptr<Job>> WorkThreads::Units() const
{
    // The running units come first: one that ends meanwhile is then found among the kept ones.
    vector<std::shared_ptr<Job>> units;
    for (const auto& thread : Running())
        units.push_back(thread->Work());
    for (const auto& kept : m_Results.KeptUnits()) {
        if (std::ranges::find(units, kept->ID(), &Job::ID) == units.end())
            units.push_back(kept);
    }
    return units;
}

std::shared_ptr<Job> WorkThreads::FindJob(const UID& id) const
{
    for (const auto& thread : Slots()) {
        if (thread && thread->Work()->Parent() == id)
            return thread->ParentJob();
    }
    return nullptr;
}

vector<std::shared_ptr<JobThread>> WorkThreads::Slots() const
{
    vector<std::shared_ptr<JobThread>> threads;
    for (const std::weak_ptr<JobThread>& slot : m_Slots.Copy())
        threads.push_back(slot.lock());
    return threads;
}

vector<std::shared_ptr<JobThread>> WorkThreads::Running() const
{
    vector<std::shared_ptr<JobThread>> threads = Slots();
    std::erase_if(threads, [](const auto& thread) { return !thread || thread->HasEnded(); });
    return threads;
}

void WorkThreads::OnWorkParameterChanged(WorkParameterChangedEvt& event)
{
    // Without its partial image, the unit's result would make its job wait forever. So the image is
    // remembered, and reported again on a new connection. Event commands can refer to the others.
    if ((event.name %= p_SharedOutput) || (event.name %= p_LastError)
        || (event.name %= p_OutputLogFile))
        event.job->Set(event.name, event.value);
}

}
