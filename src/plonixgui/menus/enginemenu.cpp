#include "menus/enginemenu.h"

#include <algorithm>
#include <thread>

#include <wx/intl.h>
#include <wx/msgdlg.h>

#include <plonix/dispatchmessages.h>
#include <plonix/enginemessages.h>
#include <plonix/job.h>
#include <plonix/machinemessages.h>
#include <plonix/messenger.h>
#include <plonix/wakeonlan.h>
#include <wx/runlater.h>
#include <wx/wxpgettextfromuser.h>
#include <wx/wxplonixframe.h>
#include <wx/wxpstring.h>

#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/windows.h"
#include "farm/worklist.h"
#include "lists/questions.h"
#include "lists/selection.h"
#include "menus/immediatecommanddlg.h"
#include "menus/stopwork.h"
#include "settings/drivemapperdlg.h"
#include "settings/enginedlg.h"

namespace plonix {
namespace {

using EnginePtr = std::shared_ptr<EngineInfo>;

constexpr const char* r_Edit = "Edit Engine";
constexpr const char* r_VNC = "VNC";

template <class Change>
void ChangeEngines(Change change)
{
    OperateOnEngines([&change](const EnginePtr& engine) {
        Engine changed = engine->GetLatestEngine();
        change(changed);
        EngineList::SendEngine(changed);
    });
}

void EnableEngines(int)
{
    ChangeEngines([](Engine& engine) { engine.SetEnabled(true); });
}

void DisableDeferred(int)
{
    ChangeEngines([](Engine& engine) { engine.SetEnabled(false); });
}

/// All engines are disabled before any work is stopped. Otherwise a stopped unit could move to
/// another of the selected engines.
void DisableImmediately(int)
{
    DisableDeferred(0);
    OperateOnEngines([](const EnginePtr& engine) {
        vector<UID> units;
        for (const WorkList::Work& unit : WorkList::GetAllWorkForEngine(engine->ID()))
            units.push_back(unit->work->ID());
        StopWork(units, GetStopAndRequeueStatus(), "disabled Engine: " + engine->Name());
    });
}

void AddNote(int)
{
    const EnginePtr withNote =
        FindSelectedEngine([](const EngineInfo& engine) { return !engine.Note().Empty(); });
    const std::optional<wxString> note =
        wxpAskForText(_("Text to set the Note field to be"), _("Add Engine Note"),
                      withNote ? ToWx(withNote->Note()) : wxString(), wxPlonixFrame::s_Frame);
    if (note)
        ChangeEngines([text = FromWx(*note)](Engine& engine) { engine.SetNote(text); });
}

/// Also what a double click on an engine does.
void ConnectViewer(int)
{
    if (!ConfirmUnrestricted(r_VNC, /*parent=*/nullptr)
        || !ConfirmManyWindows(CountSelectedEngines()))
        return;
    OperateOnEngines([](const EnginePtr& engine) { VNCToEngine(engine); });
}

/// Asks the master for something about each selected engine.
template <class Request>
void SendRequest(int)
{
    OperateOnEngines(
        [](const EnginePtr& engine) { Messenger::Send(Request::Create(engine->ID())); });
}

bool ConfirmRemoval(size_t engines, const char* key)
{
    return engines > 0
        && ConfirmRequest(wxString::Format(_("Are you sure you want to remove the offline Engines "
                                             "(%zu)?\nThose that come back will have lost their "
                                             "settings."),
                                           engines),
                          key);
}

void RemoveOffline(int)
{
    set<UID> engines;
    OperateOnEngines([&engines](const EnginePtr& engine) {
        if (!engine->Online())
            engines.insert(engine->ID());
    });
    if (!ConfirmRemoval(engines.size(), "RemoveOfflineEngines"))
        return;
    for (const UID& engine : engines)
        Messenger::Send(RemoveEngineMsg::Create(engine));
}

void ViewDispatchReports(int)
{
    if (ConfirmManyWindows(CountSelectedEngines()))
        SendRequest<WatchEngineDispatchMsg>(0);
}

void RemoveAllOffline(int)
{
    const EngineList::Counts counts = EngineList::GetCounts();
    if (ConfirmRemoval(counts.total - counts.online, "RemoveAllOfflineEngines"))
        Messenger::Send(RemoveEngineMsg::Create(UID::Null));
}

// Machines

void ControlMachines(MachineMsg::Action action, const wxString& question, const char* key)
{
    if (!ConfirmRequest(question, key))
        return;
    OperateOnEngines([action](const EnginePtr& engine) {
        const auto message = MachineMsg::Create();
        message->m_Action = action;
        message->m_Target = engine->ID();
        Messenger::Send(message);
    });
}

void SleepMachines(int)
{
    ControlMachines(MachineMsg::Sleep,
                    _("Are you sure you want to set the selected Engines to standby/sleep mode?"),
                    "StandByEngine");
}

void RebootMachines(int)
{
    ControlMachines(MachineMsg::Reboot, _("Are you sure you want to reboot the selected Engines?"),
                    "RebootEngine");
}

void ShutDownMachines(int)
{
    ControlMachines(MachineMsg::Shutdown,
                    _("Are you sure you want to shut down the selected Engines?"),
                    "ShutDownEngine");
}

void ReportNotWoken(size_t engines)
{
    wxMessageBox(wxString::Format(_("This machine could not send the Wake-On-Lan message to %zu "
                                    "of the selected Engines.\nThe reason is in its log, which "
                                    "\"View the History.log\" opens."),
                                  engines),
                 wxASCII_STR(wxMessageBoxCaptionStr), wxOK, wxPlonixFrame::s_Frame);
}

void WakeMachines(int)
{
    if (!Confirm(_("Are you sure you want to send a Wake-On-Lan message to the selected Engines?"),
                 "WOLEngine"))
        return;
    vector<Engine> engines;
    OperateOnEngines([&engines](const EnginePtr& engine) { engines.push_back(*engine); });
    // On another thread, because it looks up their hosts.
    std::thread([engines = std::move(engines), window = WindowRef(wxPlonixFrame::s_Frame)] {
        if (const auto failures = std::ranges::count(engines, false, TryToWake); failures > 0)
            CallInWindow(window, [failures] { ReportNotWoken(failures); });
    }).detach();
}

void StopPrograms(int)
{
    if (!ConfirmRequest(
            _("Are you sure you want to stop all plonix processes on the selected engines?"),
            "StopPlonixProcesses"))
        return;
    const auto message = StopPlonixOnNodeMsg::Create();
    OperateOnEngines(
        [&message](const EnginePtr& engine) { message->m_Machines.insert(engine->ID()); });
    if (!message->m_Machines.empty())
        Messenger::Send(message);
}

void ViewLogs(int)
{
    if (!ConfirmManyWindows(CountSelectedEngines()))
        return;
    OperateOnEngines([](const EnginePtr& engine) {
        if (engine->Online() && engine->SharedHistoryLog()) {
            OpenSharedLog(ToWx(engine->Name() + " History.log"), engine->ID(),
                          engine->SharedHistoryLog());
        }
    });
}

void MapDrives(int)
{
    DriveMapperDlg dialog(wxPlonixFrame::s_Frame);
    if (dialog.ShowModal())
        dialog.SendAll();
}

constexpr MenuRow k_MachineRows[] = {
    {.id = k_ExecuteOnEngines,
     .label = wxTRANSLATE("Execute a command..."),
     .help = wxTRANSLATE("Immediately executes a command on the selected Engine(s)"),
     .enabled = AnyEngineSelected,
     .handler = [](int) { ImmediateCommandDlg::OpenForEngines(); }},
    k_Separator,
    {.id = k_StopPrograms,
     .label = wxTRANSLATE("Stop All Plonix Processes"),
     .help = wxTRANSLATE("stop all plonix component applications on a specific node"),
     .enabled = AnyEngineSelected,
     .handler = StopPrograms},
    k_Separator,
    {.id = k_SleepMachines,
     .label = wxTRANSLATE("Sleep the Machine"),
     .help = wxTRANSLATE("Forcibly set the selected Engine(s) to standby/sleep mode"),
     .enabled = AnyOnlineEngineSelected,
     .handler = SleepMachines},
    {.id = k_WakeMachines,
     .label = wxTRANSLATE("Wake the Machine"),
     .help = wxTRANSLATE("Sends a Wake-On-Lan packet to the selected Engine(s) to try and wake "
                         "them from standby/sleep mode"),
     .enabled = AnyEngineSelected,
     .handler = WakeMachines},
    k_Separator,
    {.id = k_RebootMachines,
     .label = wxTRANSLATE("Reboot the Machine"),
     .help = wxTRANSLATE("Forcibly reboots the selected Engine(s)"),
     .enabled = AnyOnlineEngineSelected,
     .handler = RebootMachines},
    {.id = k_ShutDownMachines,
     .label = wxTRANSLATE("Shutdown the Machine"),
     .help = wxTRANSLATE("Forcibly Shuts down the selected Engine(s)"),
     .enabled = AnyOnlineEngineSelected,
     .handler = ShutDownMachines},
};

constexpr MenuRow k_Rows[] = {
    {.id = k_EnableEngines,
     .label = wxTRANSLATE("Enable Engine\tAlt+A"),
     .help = wxTRANSLATE("Enable the selected Engine(s)"),
     .restrictions = {r_Edit},
     .enabled = AnyEngineSelected,
     .handler = EnableEngines},
    {.id = k_DisableEnginesNow,
     .label = wxTRANSLATE("Disable Engine Immediately\tAlt+Shift+D"),
     .help = wxTRANSLATE("Disable the selected Engine(s), aborting work if necessary"),
     .restrictions = {r_Edit},
     .enabled = AnyEngineSelected,
     .handler = DisableImmediately},
    {.id = k_DisableEnginesLater,
     .label = wxTRANSLATE("Disable Engine Deferred\tAlt+D"),
     .help = wxTRANSLATE("Disable the selected Engine(s), letting any current work finish as "
                         "needed"),
     .restrictions = {r_Edit},
     .enabled = AnyEngineSelected,
     .handler = DisableDeferred},
    k_Separator,
    {.id = k_AddEngineNote,
     .label = wxTRANSLATE("Add Note...\tAlt+T"),
     .help = wxTRANSLATE("Add a note to the selected Engine(s)"),
     .restrictions = {r_Edit},
     .enabled = AnyEngineSelected,
     .handler = AddNote},
    k_Separator,
    {.id = k_EditEngines,
     .label = wxTRANSLATE("Configure Engine Settings...\tAlt+E"),
     .help = wxTRANSLATE("Change basic settings for the selected Engine(s)"),
     .restrictions = {r_Edit},
     .enabled = AnyEngineSelected,
     .handler = [](int) { EngineDlg::Open(EngineDlg::k_Settings); }},
    {.id = k_EditEngineProducts,
     .label = wxTRANSLATE("Configure Product Options...\tAlt+C"),
     .help = wxTRANSLATE("Configure Module settings for the selected Engine(s)"),
     .restrictions = {r_Edit},
     .enabled = AnyEngineSelected,
     .handler = [](int) { EngineDlg::Open(EngineDlg::k_Products); }},
    {.id = k_EditEnginePools,
     .label = wxTRANSLATE("Configure Pools...\tAlt+P"),
     .help = wxTRANSLATE("Configure the pools for the selected Engine(s)"),
     .restrictions = {r_Edit},
     .enabled = AnyEngineSelected,
     .handler = [](int) { EngineDlg::Open(EngineDlg::k_Pools); }},
    {.id = k_EditEngineEvents,
     .label = wxTRANSLATE("Configure Event Commands..."),
     .help = wxTRANSLATE("Configure the event commands on the selected Engine(s)"),
     .restrictions = {r_Edit, "Event Commands"},
     .offered = ForAdministrators,
     .enabled = AnyEngineSelected,
     .handler = [](int) { EngineDlg::Open(EngineDlg::k_Events); }},
    k_Separator,
    {.id = k_ConnectViewer,
     .label = wxTRANSLATE("VNC to this Engine\tAlt+V"),
     .help = wxTRANSLATE("Tries to connect a VNC viewer to the Engine"),
     .restrictions = {r_VNC},
     .enabled = AnyEngineSelected,
     .handler = ConnectViewer},
    k_Separator,
    {.id = k_ViewEngineLogs,
     .label = wxTRANSLATE("View the Engine History.log file\tAlt+Shift+H"),
     .help = wxTRANSLATE("View the History.log file from Engines that are online"),
     .enabled = AnyOnlineEngineSelected,
     .handler = ViewLogs},
    {.id = k_ViewEngineDispatch,
     .label = wxTRANSLATE("View Engine Dispatch Report"),
     .help = wxTRANSLATE("View the dispatch report for the Engines"),
     .enabled = AnyOnlineEngineSelected,
     .handler = ViewDispatchReports},
    k_Separator,
    {.id = k_ResetEngineFailures,
     .label = wxTRANSLATE("Reset Engine Failure Counts\tAlt+R"),
     .help = wxTRANSLATE("Reset the failure counts of the selected Engine(s)"),
     .restrictions = {"Reset Failures"},
     .enabled = AnyEngineSelected,
     .handler = SendRequest<ResetEngineFailuresMsg>},
    k_Separator,
    {.id = k_RemoveOfflineEngines,
     .label = wxTRANSLATE("Remove offline Engine\tAlt+Del"),
     .help = wxTRANSLATE("Remove an offline Engine from the system"),
     .offered = ForAdministrators,
     .enabled = AnyOfflineEngineSelected,
     .handler = RemoveOffline},
    {.id = k_RemoveAllOffline,
     .label = wxTRANSLATE("Remove all offline Engines\tAlt+Shift+Del"),
     .help = wxTRANSLATE("Remove any currently offline Engines from the system"),
     .offered = ForAdministrators,
     .handler = RemoveAllOffline},
    k_Separator,
    {.id = k_MapDrives,
     .label = wxTRANSLATE("Mapped Drive Wizard"),
     .help = wxTRANSLATE("Easily set drive letter remapping for all products and Engines"),
     .offered = ForAdministrators,
     .handler = MapDrives},
    k_Separator,
    {.kind = MenuRow::Submenu,
     .id = k_MachineControl,
     .label = wxTRANSLATE("Machine Control"),
     .help = wxTRANSLATE("Actions to take upon the machines"),
     .offered = ForAdministrators,
     .rows = k_MachineRows},
};

}

std::span<const MenuRow> GetEngineMenu()
{
    return k_Rows;
}

}
