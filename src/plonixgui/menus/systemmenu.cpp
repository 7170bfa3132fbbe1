#include "menus/systemmenu.h"

#include <algorithm>

#include <wx/defs.h>
#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/textdlg.h>

#include <plonix/clientmessages.h>
#include <plonix/components.h>
#include <plonix/keys.h>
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
#include "farm/components.h"
#include "farm/mastersettings.h"
#include "farm/refresh.h"
#include "farm/windows.h"
#include "lists/questions.h"
#include "menus/immediatecommanddlg.h"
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

constexpr int k_FirstScheme = k_LightScheme;

void SetScheme(int id)
{
    wxpSetColorScheme(static_cast<ColorScheme>(id - k_FirstScheme));
}

bool IsScheme(int id)
{
    return wxpSetColorScheme(ColorScheme::Query) == static_cast<ColorScheme>(id - k_FirstScheme);
}

void EditColors(int)
{
    ColorsDlg dialog(wxPlonixFrame::s_Frame);
    if (dialog.ShowModal())
        dialog.UpdateColors();
}

constexpr MenuRow k_ColorRows[] = {
    {.kind = MenuRow::Check,
     .id = k_LighterScheme,
     .label = wxTRANSLATE("Lighter"),
     .checked = IsScheme,
     .handler = SetScheme},
    {.kind = MenuRow::Check,
     .id = k_LightScheme,
     .label = wxTRANSLATE("Light"),
     .checked = IsScheme,
     .handler = SetScheme},
    {.kind = MenuRow::Check,
     .id = k_DarkScheme,
     .label = wxTRANSLATE("Dark"),
     .checked = IsScheme,
     .handler = SetScheme},
    {.kind = MenuRow::Check,
     .id = k_DarkerScheme,
     .label = wxTRANSLATE("Darker"),
     .checked = IsScheme,
     .handler = SetScheme},
    k_Separator,
    {.kind = MenuRow::Check,
     .id = k_CustomScheme,
     .label = wxTRANSLATE("Custom"),
     .checked = IsScheme,
     .handler = SetScheme},
    {.id = k_EditColors, .label = wxTRANSLATE("Edit Custom Colors..."), .handler = EditColors},
};

// Directories

struct Directory {
    int id;
    Path (*path)();
};

