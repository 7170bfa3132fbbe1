#include "menus/systemmenu.h"

#include <algorithm>

#include <wx/defs.h>
#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/textdlg.h>

#include <plonix/clientmessages.h>
#include <plonix/components.h>
#include <plonix/machinemessages.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <plonix/settingmessages.h>
#include <wx/windowhelpers.h>
#include <wx/wxconfirmdlg.h>
#include <wx/wxplonixcolors.h>
#include <wx/wxplonixframe.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/application.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>
#include <zelk/singleinstancer.h>

#include "farm/administratormode.h"
#include "farm/mastersettings.h"
#include "farm/refresh.h"
#include "farm/windows.h"
#include "menus/immediatecommanddlg.h"
#include "menus/questions.h"
#include "menus/services.h"
#include "products/productdlg.h"
#include "settings/administrateoptionsdlg.h"
#include "settings/colorsdlg.h"
#include "settings/connectiondlg.h"
#include "settings/masteroptionsdlg.h"
#include "settings/optionsdlg.h"
#include "settings/startupoptions.h"
#include "views/viewmanager.h"

namespace plonix {
namespace {

// Colors

constexpr int k_FirstScheme = 10010;

void SetScheme(int id)
{
    wxpSetColorScheme(static_cast<ColorScheme>(id - k_FirstScheme));
}

bool IsScheme(int id)
{
    return wxpSetColorScheme(ColorScheme::Query) == static_cast<ColorScheme>(id - k_FirstScheme);
}

constexpr MenuRow k_Separator{.kind = MenuRow::Separator};

void EditColors(int)
{
    ColorsDlg dialog(wxPlonixFrame::s_Frame);
    if (dialog.ShowModal())
        dialog.UpdateColors();
}

constexpr MenuRow k_ColorRows[] = {
    {.kind = MenuRow::Check,
     .id = 10011,
     .label = wxTRANSLATE("Lighter"),
     .checked = IsScheme,
     .handler = SetScheme},
    {.kind = MenuRow::Check,
     .id = 10010,
     .label = wxTRANSLATE("Light"),
     .checked = IsScheme,
     .handler = SetScheme},
    {.kind = MenuRow::Check,
     .id = 10012,
     .label = wxTRANSLATE("Dark"),
     .checked = IsScheme,
     .handler = SetScheme},
    {.kind = MenuRow::Check,
     .id = 10013,
     .label = wxTRANSLATE("Darker"),
     .checked = IsScheme,
     .handler = SetScheme},
    k_Separator,
    {.kind = MenuRow::Check,
     .id = 10014,
     .label = wxTRANSLATE("Custom"),
     .checked = IsScheme,
     .handler = SetScheme},
    {.id = 10015, .label = wxTRANSLATE("Edit Custom Colors..."), .handler = EditColors},
};

// Directories

struct Directory {
    int id;
    Path (*path)();
};

constexpr Directory k_Directories[] = {
    {10056, [] { return File::GetAppDir(); }},
    {10057, [] { return File::GetAppDir() / "Modules"; }},
    {10058, [] { return File::GetAppDir() / "Utilities"; }},
    {10055, [] { return Application::GetLogDir().Branch(); }},
    {10059, [] { return File::GetUserDir().Branch(); }},
    {10060, [] { return File::GetMachineDir().Branch(); }},
    {10061, [] { return File::GetTempDir(); }},
};

void BrowseDirectory(int id)
{
    wxExploreFolder(std::ranges::find(k_Directories, id, &Directory::id)->path());
}

void ViewOwnLog(int)
{
    OpenLogFile("PlonixGui History.log", Log::s_GlobalLog->Filename());
}

struct SubmitScript {
    int id;
    const char* application;
    const char* file;
};

constexpr SubmitScript k_SubmitScripts[] = {
    {10074, "Maya", "PlonixRender.mel"},        {10075, "3DS Max", "PlonixRender_Max.ms"},
    {10076, "Cinema 4D", "PlonixReder_C4D.py"}, {10077, "After Effects", "PlonixRender_AE.jsx"},
    {10078, "Nuke", "PlonixRender_Nuke.py"},    {10079, "LightWave", "PlonixRender_LW.py"},
};

/// Only names the script: the user installs it in the application.
void ShowSubmitScript(int id)
{
    const SubmitScript& script = *std::ranges::find(k_SubmitScripts, id, &SubmitScript::id);
    wxPlonixMessageBox(
        ToWx(SFormat("WHEN FINISHED BEING IMPLEMENTED:\nThis will attempt to install "
                     "the Plonix submit integration script for\n%s\n\nThe script "
                     "file is in the Utilities folder, named:\n%s",
                     script.application, script.file)),
        SFormat("Install: %s", script.application));
}

constexpr MenuRow k_FileRows[] = {
    {.id = 10056,
     .label = wxTRANSLATE("Browse the Application Folder"),
     .help = wxTRANSLATE("Explore the Plonix program folder contents"),
     .handler = BrowseDirectory},
    {.id = 10057,
     .label = wxTRANSLATE("Browse the Modules Folder"),
     .help = wxTRANSLATE("Explore the Plonix modules folder contents"),
     .handler = BrowseDirectory},
    {.id = 10058,
     .label = wxTRANSLATE("Browse the Utilities Folder"),
     .help = wxTRANSLATE("Explore the Plonix utilities folder contents"),
     .handler = BrowseDirectory},
    k_Separator,
    {.id = 10055,
     .label = wxTRANSLATE("Browse the Log Folder"),
     .help = wxTRANSLATE("Explore the Plonix program log folder"),
     .handler = BrowseDirectory},
    {.id = 10064,
     .label = wxTRANSLATE("View the History.log"),
     .help = wxTRANSLATE("View the local PlonixGui History.log file"),
     .handler = ViewOwnLog},
    k_Separator,
    {.id = 10059,
     .label = wxTRANSLATE("Browse the User Folder"),
     .help = wxTRANSLATE("Explore the Plonix user account folder"),
     .handler = BrowseDirectory},
    {.id = 10060,
     .label = wxTRANSLATE("Browse the Machine Folder"),
     .help = wxTRANSLATE("Explore the Plonix common machine data folder"),
     .handler = BrowseDirectory},
    {.id = 10061,
     .label = wxTRANSLATE("Browse the TEMP Folder"),
     .help = wxTRANSLATE("Explore the current TEMP folder for this user on this machine"),
     .handler = BrowseDirectory},
    k_Separator,
    {.id = 10074,
     .label = wxTRANSLATE("Install Maya Submit Script"),
     .help = wxTRANSLATE("Install the Maya submit script on this machine"),
     .handler = ShowSubmitScript},
    {.id = 10075,
     .label = wxTRANSLATE("Install 3DS Max Submit Script"),
     .help = wxTRANSLATE("Install the 3D Studio Max submit script on this machine"),
     .handler = ShowSubmitScript},
    {.id = 10076,
     .label = wxTRANSLATE("Install Cinema 4D Submit Script"),
     .help = wxTRANSLATE("Install the Cinema 4D submit script on this machine"),
     .handler = ShowSubmitScript},
    {.id = 10077,
     .label = wxTRANSLATE("Install After Effects Submit Script"),
     .help = wxTRANSLATE("Install the After Effects submit script on this machine"),
     .handler = ShowSubmitScript},
    {.id = 10078,
     .label = wxTRANSLATE("Install Nuke Submit Script"),
     .help = wxTRANSLATE("Install the Nuke submit script on this machine"),
     .handler = ShowSubmitScript},
    {.id = 10079,
     .label = wxTRANSLATE("Install LightWave Script"),
     .help = wxTRANSLATE("Install the LightWave submit script on this machine"),
     .handler = ShowSubmitScript},
};

// Programs of this machine

struct Program {
    int startID;
    int stopID;
    Components::ID component;
    const char* description;
};

constexpr Program k_Programs[] = {
    {10026, 10033, Components::k_Master,
     "PlonixMaster is the brains of the system, keeping the network running"},
    {10027, 10034, Components::k_Engine, "PlonixEngine does the work."},
    {10028, 10035, Components::k_Ramparo,
     "Ramparo shows buttons to enable or disable your machine for doing work"},
    {10029, 10036, Components::k_Vivizu,
     "Vivizu performs operations on Job events on your machine for you"},
    {10030, 10037, Components::k_Vistoral,
     "Vistoral shows you an overview of your network CPU and Memory"},
};

bool ConfirmProgram(const String& verb, const Program& program)
{
    const String name = Components::GetName(program.component);
    return Confirm(ToWx("This will attempt to " + verb + " the " + name + " component process.\n"
                        + program.description),
                   (verb + name).c_str());
}

void StartProgram(int id)
{
    const Program& program = *std::ranges::find(k_Programs, id, &Program::startID);
    if (!ConfirmProgram("start", program))
        return;
    const String name = Components::GetName(program.component);
    try {
        Components::Start(program.component);
    } catch (const Exception& e) {
        const Path program = File::GetAppDir() / name;
        const String reason =
            File::Exists(program) ? ReasonOf(e) : "It is not installed. There is no " + program;
        wxPlonixMessageBox(ToWx("Failed to start " + name + ":\n" + reason),
                           "Start" + name + "Failed");
    }
    RestartEngineModeTimeout();
}

void StopProgram(int id)
{
    const Program& program = *std::ranges::find(k_Programs, id, &Program::stopID);
    if (ConfirmProgram("stop", program))
        Components::Stop(program.component);
    RestartEngineModeTimeout();
}

/// Removes a lock file that a program has left behind. Returns why it stays, or an empty string.
String TryToRemoveLockFile(const Path& file)
{
    if (!File::Exists(file))
        return "There is no such file.";
    try {
        SingleInstancer owner;
        if (!owner.Create(file))
            return file.Leaf(/*withExtension=*/false) + " is running.";
    } catch (const Exception& e) {
        return ReasonOf(e);
    }
    // The owner of the lock has deleted the file, unless it belongs to another user.
    return File::Exists(file) ? "It belongs to another user, but it no longer locks anything."
                              : String();
}

void RemoveLockFile(int id)
{
    const String name =
        Components::GetName(id == 10070 ? Components::k_Master : Components::k_Engine);
    const Path file = File::GetMachineDir().Branch() / name / (name + ".lock");
    const String problem = TryToRemoveLockFile(file);
    if (problem.Empty())
        wxPlonixMessageBox(ToWx("Removed:\n" + file), "RemoveLockFileSuccess");
    else
        wxPlonixMessageBox(ToWx("Unable to remove lock file\n" + file + "\n\n" + problem),
                           "RemoveLockFile");
}

constexpr const char* r_Process = "Process Control";

void SetDefaultStartup(int)
{
    StartupOptions dialog(wxPlonixFrame::s_Frame);
    if (dialog.ShowModal())
        dialog.SendChanges();
}

constexpr MenuRow k_EngineServiceRows[] = {
    {.id = 10039,
     .label = wxTRANSLATE("Install the Engine as a Service"),
     .help = wxTRANSLATE("Try to install the PlonixEngine service to start automatically with the "
                         "machine"),
     .handler = InstallService},
    {.id = 10040,
     .label = wxTRANSLATE("Start the Engine Service"),
     .help = wxTRANSLATE("Manually start the PlonixEngine service"),
     .handler = StartService},
    {.id = 10041,
     .label = wxTRANSLATE("Stop the Engine Service"),
     .help = wxTRANSLATE("Manually stop the PlonixEngine service"),
     .handler = StopService},
    {.id = 10042,
     .label = wxTRANSLATE("Remove the Engine Service"),
     .help = wxTRANSLATE("Try to remove the PlonixEngine service from starting automatically with "
                         "the machine"),
     .handler = RemoveService},
};

constexpr MenuRow k_ControlServiceRows[] = {
    {.id = 10048,
     .label = wxTRANSLATE("Install the Engine Control Service"),
     .help = wxTRANSLATE("Try to install the Engine control Shell service to start automatically "
                         "with the machine"),
     .handler = InstallService},
    {.id = 10049,
     .label = wxTRANSLATE("Start the Engine Control Service"),
     .help = wxTRANSLATE("Manually start the Engine Control Service"),
     .handler = StartService},
    {.id = 10050,
     .label = wxTRANSLATE("Stop the Engine Control Service"),
     .help = wxTRANSLATE("Manually stop the Engine Control Service"),
     .handler = StopService},
    {.id = 10051,
     .label = wxTRANSLATE("Remove the Engine Control Service"),
     .help = wxTRANSLATE("Try to remove the Engine control Shell service from starting "
                         "automatically with the machine"),
     .handler = RemoveService},
};

constexpr MenuRow k_MasterServiceRows[] = {
    {.id = 10043,
     .label = wxTRANSLATE("Install the Master as a Service"),
     .help = wxTRANSLATE("Try to install the PlonixMaster service to start automatically with the "
                         "machine"),
     .handler = InstallService},
    {.id = 10044,
     .label = wxTRANSLATE("Start the Master Service"),
     .help = wxTRANSLATE("Manually start the PlonixMaster service"),
     .handler = StartService},
    {.id = 10045,
     .label = wxTRANSLATE("Stop the Master Service"),
     .help = wxTRANSLATE("Manually stop the PlonixMaster service"),
     .handler = StopService},
    {.id = 10046,
     .label = wxTRANSLATE("Remove the Master Service"),
     .help = wxTRANSLATE("Try to remove the PlonixMaster service from starting automatically with "
                         "the machine"),
     .handler = RemoveService},
};

constexpr MenuRow k_ComponentRows[] = {
    {.id = 10047,
     .label = wxTRANSLATE("Set System Default Component Startup"),
     .help = wxTRANSLATE("Configure which components are started automatically by default for all "
                         "users by on this machine"),
     .offered = WhileConnected,
     .handler = SetDefaultStartup},
    k_Separator,
    {.kind = MenuRow::Text, .label = wxTRANSLATE("More process control options are avilable")},
    {.kind = MenuRow::Text, .label = wxTRANSLATE("in the PlonixGui Options dialog box")},
    k_Separator,
    {.id = 10027,
     .label = wxTRANSLATE("Start the Engine now"),
     .help = wxTRANSLATE("Try starting the PlonixEngine process to allow work on this machine"),
     .handler = StartProgram},
    {.id = 10034,
     .label = wxTRANSLATE("Stop the Engine now"),
     .help = wxTRANSLATE("Try to stop the PlonixEngine process"),
     .handler = StopProgram},
    {.id = 10071,
     .label = wxTRANSLATE("Remove Engine Lock File"),
     .help = wxTRANSLATE("Try to remove the Engine lock file, in case it is keeping the Engine "
                         "from starting correctly"),
     .handler = RemoveLockFile},
    {.kind = MenuRow::Submenu,
     .label = wxTRANSLATE("Engine Service"),
     .help = wxTRANSLATE("PlonixEngine service operations"),
     .rows = k_EngineServiceRows},
    {.kind = MenuRow::Submenu,
     .label = wxTRANSLATE("Engine Control Service"),
     .help = wxTRANSLATE("PlonixEngine service shell control operations"),
     .rows = k_ControlServiceRows},
    k_Separator,
    {.id = 10026,
     .label = wxTRANSLATE("Start the Master now"),
     .help = wxTRANSLATE("Try starting the PlonixMaster process to allow this machine to mirror "
                         "the data"),
     .handler = StartProgram},
    {.id = 10033,
     .label = wxTRANSLATE("Stop the Master now"),
     .help = wxTRANSLATE("Try to stop the PlonixMaster process if it is running on this machine"),
     .handler = StopProgram},
    {.id = 10070,
     .label = wxTRANSLATE("Remove Master Lock File"),
     .help = wxTRANSLATE("Try to remove the Master lock file, in case it is keeping the Master "
                         "from starting correctly"),
     .handler = RemoveLockFile},
    {.kind = MenuRow::Submenu,
     .label = wxTRANSLATE("Master Service"),
     .help = wxTRANSLATE("PlonixMaster service operations"),
     .rows = k_MasterServiceRows},
};

// Administrator mode and the master

void SwitchAdministratorMode(bool on)
{
    SetAdministratorMode(on);
    RebuildMenus();
}

void EnterAdministratorMode(int)
{
    const unsigned int expected = Messenger::MasterAdministrate();
    if (expected != 0) {
        const wxString password = wxGetPasswordFromUser(
            _("Enter administrator password"), _("Administrator"), "", wxPlonixFrame::s_Frame);
        if (AdministrateHash(FromWx(password)) != expected) {
            wxMessageBox(_("Incorrect password"), _("Administrator"), wxOK | wxCENTRE,
                         wxPlonixFrame::s_Frame);
            return;
        }
    }
    SwitchAdministratorMode(true);
}

void ToggleAdministratorMode(int id)
{
    if (IsAdministratorMode())
        SwitchAdministratorMode(false);
    else
        EnterAdministratorMode(id);
}

void RestartDispatchLog(int)
{
    LogInfo("Asking Master to create a dispatch log");
    const auto message = SetMasterOptionsMsg::Create();
    message->m_Section = "Distribution";
    message->m_Values["LogDispatch"] = k_Yes;
    Messenger::Send(message);
}

void ShowMasterLog(const String& name)
{
    const UID share = MasterSettings::GetLog(name);
    if (share) {
        OpenSharedLog(ToWx("Master " + name), /*peer=*/UID::Null, share);
    } else {
        wxPlonixMessageBox(_("The Master has not shared the ID for accessing ") + ToWx(name),
                           "ViewMasterLogs");
    }
}

void ViewMasterLog(int)
{
    ShowMasterLog("History.log");
}

void ViewDispatchLog(int id)
{
    RestartDispatchLog(id);
    ShowMasterLog("Dispatch.log");
}

void MakeMasterResign(int)
{
    if (!ConfirmRequest(_("Are you sure you want to force the current Master to resign?"),
                        "OnMasterResign"))
        return;
    LogSystem("Sending Resign message to the current primary Master");
    Messenger::Send(MasterResignMsg::Create());
}

void ShutDownFarm(int)
{
    if (ConfirmRequest(_("Are you sure you want to shut down Plonix on your entire network?"),
                       "SuperExit"))
        Messenger::Send(ShutdownMsg::Create());
}

void ConfigureMaster(int)
{
    MasterOptionsDlg dialog(wxPlonixFrame::s_Frame);
    if (dialog.ShowModal())
        dialog.SendOptions();
}

void SetAdministratorOptions(int)
{
    vector<AdministrateOptionsDlg::Preset> presets{
        {_("No Default View"), String()}, {_("Plonix Default View"), ViewManager::k_DefaultViews}};
    for (const String& name : GetViewManager()->GetPresets().Names())
        presets.push_back({ToWx(name), name});
    AdministrateOptionsDlg dialog(wxPlonixFrame::s_Frame, presets, ViewManager::DefaultPreset());
    if (dialog.ShowModal())
        dialog.SendOptions();
}

void ConfigureProducts(int)
{
    if (Confirm(_("Are you sure you want to modify the Products?\n\nBe careful about changing "
                  "product settings:\n-  Existing Job data may be modified or lost\n-  It is "
                  "possible to break job distribution and control."),
                "ConfigureProducts"))
        ProductDlg(wxPlonixFrame::s_Frame).ShowModal();
}

constexpr MenuRow k_MasterRows[] = {
    {.id = 10019,
     .label = wxTRANSLATE("Administrator Options..."),
     .help = wxTRANSLATE("Configure administrator options"),
     .handler = SetAdministratorOptions},
    k_Separator,
    {.id = 10008,
     .label = wxTRANSLATE("Configure &Master..."),
     .help = wxTRANSLATE("Configure the Master distribution system"),
     .handler = ConfigureMaster},
    {.id = 10024,
     .label = wxTRANSLATE("Configure &Products..."),
     .help = wxTRANSLATE("Dynamically add, edit, or remove products from the system."),
     .handler = ConfigureProducts},
    {.id = 10007,
     .label = wxTRANSLATE("Execute a command..."),
     .help = wxTRANSLATE("Immediately executes a command on the master"),
     .handler = [](int) { ImmediateCommandDlg::OpenForMaster(); }},
    k_Separator,
    {.id = 10066,
     .label = wxTRANSLATE("View Master History.log"),
     .help = wxTRANSLATE("Download and view the Master's History.log file"),
     .handler = ViewMasterLog},
    {.id = 10067,
     .label = wxTRANSLATE("View Current Dispatch.log"),
     .help = wxTRANSLATE("Generate, download and view the lateste available Dispatch.log file"),
     .handler = ViewDispatchLog},
    {.id = 10021,
     .label = wxTRANSLATE("Restart Dispatch logging"),
     .help = wxTRANSLATE("Tell the master to start logging the dispatch loop again"),
     .handler = RestartDispatchLog},
    k_Separator,
    {.id = 10023,
     .label = wxTRANSLATE("Force Master to Resign"),
     .help = wxTRANSLATE("Request that the primary Master resign and search for another Master on "
                         "the network"),
     .handler = MakeMasterResign},
    k_Separator,
    {.id = 10018,
     .label = wxTRANSLATE("System-wide exit"),
     .help = wxTRANSLATE("Request a system wide shutdown of all Plonix components"),
     .handler = ShutDownFarm},
};

// Options of this program

/// The new options already apply, but would be lost when the program ends.
void ReportUnsavedOptions()
{
    OptionsFile& options = PlonixApp::GetOptions();
    if (options.WriteOut())
        return;
    wxMessageBox(_("Your changes apply only until you close PlonixGui, because this file cannot be "
                   "written:")
                     + "\n" + ToWx(options.Filename()) + "\n\n"
                     + _("Check its permissions and the free space, and save your changes again."),
                 wxASCII_STR(wxMessageBoxCaptionStr), wxOK, wxPlonixFrame::s_Frame);
}

void ConfigureConnection(int)
{
    if (!Confirm(_("Are you sure you want to manually configure the connection settings?\n\nYou "
                   "generally do not need to manually configure connections in Plonix.\nYou should "
                   "only continue if you have a need to manually configure how to\nconnect to the "
                   "Master, or if you have been directed to by technical support."),
                 "ConfigureConnection"))
        return;
    ConnectionDlg dialog(wxPlonixFrame::s_Frame,
                         /*machinePages=*/!IsRestricted("Configure Connection.ini"));
    if (dialog.ShowModal()) {
        dialog.SaveChanges();
        ReportUnsavedOptions();
    }
}

void SetOptions(int)
{
    OptionsDlg dialog(wxPlonixFrame::s_Frame);
    if (dialog.ShowModal()) {
        dialog.SaveOptions();
        ReportUnsavedOptions();
    }
    RestartEngineModeTimeout();
}

void ResetConfirmations(int)
{
    if (Confirm(_("This will reset all confirmation windows, including this one"),
                "ResetAllConfirmations"))
        wxConfirmDlg::ResetAll();
}

// The menu

/// A client without a connection knows no restrictions, and its own machine is all it can control.
bool ControlsProcesses(const MenuState& state)
{
    return !state.connected || !IsRestricted(r_Process);
}

bool ControlsCoreProcesses(const MenuState& state)
{
    return ControlsProcesses(state) && (!state.connected || !IsRestricted("Core Process Control"));
}

bool CanEnterAdministratorMode(const MenuState& state)
{
    return state.connected && !state.administrator;
}

bool CanLeaveAdministratorMode(const MenuState& state)
{
    return state.connected && state.administrator;
}

constexpr MenuRow k_Rows[] = {
    {.id = 10001,
     .label = wxTRANSLATE("Re&connect\tF8"),
     .help = wxTRANSLATE("Try to reconnect to the Plonix Master"),
     .offered = WhileConnected,
     .handler = [](int) { Reconnect(); }},
    {.id = 10002,
     .label = wxTRANSLATE("&Refresh\tF5"),
     .help = wxTRANSLATE("Refresh all current data from the Master"),
     .offered = WhileConnected,
     .handler = [](int) { RefreshData(); }},
    {.id = 10003,
     .label = wxTRANSLATE("Engine Mode\tF10"),
     .help = wxTRANSLATE("Run as just an Engine to improve efficiency"),
     .offered = WhileConnected,
     .handler = [](int) { EnterEngineMode(); }},
    {.id = 10001,
     .label = wxTRANSLATE("&Connect\tF8"),
     .help = wxTRANSLATE("Try to establish a connection with the Plonix Master"),
     .offered = WhileDisconnected},
    k_Separator,
    {.id = 10004,
     .label = wxTRANSLATE("Con&figure Connection..."),
     .help = wxTRANSLATE("Configure how to connect to the Plonix Master"),
     .restrictions = {"Configure Connection"},
     .handler = ConfigureConnection},
    {.id = 10009,
     .label = wxTRANSLATE("PlonixGUI Options..."),
     .help = wxTRANSLATE("Set options for this program"),
     .handler = SetOptions},
    {.kind = MenuRow::Submenu,
     .label = wxTRANSLATE("Plonix Colors"),
     .help = wxTRANSLATE("Set the colors for interface"),
     .rows = k_ColorRows},
    {.id = 10063,
     .label = wxTRANSLATE("Reset all confirmation messages"),
     .help = wxTRANSLATE("All confirmation messages will be shown again"),
     .handler = ResetConfirmations},
    {.kind = MenuRow::Submenu,
     .label = wxTRANSLATE("Plonix Files"),
     .help = wxTRANSLATE("Shortcuts for finding Plonix related files on this machine"),
     .rows = k_FileRows},
    k_Separator,
    {.id = 10028,
     .label = wxTRANSLATE("Start Ramparo"),
     .help = wxTRANSLATE("Ramparo shows buttons to enable or disable your machine for doing work"),
     .offered = ControlsProcesses,
     .handler = StartProgram},
    {.id = 10029,
     .label = wxTRANSLATE("Start Vivizu"),
     .help = wxTRANSLATE("Vivizu performs operations on Job events on your machine for you"),
     .offered = ControlsProcesses,
     .handler = StartProgram},
    {.id = 10030,
     .label = wxTRANSLATE("Start Vistoral"),
     .help = wxTRANSLATE("Vistoral shows you an overview of your network CPU and Memory"),
     .offered = ControlsProcesses,
     .handler = StartProgram},
    {.kind = MenuRow::Submenu,
     .label = wxTRANSLATE("Components"),
     .help = wxTRANSLATE("Advanced control over the internal component processes"),
     .offered = ControlsCoreProcesses,
     .rows = k_ComponentRows},
    k_Separator,
    {.id = 10016,
     .label = wxTRANSLATE("Administrator Mode"),
     .help = wxTRANSLATE("Enter administrator mode"),
     .offered = CanEnterAdministratorMode,
     .handler = ToggleAdministratorMode},
    {.id = 10016,
     .label = wxTRANSLATE("Normal Mode"),
     .help = wxTRANSLATE("Return to normal mode"),
     .offered = CanLeaveAdministratorMode},
    {.kind = MenuRow::Submenu,
     .label = wxTRANSLATE("System Commands"),
     .help = wxTRANSLATE("Advanced system commands"),
     .offered = CanLeaveAdministratorMode,
     .rows = k_MasterRows},
    k_Separator,
    {.id = wxID_EXIT,
     .label = wxTRANSLATE("E&xit"),
     .help = wxTRANSLATE("Close this program"),
     .handler = [](int) { wxPlonixFrame::s_Frame->Close(); }},
};

}

std::span<const MenuRow> GetSystemMenu()
{
    return k_Rows;
}

}
