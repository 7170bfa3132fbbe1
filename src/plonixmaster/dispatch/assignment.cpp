#include <zelk/calltrace.h>
#include <zelk/format.h>

#include "base/attempt.h"
#include "dispatch/delivery.h"
#include "dispatch/jobtests.h"
#include "dispatch/pass.h"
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

    /// Returns true if the engine has been given a unit.
    bool Run();
    /// Ends the unit, if there is one, without sending it.
    void Abandon();

private:
    bool AllocateChildJob();
    void Book();
    void ReserveResources();
    String ReserveGPUs();
    void LogOutcome(std::optional<bool> sent);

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

    // Counted before the unit waits for a command, so that no other job takes its place meanwhile.
    m_Pass.lastDispatches.DispatchedFrom(m_Row.id, m_Unit->ID(), m_Visit.id,
                                         StaggerOf(m_Pass, m_Row, m_Pool), m_Pass.now.steady);
    m_Farm.failureStreaks.UnitSent(m_Row.id, m_Pass.now.steady);
    const Delivery delivery{.farm = m_Farm,
                            .engine = m_Visit.engine,
                            .job = m_HeldJob,
                            .unit = m_Unit,
                            .time = m_Pass.now.steady};
    const std::optional<bool> sent = MustWaitForCommand(delivery)
        ? m_Pass.commands.Run(
              m_Row.id, [=] { return Deliver(delivery); }, m_Pass.commandDeadline)
        : Deliver(delivery);
    LogOutcome(sent);
    return sent.value_or(true);
}

void Assignment::LogOutcome(std::optional<bool> sent)
{
    m_Pass.log.Write([&]() -> String {
        if (!sent)
            return "The child job waits for an event command\n";
        if (!*sent)
            return "Allocated child job denied by master event handler\n";
        return "  >>>>    Assigned work: " + m_Row.job->Name() + ":" + m_Unit->Name() + " "
            + ReservedResources(*m_Unit);
    });
}

void Assignment::Abandon()
{
    if (m_Unit)
        EndUnit(m_Farm, m_Unit->ID(), JobStatus::Unsuccessful, AddHistory::No);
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
        return engine.InsertRunningWork(*m_Unit);
    });
}

void Assignment::ReserveResources()
{
    if (IsTransfer(m_Row.type)) {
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

}

bool SendNextChildJob(Pass& pass, EngineVisit& visit, const Choice& choice)
{
    _CallEntry here;

    if (pass.farm.IsMirror() || !pass.farm.host.FindClient(visit.id))
        return false;

    Assignment assignment(pass, visit, choice);
    const std::shared_ptr<const Job> job = choice.row->job; // the row changes meanwhile
    bool sent = false;
    pass.log.SetJob(choice.row->id);
    if (!Attempt("send work of Job", *job, [&] { sent = assignment.Run(); }))
        assignment.Abandon();
    pass.log.SetJob(UID::Null);
    return sent;
}

}
