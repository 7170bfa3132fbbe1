#include "farm/messagehandlers.h"

#include <plonix/appevents.h>
#include <plonix/archivemessages.h>
#include <plonix/clientmessages.h>
#include <plonix/dispatchmessages.h>
#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <plonix/failures.h>
#include <plonix/infomessages.h>
#include <plonix/job.h>
#include <plonix/jobevents.h>
#include <plonix/jobfactory.h>
#include <plonix/messenger.h>
#include <plonix/poolmessages.h>
#include <plonix/product.h>
#include <plonix/productdatabase.h>
#include <plonix/productevents.h>
#include <plonix/productmessages.h>
#include <plonix/settingevents.h>
#include <plonix/settingmessages.h>
#include <plonix/workmessages.h>
#include <zelk/log.h>

#include "farm/changefeed.h"
#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/jobinfo.h"
#include "farm/joblist.h"
#include "farm/mastersettings.h"
#include "farm/pools.h"
#include "farm/refresh.h"
#include "farm/submission.h"
#include "farm/watcher.h"
#include "farm/worklist.h"

namespace plonix {
namespace {

/// For changes that every record can show, such as the names of pools and products.
void RefreshAllDisplays()
{
    JobList::Changes().MarkAll();
    WorkList::Changes().MarkAll();
    EngineList::Changes().MarkAll();
    JobWatcher::MarkAll();
    EngineWatcher::MarkAll();
}

// Jobs

void OnJobMsg(const JobMsg& message)
{
    JobList::InsertJob(message.m_Job, message.m_WithStatus);
    WorkList::UpdateFromJob(*message.m_Job);
}

void OnFinishedJobMsg(const FinishedJobMsg& message)
{
    OnJobMsg(message);

    FinishedJobEvt event;
    event.job = message.m_Job;
    event.Trigger();
}

void OnDeleteJobMsg(const DeleteJobMsg& message)
{
    // A job can end and be deleted before the client connects again, which then sends it once more.
    Submissions::OnJobReported(message.m_JobID);
    WorkList::RemoveJob(message.m_JobID);
    JobList::RemoveJob(message.m_JobID);
}

void OnJobParameterMsg(const JobParameterMsg& message)
{
    if (JobList::UpdateJob(message.m_JobID, message.m_Name, message.m_Value))
        WorkList::UpdateFromJob(message.m_JobID, message.m_Name, message.m_Value);
    else if (!IsRefreshing())
        RequestJob(message.m_JobID);
}

void OnWorkHistoryElementMsg(const WorkHistoryElementMsg& message)
{
    if (message.Status() == JobStatus::InProgress)
        WorkList::SetStartTime(message.m_WorkID, message.At());
    if (JobList::FindJobInfo(message.m_JobID)) {
        JobList::AppendHistory(message);
    } else if (!IsRefreshing()) {
        LogWarning("Received history element for unknown Job!\n\tWork ID: "
                   + message.m_WorkID.ToString() + "  Job ID: " + message.m_JobID.ToString()
                   + "  Engine: " + message.m_EngineID.ToString());
    }
}

void OnResetJobFailuresMsg(const ResetJobFailuresMsg& message)
{
    const vector<UID> engines = Failures::EnginesFailedOnJob(message.m_ID);
    Failures::ResetJobFailures(message.m_ID);
    JobList::RefreshJob(message.m_ID);
    for (const UID& engine : engines)
        EngineList::RefreshEngine(engine);
}

// Units of work

void InsertWork(const StartedWorkMsg& message, const char* what)
{
    const std::shared_ptr<Job>& unit = message.m_Job;
    const std::shared_ptr<JobInfo> job = JobList::FindJobInfo(unit->Parent());
    const std::shared_ptr<EngineInfo> engine = EngineList::FindEngine(message.m_EngineID);
    if ((!job || !engine) && IsRefreshing())
        return;

    if (!job) {
        LogError("Received work '" + unit->Name()
                 + "' for unknown job: " + unit->Parent().ToString() + " ... discarding");
    }
    if (!engine) {
        LogError("Received work '" + unit->Name()
                 + "' for unknown engine: " + message.m_EngineID.ToString() + " ... discarding");
    }
    if (!job || !engine)
        return;

    LogInfo("Work '" + unit->Name() + "' " + (unit->IsStarted() ? "" : "not ") + what + " Engine '"
            + engine->Name() + "': " + unit->StatusAsString());
    WorkList::InsertWork(job, unit, engine);
}

void OnFinishedWorkMsg(const FinishedWorkMsg& message)
{
    const WorkList::Work work = WorkList::RemoveWork(message.m_WorkID);
    if (!work)
        return;
    work->work->SetStatus(message.m_Status);
    if (work->work->IsFailed(message.m_Status))
        Failures::Add(*work->work, work->engine->ID());
}

// Engines

void OnRemoveEngineMsg(const RemoveEngineMsg& message)
{
    WorkList::RemoveEngine(message.m_EngineID);
    EngineList::RemoveEngine(message.m_EngineID);
}

void OnEngineOptionsMsg(const EngineOptionsMsg& message)
{
    if (!JobFactory::GetProduct(message.m_ProductID))
        SLogMissingTypeID("Received options for unknown Product", message.m_ProductID);
    for (const UID& engine : message.m_Engines) {
        if (!EngineList::SetOptions(engine, message.m_ProductID, message.m_Options))
            LogWarning("  Cannot set options for unknown Engine: " + engine.ToString());
    }
}

void OnResetEngineFailuresMsg(const ResetEngineFailuresMsg& message)
{
    const vector<UID> jobs = Failures::JobsFailedOnEngine(message.m_ID);
    Failures::ResetEngineFailures(message.m_ID);
    EngineList::RefreshEngine(message.m_ID);
    for (const UID& job : jobs)
        JobList::RefreshJob(job);
}

/// For messages that the client subscribes to with others. Without a handler, each would be logged as
/// unhandled.
template <class... Messages>
void Ignore(Receiver* receiver)
{
    (Messages::s_Signal.Connect(receiver, [](auto&) {}), ...);
}

}

FarmMessageHandlers::FarmMessageHandlers(std::function<void()> restrictionsChanged)
    : m_RestrictionsChanged(std::move(restrictionsChanged))
{
    ConnectJobs();
    ConnectWork();
    ConnectEngines();
    ConnectSettings();
    Ignore<StartJobInfoMsg, FirstWorkStartedMsg, ZjobsMsg>(this);

    MessengerDisconnectedEvt::AddHandler(
        this, [](MessengerDisconnectedEvt&) { Refresh::OnConnectionLost(); });
}

FarmMessageHandlers::~FarmMessageHandlers()
{
    DisconnectAll();
}

void FarmMessageHandlers::ConnectJobs()
{
    JobMsg::s_Signal.Connect(this, [](auto& message) { OnJobMsg(*message); });
    FinishedJobMsg::s_Signal.Connect(this, [](auto& message) { OnFinishedJobMsg(*message); });
    DeleteJobMsg::s_Signal.Connect(this, [](auto& message) { OnDeleteJobMsg(*message); });
    JobParameterMsg::s_Signal.Connect(this, [](auto& message) { OnJobParameterMsg(*message); });
    JobHistoryMsg::s_Signal.Connect(
        this, [](auto& message) { JobList::SetHistory(message->m_JobID, message->m_History); });
    WorkHistoryElementMsg::s_Signal.Connect(
        this, [](auto& message) { OnWorkHistoryElementMsg(*message); });
    ResetJobFailuresMsg::s_Signal.Connect(this,
                                          [](auto& message) { OnResetJobFailuresMsg(*message); });
    EndJobInfoMsg::s_Signal.Connect(this, [](auto&) { Refresh::OnEndJobInfo(); });
}

void FarmMessageHandlers::ConnectWork()
{
    AssignedWorkMsg::s_Signal.Connect(this,
                                      [](auto& message) { InsertWork(*message, "assigned to"); });
    StartedWorkMsg::s_Signal.Connect(this,
                                     [](auto& message) { InsertWork(*message, "started on"); });
    FinishedWorkMsg::s_Signal.Connect(this, [](auto& message) { OnFinishedWorkMsg(*message); });
    WorkParameterChangedMsg::s_Signal.Connect(this, [](auto& message) {
        WorkList::UpdateWork(message->m_JobID, message->m_Name, message->m_Value);
    });
}

void FarmMessageHandlers::ConnectEngines()
{
    EngineMsg::s_Signal.Connect(this, [](auto& message) { EngineList::InsertEngine(*message); });
    RemoveEngineMsg::s_Signal.Connect(this, [](auto& message) { OnRemoveEngineMsg(*message); });
    EngineOptionsMsg::s_Signal.Connect(this, [](auto& message) { OnEngineOptionsMsg(*message); });
    EngineHistoryMsg::s_Signal.Connect(this, [](auto& message) {
        EngineList::SetHistory(message->m_EngineID, message->m_History);
    });
    EngineHistoryElementMsg::s_Signal.Connect(this, [](auto& message) {
        EngineList::AppendHistory(message->m_EngineID,
                                  {message->m_Time, message->m_JobID, message->m_Text});
    });
    ResetEngineFailuresMsg::s_Signal.Connect(
        this, [](auto& message) { OnResetEngineFailuresMsg(*message); });
    StartEngineInfoMsg::s_Signal.Connect(this, [this](auto&) {
        if (Refresh::OnStartEngineInfo())
            m_RestrictionsChanged();
    });
    EndEngineInfoMsg::s_Signal.Connect(this, [](auto&) { Refresh::OnEndEngineInfo(); });

    EngineDefaultChangedEvt::AddHandler(this, [](EngineDefaultChangedEvt&) {
        EngineList::ConformDefaults();
        EngineList::Changes().MarkAll();
        EngineWatcher::MarkAll();
    });
    EngineDefaultOptionChangedEvt::AddHandler(this, [](EngineDefaultOptionChangedEvt& event) {
        EngineList::ConformOptions(event.product->GetType(), event.options);
        EngineWatcher::MarkAll();
    });
}

void FarmMessageHandlers::ConnectSettings()
{
    PoolMsg::s_Signal.Connect(this, [](auto& message) { Pools::Change(message->m_Pools); });
    DeletePoolMsg::s_Signal.Connect(this, [](auto& message) { Pools::Delete(message->m_ID); });
    SetMasterOptionsMsg::s_Signal.Connect(this, [](auto& message) {
        MasterSettings::SetOptions(message->m_Section, message->m_Values);
        RefreshAllDisplays(); // the name of the null pool is an option
    });
    MasterLogsMsg::s_Signal.Connect(
        this, [](auto& message) { MasterSettings::SetLogs(message->m_Logs); });
    SetMasterLimitsMsg::s_Signal.Connect(
        this, [](auto& message) { MasterSettings::SetLimits(message->m_Limits); });
    SetMasterRestrictionsMsg::s_Signal.Connect(this, [this](auto& message) {
        MasterSettings::SetRestrictions(message->m_Restrictions);
        m_RestrictionsChanged();
    });

    ChangePoolEvt::AddHandler(this, [](ChangePoolEvt&) { RefreshAllDisplays(); });
    DeletePoolEvt::AddHandler(this, [](DeletePoolEvt&) { RefreshAllDisplays(); });
    EndProductsMsg::s_Signal.Connect(this, [](auto&) { RefreshAllDisplays(); });
    FailureArchiveMsg::s_Signal.Connect(this, [](auto&) { RefreshAllDisplays(); });
}

}
