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

#include "farm/servicestart.h"
#include "menus/questions.h"

namespace plonix {
namespace {

struct Texts {
    const char* question;
    const char* questionKey;
    const char* failure;
    const char* failureKey;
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
    {.firstID = 10039,
     .name = "PlonixEngine",
     .title = "PlonixEngine",
     .installer = "InstallEngineService.sh",
     .component = Components::k_Engine,
     .startOption = "Engine",
     .install =
         {"This will attempt to install and start the PlonixEngine component process\nas a "
          "system Service (or daemon) to start automatically with the system.\nIf the Engine "
          "is already installed, this will stop and reinstall the service.\n\nPlease note "
          "that the Engine works a little different when run as a Service\nFor more "
          "information, see the Plonix documentation.",
          "OnInstallEngine", "Failed to install Engine service:\n\n", "OnInstallEngineFailed"},
     .start = {nullptr, nullptr, "Failed to start Engine service:\n\n", "OnStartEngineService"},
     .stop = {nullptr, nullptr, "Failed to stop Engine service:\n\n", "OnStopEngineService"},
     .remove =
         {"This will attempt to stop and remove the PlonixEngine component process\nas a "
          "system Service (or daemon) to run automatically with the system.\nIf the Engine is "
          "not already installed, this will have no effect.",
          "OnRemoveEngine", "Failed to remove Engine service:\n\n", "OnRemoveEngineFailed"}},
    {.firstID = 10043,
     .name = "PlonixMaster",
     .title = "PlonixMaster",
     .installer = "InstallMasterService.sh",
     .component = Components::k_Master,
     .startOption = "Master",
     .install =
         {"This will attempt to install and start the PlonixMaster component process\nas a "
          "system Service (or daemon) to start automatically with the system.\nIf the Master "
          "is already installed, this will stop and resinstall the service.",
          "OnInstallMaster", "Failed to install Master service:\n\n", "OnInstallMasterFailed"},
     .start = {nullptr, nullptr, "Failed to start Master service:\n\n", "OnStartMasterService"},
     .stop = {nullptr, nullptr, "Failed to stop Master service:\n\n", "OnStopMasterService"},
     .remove =
         {"This will attempt to stop and remove the PlonixMaster component process\nas a "
          "system Service (or daemon) to run automatically with the system.\nIf the Master is "
          "not already installed, this will have no effect.",
          "OnRemoveMaster", "Failed to remove Master service:\n\n", "OnRemoveMasterFailed"}},
    {.firstID = 10048,
     .name = "Engine",
     .title = "Engine Control service",
     .installer = "InstallEngineControlService.sh",
     .component = {},
     .startOption = nullptr,
     .install =
         {"This will attempt to install and start the ENgine Control component process\nas a "
          "system Service (or daemon) to start automatically with the system.\nIf the Engine "
          "Control service is already installed, this will stop and reinstall the service.",
          "OnInstallEngineShell", "Failed to install Engine Control service:\n\n",
          "OnInstallEngineControlFailed"},
     .start = {nullptr, nullptr, "Failed to start Engine control service:\n\n",
               "OnStartEngineServiceShell"},
     .stop = {nullptr, nullptr, "Failed to stop Engine control service:\n\n",
              "OnStopEngineServiceShell"},
     .remove = {"This will attempt to stop and remove the Engine Control component process\nas a "
                "system Service (or daemon) to run automatically with the system.\nIf the Engine "
                "Control service is not already installed, this will have no effect.",
                "OnRemoveEngineShell", "Failed to remove Engine Control service:\n\n",
                "OnRemoveEngineControlFailed"}}};

const Service& FindService(int id)
{
    return *std::ranges::find_if(k_Services, [id](const Service& service) {
        return service.firstID <= id && id < service.firstID + 4;
    });
}

/// Returns what the program has printed, with `succeeded` set if its result is 0.
String RunToEnd(const vector<String>& command, bool& succeeded)
{
    Process process(Process::k_OutputPipe | Process::k_ErrorPipe);
    process.Start(command);
    String output;
    const auto read = [&output](Pipe& pipe) {
        unsigned char part[1024];
        if (const int count = pipe.Read(part, sizeof part); count > 0)
            output += String(reinterpret_cast<const char*>(part), count);
    };
    for (;;) {
        const Process::Activity activity = process.WaitForActivity();
        if (activity.output)
            read(*process.OutputPipe());
        if (activity.error)
            read(*process.ErrorPipe());
        if (activity.exited && !activity.output && !activity.error)
            break;
    }
    succeeded = process.Result() == 0;
    return output;
}

/// Runs a program in the background, and then calls `finish` or `fail` on this thread. Tells the user
/// what the program has printed if it fails.
void Run(const vector<String>& command, const Texts& texts, std::function<void()> finish = {},
         std::function<void()> fail = {})
{
    const auto end = [=](bool succeeded, const String& output) {
        String failure = output;
        if (succeeded) {
            try {
                if (finish)
                    finish();
                return;
            } catch (const Exception& e) {
                failure = e.DisplayAsString();
            }
        } else if (fail) {
            fail();
        }
        wxPlonixMessageBox(ToWx(texts.failure + failure), texts.failureKey);
    };
    std::thread([command, end, window = WindowRef(wxPlonixFrame::s_Frame)] {
        bool succeeded = false;
        String output;
        try {
            output = RunToEnd(command, succeeded);
        } catch (const Exception& e) {
            output = e.DisplayAsString();
        }
        CallInWindow(window, [=] { end(succeeded, output); });
    }).detach();
}

String ScriptPath(const char* name)
{
    return File::GetAppDir() / "Utilities" / name;
}

/// Calls `change` for the user's options and for those of the machine.
void ChangeStartOption(const Service& service,
                       void (*change)(IniFile& options, const String& program, bool machineFile))
{
    if (!service.startOption)
        return;
    OptionsFile& own = PlonixApp::GetOptions();
    change(own, service.startOption, /*machineFile=*/false);

    const Path path = File::GetMachineDir() / own.Filename().Leaf();
    IniFile shared;
    if (File::Exists(path))
        shared.Load(path);
    change(shared, service.startOption, /*machineFile=*/true);
    shared.Save(path);
}

}

void InstallService(int id)
{
    const Service& service = FindService(id);
    if (!Confirm(_(service.install.question), service.install.questionKey))
        return;
    LogSystem(SFormat("Trying to Install %s", service.title));

    // Without a user, the service would run as root.
    String user = Platform::GetCurrentUserName();
    if (service.component == Components::k_Engine) {
        const wxString typed = wxpGetTextFromUser(
            _("Supply a user account to use to run the PlonixEngine process, or leave blank for "
              "the default account (")
                + ToWx(user) + ")",
            _("Install Service"));
        if (!typed.empty())
            user = FromWx(typed);
    }
    vector<String> command{"pkexec", ScriptPath(service.installer), "-user", user};
    const wxString more = wxpGetTextFromUser(_("Supply any additional command line parameters to "
                                               "use, or leave blank for the default behavior"),
                                             _("Install Service"));
    for (const String& argument : SplitCommand(FromWx(more)))
        command.push_back(argument);

    const bool restart = service.component && Components::DidStart(*service.component);
    if (service.component)
        Components::Stop(*service.component);
    Run(
        command, service.install,
        [&service] {
            ChangeStartOption(service, [](IniFile& options, const String& program, bool) {
                LeaveStartToService(options, program);
            });
        },
        [&service, restart] {
            if (restart)
                Components::Start(*service.component);
        });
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
    if (!Confirm(_(service.remove.question), service.remove.questionKey))
        return;
    LogSystem(SFormat("Trying to Remove %s", service.title));
    Run({"pkexec", ScriptPath("RemoveService.sh"), service.name}, service.remove,
        [&service] { ChangeStartOption(service, TakeStartFromService); });
}

}