constexpr Directory k_Directories[] = {
    {k_BrowseAppDir, [] { return File::GetAppDir(); }},
    {k_BrowseModules, [] { return File::GetAppDir() / "Modules"; }},
    {k_BrowseUtilities, [] { return File::GetAppDir() / "Utilities"; }},
    {k_BrowseLogDir, [] { return Application::GetLogDir().Branch(); }},
    {k_BrowseUserDir, [] { return File::GetUserDir().Branch(); }},
    {k_BrowseMachineDir, [] { return File::GetMachineDir().Branch(); }},
    {k_BrowseTempDir, [] { return File::GetTempDir(); }},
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
    {k_InstallMayaScript, "Maya", "PlonixRender.mel"},
    {k_InstallMaxScript, "3DS Max", "PlonixRender_Max.ms"},
    {k_InstallCinemaScript, "Cinema 4D", "PlonixReder_C4D.py"},
    {k_InstallAfterEffectsScript, "After Effects", "PlonixRender_AE.jsx"},
    {k_InstallNukeScript, "Nuke", "PlonixRender_Nuke.py"},
    {k_InstallLightWaveScript, "LightWave", "PlonixRender_LW.py"},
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
    {.id = k_BrowseAppDir,
     .label = wxTRANSLATE("Browse the Application Folder"),
     .help = wxTRANSLATE("Explore the Plonix program folder contents"),
     .handler = BrowseDirectory},
    {.id = k_BrowseModules,
     .label = wxTRANSLATE("Browse the Modules Folder"),
     .help = wxTRANSLATE("Explore the Plonix modules folder contents"),
     .handler = BrowseDirectory},
    {.id = k_BrowseUtilities,
     .label = wxTRANSLATE("Browse the Utilities Folder"),
     .help = wxTRANSLATE("Explore the Plonix utilities folder contents"),
     .handler = BrowseDirectory},
    k_Separator,
    {.id = k_BrowseLogDir,
     .label = wxTRANSLATE("Browse the Log Folder"),
     .help = wxTRANSLATE("Explore the Plonix program log folder"),
     .handler = BrowseDirectory},
    {.id = k_ViewOwnLog,
     .label = wxTRANSLATE("View the History.log"),
     .help = wxTRANSLATE("View the local PlonixGui History.log file"),
     .handler = ViewOwnLog},
    k_Separator,
    {.id = k_BrowseUserDir,
     .label = wxTRANSLATE("Browse the User Folder"),
     .help = wxTRANSLATE("Explore the Plonix user account folder"),
     .handler = BrowseDirectory},
    {.id = k_BrowseMachineDir,
     .label = wxTRANSLATE("Browse the Machine Folder"),
     .help = wxTRANSLATE("Explore the Plonix common machine data folder"),
     .handler = BrowseDirectory},
    {.id = k_BrowseTempDir,
     .label = wxTRANSLATE("Browse the TEMP Folder"),
     .help = wxTRANSLATE("Explore the current TEMP folder for this user on this machine"),
     .handler = BrowseDirectory},
    k_Separator,
    {.id = k_InstallMayaScript,
     .label = wxTRANSLATE("Install Maya Submit Script"),
     .help = wxTRANSLATE("Install the Maya submit script on this machine"),
     .handler = ShowSubmitScript},
    {.id = k_InstallMaxScript,
     .label = wxTRANSLATE("Install 3DS Max Submit Script"),
     .help = wxTRANSLATE("Install the 3D Studio Max submit script on this machine"),
     .handler = ShowSubmitScript},
    {.id = k_InstallCinemaScript,
     .label = wxTRANSLATE("Install Cinema 4D Submit Script"),
     .help = wxTRANSLATE("Install the Cinema 4D submit script on this machine"),
     .handler = ShowSubmitScript},
    {.id = k_InstallAfterEffectsScript,
     .label = wxTRANSLATE("Install After Effects Submit Script"),
     .help = wxTRANSLATE("Install the After Effects submit script on this machine"),
     .handler = ShowSubmitScript},
    {.id = k_InstallNukeScript,
     .label = wxTRANSLATE("Install Nuke Submit Script"),
     .help = wxTRANSLATE("Install the Nuke submit script on this machine"),
     .handler = ShowSubmitScript},
    {.id = k_InstallLightWaveScript,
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
    {k_StartMaster, k_StopMaster, Components::k_Master,
     "PlonixMaster is the brains of the system, keeping the network running"},
    {k_StartEngine, k_StopEngine, Components::k_Engine, "PlonixEngine does the work."},
    {k_StartRamparo, k_StopRamparo, Components::k_Ramparo,
     "Ramparo shows buttons to enable or disable your machine for doing work"},
    {k_StartVivizu, k_StopVivizu, Components::k_Vivizu,
     "Vivizu performs operations on Job events on your machine for you"},
    {k_StartVistoral, k_StopVistoral, Components::k_Vistoral,
     "Vistoral shows you an overview of your network CPU and Memory"},
};

bool ConfirmProgram(const String& verb, const Program& program)
{
    const String name = Components::GetName(program.component);
    return Confirm(ToWx("This will attempt to " + verb + " the " + name + " component process.\n"
                        + program.description),
                   (verb + name).c_str());
}

/// A second master ends without a word if it lacks the keys of the first.
bool ReportMissingKeys()
{
    if (!Messenger::IsConnected() || !FindKeyFile(k_PrivateKeyFile).Empty())
        return false;
    const Path directory = File::GetMachineDir().Branch() / "PlonixMaster";
    wxMessageBox(wxString::Format(_("The Master is running on %s. To mirror it, this machine needs "
                                    "copies of its files\n%s\n%s\nin this directory:\n%s"),
                                  ToWx(Messenger::MasterMachineName()), k_PrivateKeyFile,
                                  k_PublicKeyFile, ToWx(directory)),
                 wxASCII_STR(wxMessageBoxCaptionStr), wxOK, wxPlonixFrame::s_Frame);
    return true;
}

void StartProgram(int id)
{
    const Program& program = *std::ranges::find(k_Programs, id, &Program::startID);
    if (!ConfirmProgram("start", program))
        return;
    if (program.component == Components::k_Master && ReportMissingKeys())
        return;
    const String name = Components::GetName(program.component);
    try {
        LocalComponents::StartForUser(program.component);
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
        Components::GetName(id == k_RemoveMasterLock ? Components::k_Master : Components::k_Engine);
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
    {.id = k_InstallEngineService,
     .label = wxTRANSLATE("Install the Engine as a Service"),
     .help = wxTRANSLATE("Try to install the PlonixEngine service to start automatically with the "
                         "machine"),
     .handler = InstallService},
    {.id = k_StartEngineService,
     .label = wxTRANSLATE("Start the Engine Service"),
     .help = wxTRANSLATE("Manually start the PlonixEngine service"),
     .handler = StartService},
    {.id = k_StopEngineService,
     .label = wxTRANSLATE("Stop the Engine Service"),
     .help = wxTRANSLATE("Manually stop the PlonixEngine service"),
     .handler = StopService},
    {.id = k_RemoveEngineService,
     .label = wxTRANSLATE("Remove the Engine Service"),
     .help = wxTRANSLATE("Try to remove the PlonixEngine service from starting automatically with "
                         "the machine"),
     .handler = RemoveService},
};

constexpr MenuRow k_ControlServiceRows[] = {
    {.id = k_InstallControlService,
     .label = wxTRANSLATE("Install the Engine Control Service"),
     .help = wxTRANSLATE("Try to install the Engine control Shell service to start automatically "
                         "with the machine"),
     .handler = InstallService},
    {.id = k_StartControlService,
     .label = wxTRANSLATE("Start the Engine Control Service"),
     .help = wxTRANSLATE("Manually start the Engine Control Service"),
     .handler = StartService},
    {.id = k_StopControlService,
     .label = wxTRANSLATE("Stop the Engine Control Service"),
     .help = wxTRANSLATE("Manually stop the Engine Control Service"),
     .handler = StopService},
    {.id = k_RemoveControlService,
     .label = wxTRANSLATE("Remove the Engine Control Service"),
     .help = wxTRANSLATE("Try to remove the Engine control Shell service from starting "
                         "automatically with the machine"),
     .handler = RemoveService},
};

constexpr MenuRow k_MasterServiceRows[] = {
    {.id = k_InstallMasterService,
     .label = wxTRANSLATE("Install the Master as a Service"),
     .help = wxTRANSLATE("Try to install the PlonixMaster service to start automatically with the "
                         "machine"),
     .handler = InstallService},
    {.id = k_StartMasterService,
     .label = wxTRANSLATE("Start the Master Service"),
     .help = wxTRANSLATE("Manually start the PlonixMaster service"),
     .handler = StartService},
    {.id = k_StopMasterService,
     .label = wxTRANSLATE("Stop the Master Service"),
     .help = wxTRANSLATE("Manually stop the PlonixMaster service"),
     .handler = StopService},
    {.id = k_RemoveMasterService,
     .label = wxTRANSLATE("Remove the Master Service"),
     .help = wxTRANSLATE("Try to remove the PlonixMaster service from starting automatically with "
                         "the machine"),
     .handler = RemoveService},
};

constexpr MenuRow k_ComponentRows[] = {
    {.id = k_SetDefaultStartup,
     .label = wxTRANSLATE("Set System Default Component Startup"),
     .help = wxTRANSLATE("Configure which components are started automatically by default for all "
                         "users by on this machine"),
     .offered = WhileConnected,
     .handler = SetDefaultStartup},
    k_Separator,
    {.kind = MenuRow::Text, .label = wxTRANSLATE("More process control options are avilable")},
    {.kind = MenuRow::Text, .label = wxTRANSLATE("in the PlonixGui Options dialog box")},
    k_Separator,
    {.id = k_StartEngine,
     .label = wxTRANSLATE("Start the Engine now"),
     .help = wxTRANSLATE("Try starting the PlonixEngine process to allow work on this machine"),
     .handler = StartProgram},
    {.id = k_StopEngine,
     .label = wxTRANSLATE("Stop the Engine now"),
     .help = wxTRANSLATE("Try to stop the PlonixEngine process"),
     .handler = StopProgram},
    {.id = k_RemoveEngineLock,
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
    {.id = k_StartMaster,
     .label = wxTRANSLATE("Start the Master now"),
     .help = wxTRANSLATE("Try starting the PlonixMaster process to allow this machine to mirror "
                         "the data"),
     .handler = StartProgram},
    {.id = k_StopMaster,
     .label = wxTRANSLATE("Stop the Master now"),
     .help = wxTRANSLATE("Try to stop the PlonixMaster process if it is running on this machine"),
     .handler = StopProgram},
    {.id = k_RemoveMasterLock,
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
    {.id = k_AdministratorOptions,
     .label = wxTRANSLATE("Administrator Options..."),
     .help = wxTRANSLATE("Configure administrator options"),
     .handler = SetAdministratorOptions},
    k_Separator,
    {.id = k_ConfigureMaster,
     .label = wxTRANSLATE("Configure &Master..."),
     .help = wxTRANSLATE("Configure the Master distribution system"),
     .handler = ConfigureMaster},
    {.id = k_ConfigureProducts,
     .label = wxTRANSLATE("Configure &Products..."),
     .help = wxTRANSLATE("Dynamically add, edit, or remove products from the system."),
     .handler = ConfigureProducts},
    {.id = k_ExecuteOnMaster,
     .label = wxTRANSLATE("Execute a command..."),
     .help = wxTRANSLATE("Immediately executes a command on the master"),
     .handler = [](int) { ImmediateCommandDlg::OpenForMaster(); }},
    k_Separator,
    {.id = k_ViewMasterLog,
     .label = wxTRANSLATE("View Master History.log"),
     .help = wxTRANSLATE("Download and view the Master's History.log file"),
     .handler = ViewMasterLog},
    {.id = k_ViewDispatchLog,
     .label = wxTRANSLATE("View Current Dispatch.log"),
     .help = wxTRANSLATE("Generate, download and view the lateste available Dispatch.log file"),
     .handler = ViewDispatchLog},
    {.id = k_RestartDispatchLog,
     .label = wxTRANSLATE("Restart Dispatch logging"),
     .help = wxTRANSLATE("Tell the master to start logging the dispatch loop again"),
     .handler = RestartDispatchLog},
    k_Separator,
    {.id = k_MakeMasterResign,
     .label = wxTRANSLATE("Force Master to Resign"),
     .help = wxTRANSLATE("Request that the primary Master resign and search for another Master on "
                         "the network"),
     .handler = MakeMasterResign},
    k_Separator,
    {.id = k_ShutDownFarm,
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
    if (dialog.ShowModal())
        ReportUnsavedOptions();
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
    {.id = k_Connect,
     .label = wxTRANSLATE("Re&connect\tF8"),
     .help = wxTRANSLATE("Try to reconnect to the Plonix Master"),
     .offered = WhileConnected,
     .handler = [](int) { Reconnect(); }},
    {.id = k_RefreshData,
     .label = wxTRANSLATE("&Refresh\tF5"),
     .help = wxTRANSLATE("Refresh all current data from the Master"),
     .offered = WhileConnected,
     .handler = [](int) { RefreshData(); }},
    {.id = k_EngineMode,
     .label = wxTRANSLATE("Engine Mode\tF10"),
     .help = wxTRANSLATE("Run as just an Engine to improve efficiency"),
     .offered = WhileConnected,
     .handler = [](int) { EnterEngineMode(); }},
    {.id = k_Connect,
     .label = wxTRANSLATE("&Connect\tF8"),
     .help = wxTRANSLATE("Try to establish a connection with the Plonix Master"),
     .offered = WhileDisconnected},
    k_Separator,
    {.id = k_ConfigureConnection,
     .label = wxTRANSLATE("Con&figure Connection..."),
     .help = wxTRANSLATE("Configure how to connect to the Plonix Master"),
     .restrictions = {"Configure Connection"},
     .handler = ConfigureConnection},
    {.id = k_ClientOptions,
     .label = wxTRANSLATE("PlonixGUI Options..."),
     .help = wxTRANSLATE("Set options for this program"),
     .handler = SetOptions},
    {.kind = MenuRow::Submenu,
     .label = wxTRANSLATE("Plonix Colors"),
     .help = wxTRANSLATE("Set the colors for interface"),
     .rows = k_ColorRows},
    {.id = k_ResetConfirmations,
     .label = wxTRANSLATE("Reset all confirmation messages"),
     .help = wxTRANSLATE("All confirmation messages will be shown again"),
     .handler = ResetConfirmations},
    {.kind = MenuRow::Submenu,
     .label = wxTRANSLATE("Plonix Files"),
     .help = wxTRANSLATE("Shortcuts for finding Plonix related files on this machine"),
     .rows = k_FileRows},
    k_Separator,
    {.id = k_StartRamparo,
     .label = wxTRANSLATE("Start Ramparo"),
     .help = wxTRANSLATE("Ramparo shows buttons to enable or disable your machine for doing work"),
     .offered = ControlsProcesses,
     .handler = StartProgram},
    {.id = k_StartVivizu,
     .label = wxTRANSLATE("Start Vivizu"),
     .help = wxTRANSLATE("Vivizu performs operations on Job events on your machine for you"),
     .offered = ControlsProcesses,
     .handler = StartProgram},
    {.id = k_StartVistoral,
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
    {.id = k_AdministratorMode,
     .label = wxTRANSLATE("Administrator Mode"),
     .help = wxTRANSLATE("Enter administrator mode"),
     .offered = CanEnterAdministratorMode,
     .handler = ToggleAdministratorMode},
    {.id = k_AdministratorMode,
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
