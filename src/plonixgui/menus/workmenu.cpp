#include "menus/workmenu.h"

#include <wx/intl.h>
#include <wx/msgdlg.h>

#include <plonix/distributornames.h>
#include <plonix/framenumbering.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/jobmessages.h>
#include <plonix/jobstatus.h>
#include <plonix/messenger.h>
#include <plonix/processnames.h>
#include <wx/wxplonixframe.h>
#include <wx/wxpstring.h>
#include <zelk/log.h>

#include "farm/engineinfo.h"
#include "farm/jobinfo.h"
#include "farm/submission.h"
#include "farm/windows.h"
#include "farm/worklist.h"
#include "jobs/poolquestion.h"
#include "lists/questions.h"
#include "lists/selection.h"
#include "menus/productcommands.h"
#include "menus/stopwork.h"

namespace plonix {
namespace {

void StopAndRequeue(int)
{
    OperateOnWork([](const WorkList::Work& work) {
        StopWork({work->work->ID()}, GetStopAndRequeueStatus(), "asked to stop and requeue work");
        LogInfo("Asked to stop and requeue work: " + work->Name());
    });
}

void StopPermanently(int)
{
    OperateOnWork([](const WorkList::Work& work) {
        StopWork({work->work->ID()}, GetStopPermanentlyStatus(), "asked to stop work permanently");
        LogInfo("Asked to permanently stop work: " + work->Name());
    });
}

/// The packets of a job become smaller before its first unit is stopped.
void StopAndDivide(int)
{
    set<UID> divided;
    OperateOnWork([&divided](const WorkList::Work& work) {
        const Job& job = *work->job->GetJob();
        String size;
        if (job.GetParameter(p_PacketSize, size) && size.Int() != 1
            && divided.insert(job.ID()).second) {
            Messenger::Send(JobParameterMsg::Create(job.ID(), p_PacketSize, "1"));
            LogInfo("Asked to divide the work of Job: " + job.Name());
        }
        StopWork({work->work->ID()}, GetStopAndRequeueStatus(),
                 "asked to stop and divide job into smaller work packets");
        LogInfo("Asked to stop work and requeue work: " + work->Name());
    });
}

/// Returns null if the unit's job does not allow that.
std::shared_ptr<Job> NewJobFor(const WorkInfo& work)
{
    const Job& unit = *work.work;
    if (!JobFactory::CreateJob(unit.Type())->ConvertWorkToParent(unit))
        return nullptr;

    // The unit itself has what the master has reserved for it on its engine.
    const Job& job = *work.job->GetJob();
    const FrameSet frames = FrameSet::Parse(unit.Get(p_SubRange));
    return frames.empty() ? CreateRepeatedJob(job) : CreateRepeatedJob(job, frames);
}

void StopAndSubmit(int)
{
    set<String> refused;
    list<std::shared_ptr<Job>> jobs;
    map<UID, UID> units; // by the IDs of their new jobs
    OperateOnWork([&](const WorkList::Work& work) {
        const String jobName = work->job->GetJob()->Name();
        LogInfo("Asked to stop work '" + jobName + ":" + work->Name() + "' and queue as new job");
        if (const std::shared_ptr<Job> job = NewJobFor(*work)) {
            jobs.push_back(job);
            units[job->ID()] = work->work->ID();
        } else {
            refused.insert(jobName);
        }
    });
    if (!ConfirmPools(jobs))
        return;
    for (const std::shared_ptr<Job>& job : jobs) {
        const UID& unit = units[job->ID()];
        if (!WorkList::FindWork(unit)) // it has ended while the question was open
            continue;
        StopWork({unit}, GetStopPermanentlyStatus(), "asked to stop work and queue as a new job");
        SubmitJob(job);
    }
    if (refused.empty())
        return;

    const String names = JoinStrings({refused.begin(), refused.end()}, "\n");
    wxMessageBox(wxString::Format(_("The following Jobs do not allow work units to be converted to "
                                    "new unique Jobs. No work was stopped.\n\n%s"),
                                  ToWx(names)),
                 _("Warning"), wxOK | wxICON_EXCLAMATION, wxPlonixFrame::s_Frame);
}

void ConnectViewer(int)
{
    // Several units can run on one engine.
    map<UID, std::shared_ptr<EngineInfo>> engines;
    OperateOnWork(
        [&engines](const WorkList::Work& work) { engines[work->engine->ID()] = work->engine; });
    if (!ConfirmManyWindows(engines.size()))
        return;
    for (const auto& [id, engine] : engines)
        VNCToEngine(engine);
}

constexpr const char* r_Stop = "Stop Work";

constexpr MenuRow k_Rows[] = {
    {.id = k_StopAndRequeue,
     .label = wxTRANSLATE("Stop and Requeue\tCtrl+Alt+C"),
     .help = wxTRANSLATE("Stop active work and requeue for later processing"),
     .restrictions = {r_Stop},
     .enabled = AnyWorkSelected,
     .handler = StopAndRequeue},
    {.id = k_StopAndDivide,
     .label = wxTRANSLATE("Stop and Divide\tCtrl+Alt+Shift+C"),
     .help = wxTRANSLATE("Chenage the Packet Size to 1 before stopping and requeuing active work"),
     .restrictions = {r_Stop, "Change Job"},
     .enabled = AnyWorkSelected,
     .handler = StopAndDivide},
    k_Separator,
    {.id = k_StopPermanently,
     .label = wxTRANSLATE("Stop Permanently\tCtrl+Alt+D"),
     .help = wxTRANSLATE("Stop active work and mark as permanently canceled"),
     .restrictions = {r_Stop},
     .enabled = AnyWorkSelected,
     .handler = StopPermanently},
    {.id = k_StopAndSubmit,
     .label = wxTRANSLATE("Stop and Submit as New Job\tCtrl+Alt+Shift+D"),
     .help = wxTRANSLATE("Permanently stop active work in its parent Job, but submit a new Job for "
                         "this work"),
     .restrictions = {r_Stop},
     .enabled = AnyWorkSelected,
     .handler = StopAndSubmit},
    k_Separator,
    {.id = k_ConnectWorkViewer,
     .label = wxTRANSLATE("VNC to this Engine\tCtrl+Alt+V"),
     .help = wxTRANSLATE("Tries to connect a VNC viewer to the Engine executing this work"),
     .restrictions = {"VNC"},
     .enabled = AnyWorkSelected,
     .handler = ConnectViewer},
    {.kind = MenuRow::Hidden,
     .id = k_ViewOutput,
     .enabled = AnyWorkSelected,
     .handler = [](int) { ShowWorkOutput(c_Output); }},
};

}

std::span<const MenuRow> GetWorkMenu()
{
    return k_Rows;
}

}
