#include <algorithm>
#include <optional>

#include <wx/intl.h>

#include <plonix/eventprocess.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/jobfile.h>
#include <wx/runlater.h>
#include <wx/wxplonixframe.h>
#include <wx/wxpstring.h>
#include <zelk/filestream.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/process.h>

#include "actionqueue.h"
#include "farmmirror.h"
#include "notification.h"
#include "sound.h"
#include "timedmsgdlg.h"

namespace plonix {
namespace {

struct CommandAction {
    EventProcess::Command command;
    unsigned int options;
    bool wait;

    void operator()() const
    {
        ActionQueue& queue = ActionQueue::Instance();
        if (queue.IsClosing())
            return LogWarning("Not executing a command, because Vivizu is closing");

        Process process(options);
        if (command.holdsSecret)
            process.StartLogLevel(LogLevel::Nothing);
        try {
            process.Start(command.arguments);
        } catch (const ProcessException&) {
            return LogWarning("Unable to start command notification");
        }
        if (!wait)
            return LogInfo("Not waiting for process");
        LogStatus(SFormat("... Waiting for process %lu", process.ProcessID()));
        queue.WaitForEnd(process);
        LogInfo("Done waiting");
    }
};

/// Names a unit of work together with its job.
String Summary(const char* event, const Job& job, const FarmMirror& farm)
{
    const std::shared_ptr<Job> parent = farm.FindJob(job.Parent());
    return FromWx(wxGetTranslation(event)) + ": " + (parent ? parent->Name() + ":" : String())
        + job.Name();
}

/// Returns seconds.
int64 ReadTimeout(const String& value)
{
    constexpr int64 k_Default = 10;
    constexpr int64 k_Longest = 1'000'000'000;
    const int digit = value.FindOneOf("0123456789");
    const bool isNumber = digit >= 0 && !value.Left(digit).ContainsOneNotOf(" +-");
    return isNumber ? std::clamp(value.Int64(), -k_Longest, k_Longest) : k_Default;
}

/// Shows the text after the earlier actions, until the user closes it or `seconds` have passed.
void ShowLater(const String& text, std::optional<int64> seconds = {})
{
    if (!wxPlonixFrame::s_Frame)
        return; // Vivizu is closing

    const WindowRef window(wxPlonixFrame::s_Frame);
    ActionQueue::Instance().Add([=] {
        CallInWindow(window, [=] {
            TimedMsgDlg::ShowMessage(
                ToWx(text), seconds ? Time::CurrentTime() + Time(*seconds * 1000) : Time());
        });
    });
}

void CreateDirectoryOf(const Path& file)
{
    if (const Path directory = file.Branch(); !directory.Empty())
        directory.MakeDir();
}

void SaveJobFile(const Path& path, const std::shared_ptr<Job>& job, bool append)
{
    CreateDirectoryOf(path);
    JobFile file;
    if (append && File::Exists(path))
        file.Load(path);
    file.push_back(job);
    file.SaveJobs(path);
    LogInfo("Saved: " + path);
}

void SaveLine(const Path& path, const String& line, bool append)
{
    CreateDirectoryOf(path);
    OutFile file(path, File::k_Create | (append ? File::k_Append : File::k_Truncate),
                 /*binaryString=*/false);
    file.PutLine(line);
    file.Flush();
    LogInfo("Saved: " + path);
}

}

bool Notification::Notify(int event, const std::shared_ptr<Job>& job, const FarmMirror& farm)
{
    if (!Matches(event, *job, farm))
        return false;

    try {
        switch (Action) {
        case RuleAction::Message: NotifyMessage(*job, farm); break;
        case RuleAction::Sound: NotifySound(*job); break;
        case RuleAction::Email:
            LogError("Cannot send email direclty, use a 3rd party mail client");
            ShowLater(Summary(GetEventString(), *job, farm) + "\n\n"
                      + FromWx(_("Vivizu cannot send the email of this notification. Change its "
                                 "action to \"Execute a command\" and enter a mail program.")));
            break;
        case RuleAction::Command: NotifyCommand(*job); break;
        case RuleAction::Save: NotifySave(*job); break;
        }
    } catch (const Exception&) {
        // Already logged: a setting could not be expanded.
    }
    return true;
}

void Notification::LogAction(const char* what, const Job& job) const
{
    LogStatus(String(what) + " for Job '" + job.Name() + "': " + GetEventString());
}

void Notification::NotifyMessage(const Job& job, const FarmMirror& farm)
{
    LogAction("Displaying Message", job);
    const bool closes = Settings[k_DoTimeout].Bool();
    String text = job.FormatStringWithParameters(Settings[k_DisplayMessage]);
    if (text.Empty())
        text = Summary(GetEventString(), job, farm);
    ShowLater(text, closes ? std::optional(ReadTimeout(Settings[k_Timeout])) : std::nullopt);
}

void Notification::NotifySound(const Job& job)
{
    LogAction("Playing Sound", job);
    const bool builtIn = Settings[k_DefaultSound].Bool();
    const Path file = builtIn ? Path() : job.FormatStringWithParameters(Settings[k_SoundFile]);

    const WindowRef window(wxPlonixFrame::s_Frame);
    ActionQueue::Instance().Add([=] { PlaySoundFile(file, window); });
}

void Notification::NotifyCommand(Job& job)
{
    LogAction("Executing Command", job);
    unsigned int options = Settings[k_Visible].Bool() ? Process::k_ShowWindow : 0U;
    if (const int priority = Settings[k_Priority].Int(); priority == 1)
        options |= Process::k_LowPriority;
    else if (priority == 2)
        options |= Process::k_IdlePriority;
    const EventProcess process(job, "Notification", CommandWait::Never);
    ActionQueue::Instance().Add(
        CommandAction{process.Expand(Settings[k_Command]), options, Settings[k_WaitFor].Bool()});
}

void Notification::NotifySave(const Job& job)
{
    LogAction("Saving File", job);
    const Path path = job.FormatStringWithParameters(Settings[k_SaveFilename]);
    const bool append = Settings[k_SaveAppend].Bool();
    if (Settings[k_SaveCustom].Bool()) {
        const String line = job.FormatStringWithParameters(Settings[k_SaveCustomFormat]);
        ActionQueue::Instance().Add([=] { SaveLine(path, line, append); });
    } else {
        const std::shared_ptr<Job> copy = SDuplicateJob(job, /*copyDistributor=*/false);
        ActionQueue::Instance().Add([=] { SaveJobFile(path, copy, append); });
    }
}

}
