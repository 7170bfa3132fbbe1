#include <plonix/plonixapp.h>
#include <plonix/repeatmergedistributor.h>
#include <plonix/secrets.h>
#include <zelk/log.h>

#include "base/mastermessages.h"
#include "farm/farm.h"
#include "lifecycle/lifecycle.h"
#include "mirror/mirrorhandlers.h"

namespace plonix {

using namespace std::chrono_literals;

namespace {

void UnbookMirroredWork(Farm& farm, const WorkInfo& info)
{
    if (const auto engine = farm.engines.Find(info.engine)) {
        const auto lock = engine->Lock();
        engine->DelRunningWork(info.unit->ID());
    }
}

/// The primary's message has the date of the start. One in the future is from before the clock was
/// set back.
TimePoint StartOf(const MasterWorkStartedMsg& message)
{
    const Time age = Time::CurrentTime() - message.m_Started;
    return SteadyClock::now() - std::clamp<Time>(age, 0s, std::chrono::years(1)).ToDuration();
}

/// After a takeover, a repeated seed would add nothing to the merged image.
void SkipSeedOf(const Job& unit)
{
    if (unit.Get(p_WorkType).Int() != static_cast<int>(RepeatMerge::WorkType::Render))
        return;

    OptionsFile& options = PlonixApp::GetOptions();
    const String section = unit.Type().ToString();
    const unsigned int seed = unit.Get(p_Seed).Uint();
    const String last = options.GetValue(section, p_NextSeed, String());
    if (last.Empty() || last.Uint() < seed)
        options.SetValue(section, p_NextSeed, seed);
}

void MirrorStartedWork(Farm& farm, const StartedWorkMsg& message)
{
    const std::shared_ptr<Job>& unit = message.m_Job;
    if (const auto known = farm.work.Find(unit->ID()); known && known->engine != message.m_EngineID)
        UnbookMirroredWork(farm, *known);

    farm.work.InsertWork(unit, farm.jobs.FindJobName(unit->Parent()), message.m_EngineID,
                         message.m_PoolID);
    if (const auto engine = farm.engines.Find(message.m_EngineID)) {
        const auto lock = engine->Lock();
        engine->InsertRunningWork(*unit);
    }
    SkipSeedOf(*unit);
}

void MirrorErasedWork(Farm& farm, const MasterEraseWorkMsg& message)
{
    if (const auto info = farm.work.Find(message.m_ID))
        UnbookMirroredWork(farm, *info);
    farm.work.EraseWork(message.m_ID, SteadyClock::now());
}

void MirrorUpdatedWork(Farm& farm, const MasterUpdateWorkMsg& message)
{
    const Job& update = *message.m_Job;
    const auto info = farm.work.Find(update.ID());
    if (!info) {
        LogWarning("Master sent work update for work that cannot be found: {"
                   + update.ID().ToString() + "} " + update.Name());
        return;
    }

    if (WouldLog(LogLevel::Debug))
        LogDebug("Master updated work: " + update.Name());
    info->unit->Copy(update, /*withDistributor=*/true);
}

void MirrorWorkStartTime(Farm& farm, const MasterWorkStartedMsg& message)
{
    if (WouldLog(LogLevel::Debug)) {
        LogDebug("Master updated work start time for {" + message.m_WorkID.ToString()
                 + "}: " + message.m_Started.Format());
    }
    if (!farm.work.WorkStarted(message.m_WorkID, StartOf(message)))
        LogError("Could not find work information for Work: " + message.m_WorkID.ToString());
}

void MirrorWorkParameter(Farm& farm, const MasterUpdateWorkParameterMsg& message)
{
    const UID& id = message.m_JobID;
    const auto info = farm.work.Find(id);
    if (!info) {
        LogWarning("Master send update for work that cannot be found: {" + id.ToString() + "} "
                   + message.m_Name + " = "
                   + (IsSecretInAnyProduct(message.m_Name) ? k_SecretMask : message.m_Value));
    } else if (!farm.engines.Find(info->engine)) {
        LogWarning("Cannot find Engine working on work: " + id.ToString());
    } else {
        WorkParameterChanged(farm, id, message.m_Name, message.m_Value);
    }
}

}

void InstallWorkUpdateHandlers(Farm& farm)
{
    farm.handlers.AddMirrorUpdate(MirrorStartedWork);
    farm.handlers.AddMirrorUpdate(MirrorErasedWork);
    farm.handlers.AddMirrorUpdate(MirrorUpdatedWork);
    farm.handlers.AddMirrorUpdate(MirrorWorkStartTime);
    farm.handlers.AddMirrorUpdate(MirrorWorkParameter);
}

}
