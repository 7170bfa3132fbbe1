#include <plonix/jobfactory.h>
#include <plonix/secrets.h>
#include <zelk/log.h>

#include "base/mastermessages.h"
#include "farm/farm.h"
#include "mirror/mirrorhandlers.h"

// How a mirror applies the primary's changes to jobs and their histories.
namespace plonix {
namespace {

void OnMasterJobMsg(Farm& farm, const MasterJobMsg& message)
{
    LogInfo("Received Job: " + message.m_Job->Name());
    farm.jobs.InsertFromPrimary(message.m_Job);
}

void OnMasterJobParameterMsg(Farm& farm, const MasterJobParameterMsg& message)
{
    LockedJob job = farm.jobs.FindAndLock(message.m_JobID);
    if (!job)
        return;

    String value = message.m_Value;
    if (WouldLog(LogLevel::Info)) {
        const auto product = JobFactory::GetProduct(job->Type());
        LogInfo("Received Job Parameter: " + message.m_Name + " = "
                + MaskSecret(message.m_Name, value, product.get()));
    }
    static_cast<void>(job.ModifyParameter(message.m_Name, value));
}

void OnMasterEraseJobMsg(Farm& farm, const MasterEraseJobMsg& message)
{
    LogInfo("Received erase Job: " + message.m_ID.ToString());
    if (LockedJob job = farm.jobs.FindAndLock(message.m_ID))
        job.Erase();
}

void OnMasterJobHistoryMsg(Farm& farm, const std::shared_ptr<MasterJobHistoryMsg>& message,
                           const Client&)
{
    LogInfo("Received Job History: " + message->m_JobID.ToString());
    farm.jobs.Histories().Set(message->m_JobID, std::move(message->m_History));
}

void OnMasterHistoryElementMsg(Farm& farm, const MasterHistoryElementMsg& message)
{
    const auto work = farm.work.Find(message.m_WorkID);
    if (!work) {
        LogWarning("Could not find work for HistoryElement: " + message.DisplayAsString());
        return;
    }

    LogInfo("Received Job History element: Job {" + work->job.ToString() + "} Name "
            + work->unit->Name());
    farm.jobs.Histories().PushFromPrimary(*work->unit, message.m_EngineID, message.m_Element);
}

}

void InstallJobUpdateHandlers(Farm& farm)
{
    farm.handlers.AddMirrorUpdate(OnMasterJobMsg);
    farm.handlers.AddMirrorUpdate(OnMasterJobParameterMsg);
    farm.handlers.AddMirrorUpdate(OnMasterEraseJobMsg);
    farm.handlers.Add(Route::MirrorUpdate, OnMasterJobHistoryMsg);
    farm.handlers.AddMirrorUpdate(OnMasterHistoryElementMsg);
}

}
