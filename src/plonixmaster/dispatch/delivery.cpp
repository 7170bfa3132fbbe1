#include "dispatch/delivery.h"

#include <plonix/eventprocess.h>
#include <plonix/workmessages.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>

#include "base/attempt.h"
#include "lifecycle/eventsenders.h"
#include "lifecycle/lifecycle.h"

namespace plonix {
namespace {

void End(const Delivery& delivery, int status)
{
    EndUnit(delivery.farm, delivery.unit->ID(), status, AddHistory::No);
}

String CommandsOf(const Job& job)
{
    return job.GetParameterString(p_JobFirstStartedEvt) + k_NL
        + job.GetParameterString(p_JobAssignWorkEvt);
}

/// Returns why the job's `commands` may not run any longer, or an empty string.
String WhyEndCommands(const Delivery& delivery, const String& commands)
{
    const auto job = delivery.farm.jobs.FindPublished(delivery.job->ID());
    if (!job || job->IsFinished())
        return "its Job has ended";
    if (CommandsOf(*job) != commands)
        return "its Job has got other commands";
    if (!delivery.farm.host.IsRunning() || delivery.farm.role != Role::Dispatching)
        return "the Master is stopping";
    // The job's first command continues, because the next unit need not wait for it again.
    if (job->Get(p_JobHasBegun).Bool() && delivery.farm.work.IsEnding(delivery.unit->ID()))
        return "its Work has ended";
    return {};
}

/// A failed command sets the held job to Unsuccessful, which allows new units. That must not undo a
/// pause or a cancellation, nor start a single job a second time.
void SaveAfterFirstWork(Farm& farm, const UID& id, bool hasBegun)
{
    LockedJob job = farm.jobs.FindAndLock(id);
    if (!job)
        return;

    const int before = farm.jobs.FindPublished(id)->Status();
    if (job->Status() == JobStatus::Unsuccessful && before != JobStatus::Pending)
        job->SetStatus(before);
    // Stored, so that neither a restart of the master nor a takeover runs the command again. It may
    // empty the output directory.
    job->Set(p_JobHasBegun, hasBegun ? "1" : "0");
    job.Save(LockedJob::Relay::Yes);
}

/// The engine can have left, and even returned, and the unit can have been stopped.
bool ConfirmBooking(const Delivery& delivery, const Client& client)
{
    const auto& [farm, engine, job, unit, time] = delivery;
    // The connection is checked after it is recorded, so that either this or the handler of a
    // reconnection sees the change.
    return engine->Online() && engine->SetConnectionOf(unit->ID(), client)
        && farm.host.IsClientAlive(engine->ID()) && farm.host.FindClient(engine->ID()) == client
        && !farm.work.IsEnding(unit->ID());
}

bool Send(const Delivery& delivery)
{
    const auto& [farm, engine, job, unit, time] = delivery;
    const auto message = CreateMessage<StartWorkMsg>();
    message->m_Job = farm.jobs.Find(job->ID());
    message->m_Work = unit;

    engine->AddPendingWork(unit->ID(), std::max(time, SteadyClock::now()));
    const Client client = farm.host.FindClient(engine->ID());
    if (!client || !message->m_Job || !ConfirmBooking(delivery, client))
        return false;

    if (WouldLog(LogLevel::Status)) {
        LogStatus("Assigned work:  " + message->m_Job->Name() + ":" + unit->Name()
                  + "   to Engine:  " + engine->Name() + "  " + ReservedResources(*unit));
    }
    PushHistoryElement(farm, unit, engine->ID());
    farm.host.SendTo(client, message);
    return true;
}

/// Returns the status with which the unit has to end, or nothing if it was sent.
std::optional<int> RunEventsAndSend(const Delivery& delivery)
{
    const auto& [farm, engine, job, unit, time] = delivery;

    // If the engine leaves while a command runs, it has not received the unit. The time to start it
    // begins when it is sent.
    engine->AddPendingWork(unit->ID(), TimePoint::max());
    // First, so that users can stop a unit whose command hangs.
    NotifyWorkAssigned(farm, job, unit, *engine);

    String reason;
    const String commands = CommandsOf(*job);
    const CommandLimit limit([&] { return reason = WhyEndCommands(delivery, commands); });

    if (!job->Get(p_JobHasBegun).Bool()) {
        SendFirstWorkEvent(farm, job, unit, *engine);
        SaveAfterFirstWork(farm, job->ID(), /*hasBegun=*/reason.Empty());
        if (!reason.Empty())
            return JobStatus::Unsuccessful;
    }

    // A handler refuses the unit by changing its status.
    if (unit->IsStarted() && !farm.work.IsEnding(unit->ID()))
        TriggerWorkAssignedEvent(job, unit, *engine);
    if (!unit->IsStarted())
        return unit->Status();
    if (!Send(delivery))
        return JobStatus::AdministratorAbort; // not a failure, because the unit was never sent
    return std::nullopt;
}

}

bool MustWaitForCommand(const Delivery& delivery)
{
    return !delivery.unit->GetParameterString(p_JobAssignWorkEvt).Empty()
        || (!delivery.job->Get(p_JobHasBegun).Bool()
            && !delivery.job->GetParameterString(p_JobFirstStartedEvt).Empty());
}

bool Deliver(const Delivery& delivery)
{
    _CallEntry here;

    std::optional<int> status = JobStatus::Unsuccessful; // if a handler throws
    Attempt("send work of Job", *delivery.job, [&] { status = RunEventsAndSend(delivery); });
    if (status)
        End(delivery, *status);
    return !status;
}

String ReservedResources(const Job& unit)
{
    return SFormat("(CPUs=%d RAM=%d GPUs=%s)", unit.CPUs(), unit.RAM(),
                   unit.GetParameterString(p_GPUs).c_str());
}

}
