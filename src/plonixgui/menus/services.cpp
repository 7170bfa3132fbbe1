#include "menus/services.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <thread>

#include <wx/intl.h>

#include <plonix/components.h>
#include <plonix/plonixapp.h>
#include <wx/runlater.h>
#include <wx/wxpgettextfromuser.h>
#include <wx/wxplonixframe.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/commandstring.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>
#include <zelk/platform.h>
#include <zelk/process.h>

#include "farm/commands.h"
#include "farm/servicestart.h"
#include "lists/questions.h"

namespace plonix {
namespace {

/// What a command tells the user if it fails, and what it asks first, if anything.
struct Texts {
    const char* failure;
    const char* failureKey;
    const char* question = nullptr;
    const char* questionKey = nullptr;
};

/// A program that can run as a service. Its four commands have successive IDs.
struct Service {
    int firstID;
    const char* name; ///< Of the systemd unit.
    const char* title;
    const char* installer; ///< A script in the directory "Utilities".
    std::optional<Components::ID> component; ///< What the client may have started itself.
    const char* startOption; ///< See LeaveStartToService. Null if the client never starts it.
    Texts install;
    Texts start;
    Texts stop;
    Texts remove;
};

constexpr Service k_Services[] = {
    {.firstID = k_InstallEngineService,
     .name = "PlonixEngine",
     .title = "PlonixEngine",
     .installer = "InstallEngineService.sh",
     .component = Components::k_Engine,
     .startOption = "Engine",
     .install = {"Failed to install Engine service:\n\n", "OnInstallEngineFailed",
                 "This will attempt to install and start the PlonixEngine component process\nas a "
                 "system Service (or daemon) to start automatically with the system.\nIf the "
                 "Engine is already installed, this will stop and reinstall the service.\n\n"
                 "Please note that the Engine works a little different when run as a Service\nFor "
                 "more information, see the Plonix documentation.",
                 "OnInstallEngine"},
     .start = {"Failed to start Engine service:\n\n", "OnStartEngineService"},
     .stop = {"Failed to stop Engine service:\n\n", "OnStopEngineService"},
     .remove = {"Failed to remove Engine service:\n\n", "OnRemoveEngineFailed",
                "This will attempt to stop and remove the PlonixEngine component process\nas a "
                "system Service (or daemon) to run automatically with the system.\nIf the Engine "
                "is not already installed, this will have no effect.",
                "OnRemoveEngine"}},
    {.firstID = k_InstallMasterService,
     .name = "PlonixMaster",
     .title = "PlonixMaster",
     .installer = "InstallMasterService.sh",
     .component = Components::k_Master,
     .startOption = "Master",
     .install = {"Failed to install Master service:\n\n", "OnInstallMasterFailed",
                 "This will attempt to install and start the PlonixMaster component process\nas a "
                 "system Service (or daemon) to start automatically with the system.\nIf the "
                 "Master is already installed, this will stop and resinstall the service.",
                 "OnInstallMaster"},
     .start = {"Failed to start Master service:\n\n", "OnStartMasterService"},
     .stop = {"Failed to stop Master service:\n\n", "OnStopMasterService"},
     .remove = {"Failed to remove Master service:\n\n", "OnRemoveMasterFailed",
                "This will attempt to stop and remove the PlonixMaster component process\nas a "
                "system Service (or daemon) to run automatically with the system.\nIf the Master "
                "is not already installed, this will have no effect.",
                "OnRemoveMaster"}},
    {.firstID = k_InstallControlService,
     .name = "Engine",
     .title = "Engine Control service",
     .installer = "InstallEngineControlService.sh",
     .component = {},
     .startOption = nullptr,
     .install =
         {"Failed to install Engine Control service:\n\n", "OnInstallEngineControlFailed",
          "This will attempt to install and start the ENgine Control component process\nas a "
          "system Service (or daemon) to start automatically with the system.\nIf the "
          "Engine Control service is already installed, this will stop and reinstall the "
          "service.",
          "OnInstallEngineShell"},
     .start = {"Failed to start Engine control service:\n\n", "OnStartEngineServiceShell"},
     .stop = {"Failed to stop Engine control service:\n\n", "OnStopEngineServiceShell"},
     .remove = {"Failed to remove Engine Control service:\n\n", "OnRemoveEngineControlFailed",
                "This will attempt to stop and remove the Engine Control component process\nas a "
                "system Service (or daemon) to run automatically with the system.\nIf the Engine "
                "Control service is not already installed, this will have no effect.",
                "OnRemoveEngineShell"}}};

const Service& FindService(int id)
{
    return *std::ranges::find_if(k_Services, [id](const Service& service) {
        return service.firstID <= id && id < service.firstID + 4;
    });
}

String ReadPart(Pipe& pipe)
{
    unsigned char part[1024];
    const int count = pipe.Read(part, sizeof part);
    return String(reinterpret_cast<const char*>(part), std::max(count, 0));
}

/// Waits for a program. Returns nothing if it succeeds, and otherwise what it has printed.
std::optional<String> FindFailure(const vector<String>& command)
{
    try {
        Process process(Process::k_OutputPipe | Process::k_ErrorPipe);
        process.Start(command);
        String output;
        for (Process::Activity now; !now.exited || now.output || now.error;) {
            now = process.WaitForActivity();
            if (now.output)
                output += ReadPart(*process.OutputPipe());
            if (now.error)
                output += ReadPart(*process.ErrorPipe());
        }
        return process.Result() == 0 ? std::nullopt : std::optional(output);
    } catch (const Exception& e) {
        return e.DisplayAsString();
    }
}

/// Runs a program in the background, calls `finish` on this thread when it has ended, and tells the
/// user if either fails. A failure is reported when `stopping` has ended too, so that it can start
/// again.
void Run(const vector<String>& command, const Texts& texts,
         const std::function<void(bool succeeded)>& finish = {},
         const std::shared_ptr<Process>& stopping = nullptr)
{
    std::thread([=, &texts, window = WindowRef(wxPlonixFrame::s_Frame)] {
        const std::optional<String> result = FindFailure(command);
        if (result && stopping)
            stopping->WaitFor();
        CallInWindow(window, [=, &texts, failure = result]() mutable {
            try {
                if (finish)
                    finish(!failure);
            } catch (const Exception& e) {
                failure = failure.value_or("") + e.DisplayAsString();
            }
            if (failure)
                wxPlonixMessageBox(ToWx(texts.failure + *failure), texts.failureKey);
        });
    }).detach();
}

constexpr const char* k_RunAsRoot = "pkexec";

/// Returns false, and tells the user what to do, if scripts cannot be run.
bool CanRunScripts(const Texts& texts)
{
    if (Path program = k_RunAsRoot; Process::FindExecutableInPATH(program))
        return true;
    wxPlonixMessageBox(ToWx(texts.failure)
                           + _("This needs the administrator's rights. Install the package "
                               "\"pkexec\", which asks for them, and try again."),
                       texts.failureKey);
    return false;
}

vector<String> ScriptCommand(const char* name)
{
    return {k_RunAsRoot, File::GetAppDir() / "Utilities" / name};
}

/// Changes the options of this user and those of the machine.
void ChangeStartOption(const std::function<void(IniFile& options, bool machineFile)>& change)
{
    OptionsFile& own = PlonixApp::GetOptions();
    change(own, /*machineFile=*/false);

    const Path path = File::GetMachineDir() / own.Filename().Leaf();
    IniFile shared;
    if (File::Exists(path))
        shared.Load(path);
    change(shared, /*machineFile=*/true);
    // At the program's start, only root may have been able to create the directory.
    constexpr int k_SharedDirectoryMode = 01777;
    path.Branch().MakeDir(k_SharedDirectoryMode);
    shared.Save(path);
}

/// Without an answer, the service runs as the current user and not as root.
String AskForUser()
{
    const String user = Platform::GetCurrentUserName();
    const wxString typed = wxpGetTextFromUser(
        _("Supply a user account to use to run the PlonixEngine process, or leave blank for the "
          "default account (")
            + ToWx(user) + ")",
        _("Install Service"));
    return typed.empty() ? user : FromWx(typed);
}

}

void InstallService(int id)
{
    const Service& service = FindService(id);
    if (!CanRunScripts(service.install)
        || !Confirm(_(service.install.question), service.install.questionKey))
        return;
    LogSystem(SFormat("Trying to Install %s", service.title));

    vector<String> command = ScriptCommand(service.installer);
    command.push_back("-user");
    command.push_back(service.component == Components::k_Engine ? AskForUser()
                                                                : Platform::GetCurrentUserName());
    const wxString more = wxpGetTextFromUser(_("Supply any additional command line parameters to "
                                               "use, or leave blank for the default behavior"),
                                             _("Install Service"));
    std::ranges::copy(SplitCommand(FromWx(more)), std::back_inserter(command));

    std::shared_ptr<Process> stopped;
    if (service.component && Components::DidStart(*service.component))
        stopped = Components::Start(*service.component); // returns the one that is running
    if (service.component)
        Components::Stop(*service.component);
    Run(
        command, service.install,
        [&service, stopped](bool succeeded) {
            if (succeeded && service.startOption) {
                ChangeStartOption([&service](IniFile& options, bool) {
                    LeaveStartToService(options, service.startOption);
                });
            } else if (!succeeded && stopped) {
                Components::Start(*service.component);
            }
        },
        stopped);
}

void StartService(int id)
{
    const Service& service = FindService(id);
    Run({"systemctl", "start", service.name}, service.start);
}

void StopService(int id)
{
    const Service& service = FindService(id);
    Run({"systemctl", "stop", service.name}, service.stop);
}

void RemoveService(int id)
{
    const Service& service = FindService(id);
    if (!CanRunScripts(service.remove)
        || !Confirm(_(service.remove.question), service.remove.questionKey))
        return;
    LogSystem(SFormat("Trying to Remove %s", service.title));

    vector<String> command = ScriptCommand("RemoveService.sh");
    command.push_back(service.name);
    Run(command, service.remove, [&service](bool succeeded) {
        if (succeeded && service.startOption) {
            ChangeStartOption([&service](IniFile& options, bool machineFile) {
                TakeStartFromService(options, service.startOption, machineFile);
            });
        }
    });
}

}
