#include "periodicchecks.h"

#include <plonix/communicationoptions.h>
#include <plonix/distributionoptions.h>
#include <plonix/jobevents.h>
#include <plonix/machinemessages.h>
#include <plonix/workmessages.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "base/attempt.h"
#include "farm/farm.h"
#include "lifecycle/eventsenders.h"
#include "lifecycle/jobchanges.h"
#include "lifecycle/jobending.h"
#include "lifecycle/lifecycle.h"

namespace plonix {

using namespace std::chrono_literals;

namespace {

constexpr const char* k_OvertimeCheck = "Overtime Work check";

bool MayBeDeleted(const Job& job, Time cutoff)
{
    return job.IsFinished() && job.FinishDisposition() != 0 && job.FinishedTime() < cutoff;
}

void DeleteIfFinishedBefore(Farm& farm, const UID& id, Time cutoff, Time now)
{
    LockedJob job = farm.jobs.FindAndLock(id);
    if (!job || !MayBeDeleted(*job, cutoff) || job.OwnerCount() > 0 || job.IsDeleteWhenFinished())
        return;

    // A job that was canceled through its status has no finish time. Its period starts now.
    if (!job->FinishedTime()) {
        job->SetFinishedTime(now);
        job.Save(LockedJob::Relay::Yes);
        return NotifyJobParameter(farm, *job, JobParameterChangedEvt::TYPE(), p_FinishedTime,
                                  job->GetParameterString(p_FinishedTime));
    }

    LogInfo("   Deleting '" + job->Name() + "',  Finished "
            + job->FinishedTime().Format(k_DateTimeNicer));
    job.DeleteWhenFinished();
    job.Unlock();
    SendJobDeletedEvent(farm, id);
}

TimePoint StartCutoff(TimePoint now)
{
    return now - FromSeconds(Distribution()->startWorkTimeout);
}

TimePoint LostWorkCutoff(TimePoint now)
{
    return now - std::chrono::seconds(std::max(0, Distribution()->lostWorkTimeout));
}

/// Until it starts, a unit's note is only its ID.
void ExplainLoss(Farm& farm, const Job& unit, const String& reason)
{
    Attempt("set the note of Work", unit,
            [&] { WorkParameterChanged(farm, unit.ID(), p_Note, reason); });
}

void TakeBackUnstartedWork(Farm& farm, const UID& id)
{
    const std::optional<WorkInfo> info = farm.work.Find(id);
    if (!info || info->started || farm.work.IsEnding(id))
        return;

    LogWarning("Engine never responded to attempt to start work: " + id.ToString());
    ExplainLoss(farm, *info->unit, "Engine never responded to attempt to start work");
    if (const auto engine = farm.engines.Find(info->engine))
        WorkStartReported(farm, *info, engine, JobStatus::Lost);
    else
        KillZombie(farm, id, JobStatus::Lost);
}

void TakeBackUndeliveredWork(Farm& farm)
{
    for (const UID& unit : farm.undeliveredWork.Exchange({})) {
        // A unit that an engine reports nevertheless stays there.
        const std::optional<WorkInfo> info = farm.work.Find(unit);
        if (!info || info->started)
            continue;
        ExplainLoss(farm, *info->unit, "Engine left before it received the work");
        ProcessLostWork(farm, unit, info->engine, JobStatus::AdministratorAbort);
    }
}

/// True if the engine's record was removed while the unit was being dispatched, so that no record
/// has it as pending.
bool WasNeverBooked(const Farm& farm, const WorkInfo& info, TimePoint now)
{
    if (info.started || info.registered > StartCutoff(now))
        return false;

    const auto engine = farm.engines.Find(info.engine);
    return !engine || (engine->Online() && !engine->GetRunningWork().contains(info.unit->ID()));
}

/// Stops the unit if it takes too long for its job.
void CheckForOvertime(Farm& farm, const Job& job, const WorkInfo& info, TimePoint now)
{
    const float ratio = job.OvertimeKill();
    const String unitName = info.unit->Name();
    const Time average = farm.jobs.Histories().GetAverageWorkTime(info.job, unitName);
    if (!(ratio > 0) || average <= Time() || !info.started)
        return;

    // Frames after a black beginning can need any multiple of the average, and would never end.
    const Time stopped = farm.jobs.Histories().GetLongestStop(info.job, unitName);
    const Time limit = std::max(Time(average.TotalMilliseconds() / 1000.0 * ratio),
                                Time(stopped.TotalMilliseconds() * 4));
    const Time elapsed = now - *info.started;
    if (elapsed <= limit || !farm.work.MarkOvertime(info.unit->ID()))
        return;

    const String warning = "Work '" + info.name + "' has gone overtime (elapsed "
        + elapsed.FormatSpan() + ", limit " + limit.FormatSpan() + ", average "
        + average.FormatSpan() + SFormat(", kill ratio %g)", ratio);
    LogWarning(warning);
    Attempt("set the error of Work", *info.unit, [&] {
        WorkParameterChanged(farm, info.unit->ID(), p_LastError, warning);
        WorkParameterChanged(
            farm, info.unit->ID(), p_Note,
            "Increase the Job's overtime kill ratio or set it to 0 to skip this test");
    });
    StopUnit(farm, info.unit->ID(), JobStatus::TimedOut, warning);
}

bool MaySleep(const ClientEngine& engine)
{
    return engine.Online() && engine.Enabled() && engine.GetLoad().units == 0
        && engine.ID() != Platform::GetUniqueSystemID();
}

}

bool PeriodicChecks::Interval::HasPassed(TimePoint now)
{
    if (m_Start && now - *m_Start < m_Length)
        return false;

    m_Start = now;
    return true;
}

PeriodicChecks::PeriodicChecks(Farm& farm, IdleEngines idleEngines)
    : m_Farm(farm),
      m_IdleEngines(idleEngines)
{
}

void PeriodicChecks::Run(const Moment& now)
{
    _CallEntry here;

    DelayedDelete(now);
    CheckWorkNotStarted(now.steady);
    CheckLostWork(now.steady);
    CheckPartialImages(now.steady);
    CheckOvertimeUnits(now.steady);
    CheckForIdleEngines(now.steady);
    m_Farm.products.AnnounceRemovals();
}

void PeriodicChecks::DelayedDelete(const Moment& now)
{
    const int hours = Distribution()->deleteAfter;
    if (hours < 1 || !m_DeleteInterval.HasPassed(now.steady) || !IsDateReliable(now))
        return;

    const Time cutoff = std::max(now.date - std::chrono::hours(hours), Time(1));
    LogStatus("Deleting Jobs that finished prior to " + cutoff.Format(k_DateTimeNicer));
    for (const UID& id : m_Farm.jobs.GetAllJobs()) {
        if (const auto job = m_Farm.jobs.FindPublished(id); job && MayBeDeleted(*job, cutoff))
            DeleteIfFinishedBefore(m_Farm, id, cutoff, now.date);
    }
}

bool PeriodicChecks::IsDateReliable(const Moment& now)
{
    const Moment last = std::exchange(m_LastDateCheck, now).value_or(now);
    const Time change = now.date - last.date - (now.steady - last.steady);
    if (change > 1min || change < -1min) {
        LogWarning("The clock has been changed by " + change.FormatSpan()
                   + ": deleting no Jobs because of their age for an hour");
        m_DateChanged = now.steady;
    }
    return !m_DateChanged || now.steady - *m_DateChanged >= 1h;
}

void PeriodicChecks::CheckWorkNotStarted(TimePoint now)
{
    const TimePoint cutoff = StartCutoff(now);
    const auto engines = m_Farm.engines.GetIndex();
    for (const auto& engine : *engines) {
        for (const UID& unit : engine->TakePendingWork(cutoff))
            TakeBackUnstartedWork(m_Farm, unit);
    }
}

void PeriodicChecks::CheckLostWork(TimePoint now)
{
    TakeBackUndeliveredWork(m_Farm);

    const TimePoint cutoff = LostWorkCutoff(now);
    vector<std::pair<UID, UID>> unitsAndEngines;
    while (const std::optional<LostWorkMap::Entry> entry = m_Farm.lostWork.Pop(cutoff)) {
        for (const UID& unit : entry->units) {
            if (!m_Farm.work.IsEnding(unit))
                unitsAndEngines.emplace_back(unit, entry->engine);
        }
    }
    if (!unitsAndEngines.empty())
        LogWarning("Discovered lost work!");

    for (const auto& [unit, engine] : unitsAndEngines) {
        // The engine may have returned at this very moment, still running the unit.
        if (ProcessLostWork(m_Farm, unit, engine))
            m_Farm.host.SendToClient(engine,
                                     StopWorkMsg::Create(unit, JobStatus::Lost, k_ZombieReason));
    }
}

void PeriodicChecks::CheckPartialImages(TimePoint now)
{
    if (!m_ImageInterval.HasPassed(now))
        return;

    // After a pause, for example as a mirror, engines have the whole time again to return.
    if (now - std::exchange(m_LastImageCheck, now) > 1min)
        m_OfflineSince.clear();
    const auto engines = m_Farm.engines.GetIndex(); // the loop alone would not keep it
    for (const auto& engine : *engines) {
        if (engine->Online())
            m_OfflineSince.erase(engine->ID());
        else
            m_OfflineSince.try_emplace(engine->ID(), now);
    }

    const TimePoint cutoff = LostWorkCutoff(now);
    GiveUpLostImages(m_Farm, [&](const UID& id) {
        const auto engine = m_Farm.engines.Find(id);
        return !(engine && engine->Online())
            && m_OfflineSince.try_emplace(id, now).first->second <= cutoff;
    });
}

void PeriodicChecks::CheckOvertimeUnits(TimePoint now)
{
    if (!m_OvertimeInterval.HasPassed(now))
        return;

    for (const WorkInfo& info : m_Farm.work.GetAll()) {
        if (WasNeverBooked(m_Farm, info, now))
            TakeBackUnstartedWork(m_Farm, info.unit->ID());
        else if (const auto job = m_Farm.jobs.FindPublished(info.job))
            CheckForOvertime(m_Farm, *job, info, now);
        else if (!m_Farm.work.IsEnding(info.unit->ID()))
            StopUnit(m_Farm, info.unit->ID(), JobStatus::Orphaned, k_OvertimeCheck);
    }
}

void PeriodicChecks::CheckForIdleEngines(TimePoint now)
{
    if (m_IdleEngines == IdleEngines::KeepAwake || !m_IdleInterval.HasPassed(now))
        return;

    std::multimap<TimePoint, std::shared_ptr<ClientEngine>> byDeadline;
    for (const auto& engine : m_Farm.engines.GetAllEngines()) {
        if (const auto deadline = engine->SleepTime(); deadline && MaySleep(*engine))
            byDeadline.emplace(*deadline, engine);
    }

    const size_t minimum = Distribution()->minOnlineEngines;
    while (byDeadline.size() > minimum && byDeadline.begin()->first <= now) {
        const auto engine = byDeadline.extract(byDeadline.begin()).mapped();
        LogStatus("Engine " + engine->Name() + " is being sent to sleep for being idle");
        const auto message = MachineMsg::Create();
        message->m_Action = MachineMsg::Sleep;
        message->m_Target = engine->ID();
        m_Farm.host.SendToClient(engine->ID(), message);
    }
}

}
