#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/workmessages.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>

#include "base/attempt.h"
#include "dispatch/jobtests.h"
#include "dispatch/pass.h"
#include "lifecycle/eventsenders.h"
#include "lifecycle/lifecycle.h"

namespace plonix {
namespace {

/// One attempt to give an engine the next unit of a job.
class Assignment {
public:
    Assignment(Pass& pass, EngineVisit& visit, const Choice& choice)
        : m_Pass(pass),
          m_Farm(pass.farm),
          m_Visit(visit),
          m_Engine(*visit.engine),
          m_Row(*choice.row),
          m_Pool(choice.pool)
    {
    }

    bool Run();
    /// Ends the unit, if there is one, without sending it.
    void Abandon(int status);

private:
    bool AllocateChildJob();
    void Book();
    void ReserveResources();
    String ReserveGPUs();
    bool CanSendChildJob();
    void PublishAfterFirstWork();
    bool ConfirmBooking(const Client& client);
    bool Send();
    void LogAssignment();

    Pass& m_Pass;
    Farm& m_Farm;
    EngineVisit& m_Visit;
    ClientEngine& m_Engine;
    JobRow& m_Row;
    const UID m_Pool;

    std::shared_ptr<Job> m_HeldJob;
    std::shared_ptr<Job> m_Unit;
};

bool Assignment::Run()
{
    m_Pass.log.Write([&] {
        return "Found best job: " + m_Row.job->Name() + " for engine: " + m_Engine.Name() + "\n";
    });
    if (!AllocateChildJob()) {
        m_Pass.log.Write("Master job distributor did not allocate a child work job\n");
        return false;
    }
    if (!CanSendChildJob()) {
        Abandon(m_Unit->Status());
        m_Pass.log.Write("Allocated child job denied by master event handler\n");
        return false;
    }
    return Send();
}

void Assignment::Abandon(int status)
{
    if (m_Unit)
        EngineFinishedWork(m_Farm, m_Unit->ID(), status, AddHistory::No);
}

/// Whoever else locks the job sees the unit either not at all or completely registered.
bool Assignment::AllocateChildJob()
{
    LockedJob job = m_Farm.jobs.FindAndLock(m_Row.id);
    if (!job)
        return false;

    m_Row.Update();
    if (Trial trial{m_Pass, m_Visit, m_Row}; RepeatTests(trial) != Verdict::Accepted)
        return false;

    m_HeldJob = job.Shared();
    m_Unit = job.GetNextChildJob(m_Engine);
    if (!m_Unit)
        return false;

    const auto insertWork = [&] {
        m_Farm.work.InsertWork(m_Unit, job->Name(), m_Visit.id, m_Pool);
    };
    try {
        Book();
    } catch (...) {
        insertWork(); // only a registered unit can be ended
        throw;
    }
    insertWork();
    return true;
}

void Assignment::Book()
{
    m_Unit->SetParent(m_Row.id);
    m_Unit->SetStatus(JobStatus::Assigned);
    m_Unit->SetCreated(m_Pass.now.date);
    m_Unit->SetWorkEngine(m_Visit.id);
    if (!Platform::GetEnv("PLONIX_NO_WORK_ID_NOTE").Bool())
        m_Unit->SetNote(m_Unit->ID().ToString());

    m_Farm.engines.Edit(m_Visit.engine, [this](ClientEngine& engine) {
        ReserveResources();
        const bool gpusChanged = engine.InsertRunningWork(*m_Unit);
        // Event commands for earlier units can have delayed the pass.
        engine.AddPendingWork(m_Unit->ID(), std::max(m_Pass.now.steady, SteadyClock::now()));
        return gpusChanged;
    });
}

void Assignment::ReserveResources()
{
    const auto product = JobFactory::GetProduct(m_Row.type);
    if (product && product->Queue() == Product::LargeFileTransfer) {
        m_Unit->SetCPUs(0);
        m_Unit->SetRAM(0);
        m_Unit->SetParameter(p_GPUs, "-1"); // the job's count would be booked as a device
        return;
    }

    const Needs& needs = m_Row.needs;
    const int cores = m_Visit.room.CoresToReserve(needs.cpus, m_Pass.options.overloadEngine);
    m_Unit->SetCPUs(cores);
    m_Unit->SetDispatchCPUs(needs.cpus);
    if (needs.ram <= 0)
        m_Unit->SetRAM(needs.ram == 0 ? static_cast<int>(m_Visit.room.RAM()) : 0);
    const String gpus = ReserveGPUs();

    if (WouldLog(LogLevel::Info)) {
        LogInfo(SFormat("Engine '%s' consuming CPUs: work = %d / dispatch = %d  RAM: %d  GPUs: %s",
                        m_Engine.Name().c_str(), cores, needs.cpus, m_Unit->RAM(), gpus.c_str()));
    }
}

String Assignment::ReserveGPUs()
{
    const int wanted = m_Row.needs.gpus;
    if (wanted < 0)
        return {};

    vector<String> devices = m_Engine.ReadyGPUs();
    if (devices.empty())
        LogError("No GPUs? Why no GPUs? You said you had GPUs earlier. What's up with that?");
    else if (wanted > 0)
        devices.resize(wanted);

    const String list = StringsToString(devices);
    m_Unit->SetParameter(p_GPUs, list);
    return list;
}

/// A handler refuses the unit by changing its status.
bool Assignment::CanSendChildJob()
{
    if (!m_Pass.lastDispatches.WasDispatched(m_Row.id)) {
        SendFirstWorkEvent(m_Farm, m_HeldJob, m_Unit, m_Engine);
        PublishAfterFirstWork();
    }
    if (m_Unit->IsStarted())
        SendWorkAssignedEvent(m_Farm, m_HeldJob, m_Unit, m_Engine);
    return m_Unit->IsStarted();
}

/// A failed command sets the held job to Unsuccessful, which allows new units. That must not undo a
/// pause or a cancellation, nor start a single job a second time.
void Assignment::PublishAfterFirstWork()
{
    LockedJob job = m_Farm.jobs.FindAndLock(m_Row.id);
    if (!job)
        return;

    const int before = m_Row.entry->Published()->Status();
    if (job->Status() == JobStatus::Unsuccessful && before != JobStatus::Pending)
        job->SetStatus(before);
    job.Publish();
}

/// The engine can have left, and even returned, and the unit can have been stopped.
bool Assignment::ConfirmBooking(const Client& client)
{
    const UID id = m_Unit->ID();
    // The connection is checked after it is recorded, so that either this or the handler of a
    // reconnection sees the change.
    return m_Engine.Online() && m_Engine.SetConnectionOf(id, client)
        && m_Farm.host.IsClientAlive(m_Visit.id) && m_Farm.host.FindClient(m_Visit.id) == client
        && !m_Farm.work.IsEnding(id);
}

bool Assignment::Send()
{
    const auto message = CreateMessage<StartWorkMsg>();
    message->m_Job = m_Farm.jobs.Find(m_Row.id);
    message->m_Work = m_Unit;

    const Client client = m_Farm.host.FindClient(m_Visit.id);
    if (!client || !message->m_Job || !ConfirmBooking(client)) {
        Abandon(JobStatus::AdministratorAbort); // not a failure, because the unit was never sent
        return false;
    }

    m_Pass.lastDispatches.DispatchedFrom(m_Row.id, m_Unit->ID(), m_Visit.id,
                                         StaggerOf(m_Pass, m_Row, m_Pool), m_Pass.now.steady);
    LogAssignment();
    PushHistoryElement(m_Farm, m_Unit, m_Visit.id);
    m_Farm.host.SendTo(client, message);
    return true;
}

void Assignment::LogAssignment()
{
    if (!WouldLog(LogLevel::Status) && !m_Pass.log.IsRead())
        return;

    const String work = m_Row.job->Name() + ":" + m_Unit->Name();
    const String resources = SFormat("(CPUs=%d RAM=%d GPUs=%s)", m_Unit->CPUs(), m_Unit->RAM(),
                                     m_Unit->GetParameterString(p_GPUs).c_str());
    LogStatus("Assigned work:  " + work + "   to Engine:  " + m_Engine.Name() + "  " + resources);
    m_Pass.log.Write([&] { return "  >>>>    Assigned work: " + work + " " + resources; });
}

}

bool SendNextChildJob(Pass& pass, EngineVisit& visit, const Choice& choice)
{
    _CallEntry here;

    if (pass.farm.IsMirror() || !pass.farm.host.FindClient(visit.id))
        return false;

    Assignment assignment(pass, visit, choice);
    const std::shared_ptr<const Job> job = choice.row->job; // the row changes meanwhile
    bool sent = false;
    if (!Attempt("send work of Job", *job, [&] { sent = assignment.Run(); }))
        assignment.Abandon(JobStatus::Unsuccessful);
    return sent;
}

}
