#include <plonix/plonixapp.h>

#include <plonix/appevents.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/settingmessages.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/process.h>
#include <zelk/tokenizer.h>

namespace plonix {
namespace {

void WaitForPreviousProcess(const CommandLine& commandLine)
{
    _CallEntry here;

    const unsigned int id = commandLine.GetArgument("WaitForPID", 0).Uint();
    if (id == 0)
        return;
    LogStatus(SFormat("Startup waiting for app %u to finish", id));
    Process(id, /*mayTerminate=*/false).WaitFor();
    LogInfo("... Done waiting.");
}

void AddOptionDirectories(const CommandLine& commandLine)
{
    constexpr const char* k_Switch = "OptionsFolder";

    list<Path> directories = File::GetAltPaths();
    for (const String& item :
         StringTokenizer(Platform::GetEnv("PLONIX_OPTIONS_PATH"), ';').GetAll())
        directories.emplace_back(item);
    for (int i = 0; i < commandLine.GetArgumentCount(k_Switch); ++i) {
        if (const String directory = commandLine.GetArgument(k_Switch, i); !directory.Empty())
            directories.emplace_back(directory);
    }
    File::SetAltPaths(directories);
}

}

PlonixApp* PlonixApp::GetPlonixApp()
{
    return dynamic_cast<PlonixApp*>(Application::GetApplication());
}

bool PlonixApp::Startup(CommandLine& commandLine)
{
    _CallEntry here;

    const bool started = Application::Startup(commandLine);
    if (started) {
        PathTranslationsMsg::s_Signal.Connect(this, &PlonixApp::ProcessPathTranslationsMsg);
        WaitForPreviousProcess(commandLine);
    }

    PlonixAppStartupEvt event(started, commandLine, started && ReadOptions(commandLine));
    event.Trigger();
    return started && event.success;
}

bool PlonixApp::ReadOptions(CommandLine& commandLine)
{
    AddOptionDirectories(commandLine);
    if (commandLine.HasSwitch("UpgradeRestart"))
        FinishUpgradeRestart(commandLine);
    return GetOptions().SetName(commandLine.GetArgument("PlonixOptionsFile", 0, OptionsFilename()));
}

String PlonixApp::OptionsFilename() const
{
    return AppName() + ".ini";
}

void PlonixApp::Cleanup()
{
    _CallEntry here;

    PlonixAppCleanupEvt().Trigger();
    Application::Cleanup();
}

String PlonixApp::GetJobParameter(const UID& id, const String& name) const
{
    String value;
    if (const std::shared_ptr<Job> job = GetJobByID(id))
        job->GetParameter(name, value);
    return value;
}

PlonixObject PlonixApp::GetJobParameters(const UID& id, const vector<String>& names) const
{
    PlonixObject values;
    const std::shared_ptr<Job> job = GetJobByID(id);
    if (!job)
        return values;

    for (const String& name : names) {
        if (String value; job->GetParameter(name, value))
            values.Set(name, value);
    }
    return values;
}

void PlonixApp::OnUnhandledMessage(const std::shared_ptr<Message>& message)
{
    LogWarning(SFormat("Unhandled %s message: ", message->TypeName()) + message->DisplayAsString());
}

void PlonixApp::ProcessPathTranslationsMsg(const std::shared_ptr<PathTranslationsMsg>& message)
{
    LogStatus("Received Path translations");
    Path::SetAllTranslations(message->m_Translations);
}

void PlonixApp::OnStatistics(FILE* file)
{
    Application::OnStatistics(file);
    JobFactory::ReportStatistics(file);
}

}
