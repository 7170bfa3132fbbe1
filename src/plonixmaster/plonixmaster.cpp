#include "plonixmaster.h"

#include <plonix/appevents.h>
#include <plonix/clienttype.h>
#include <plonix/communicationoptions.h>
#include <plonix/distributionoptions.h>
#include <plonix/failures.h>
#include <plonix/messenger.h>
#include <zelk/applicationqueries.h>
#include <zelk/console.h>
#include <zelk/format.h>
#include <zelk/heap.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/threadpool.h>

#include "installhandlers.h"
#include "settings/settings.h"
#include "startup.h"

namespace plonix {

using namespace std::chrono_literals;

namespace {

constexpr int k_StartFailed = 98;

int TakeFailureLimit(CommandLine& commandLine, const char* name, int otherwise)
{
    const int limit = commandLine.GetArgument(name, 0, otherwise);
    commandLine.RemoveSwitch(name);
    return limit;
}

String Banner()
{
    return "\r\n\r\n\r\n    PlonixMaster\r\n    " + VER_STRING(k_PlonixVersion)
        + SFormat("\r\n    Render farm manager\r\n\r\n    Listening on Port %u\r\n\r\n",
                  Messenger::MasterPort());
}

/// Never zero, so that the main loop cannot spin.
std::chrono::nanoseconds TurnInterval()
{
    return std::max<std::chrono::nanoseconds>(FromSeconds(Distribution()->distributeFrequency),
                                              1ms);
}

}

bool PlonixMaster::Startup(CommandLine& commandLine)
{
    _CallEntry here;

    LogDebug("Entering PlonixMaster Startup");
    // Before the machine is claimed, because queries must work while another master runs.
    if (RunToolSwitch(commandLine) || AnswerQuery(commandLine))
        return false;

    const bool started = StartServer(commandLine);
    LogDebug(SFormat("Leaving PlonixMaster Startup %s", started ? "Successfully" : "FAILED"));
    return started;
}

bool PlonixMaster::StartServer(CommandLine& commandLine)
{
    m_AllowMultiple = commandLine.HasSwitch("AllowMultiple");
    if (!m_AllowMultiple && !m_InstanceLock.ClaimMachine("PlonixMaster")) {
        Fail(k_StartFailed);
        return false;
    }

    Messenger::SetClientInfo(UID(/*generate=*/true), k_MasterClient);
    PlonixAppStartupEvt::AddHandler(this, &PlonixMaster::CreateFarm);
    if (!FarmQueries::Startup(commandLine)) {
        Fail(k_StartFailed);
        return false;
    }

    ThreadPool::Initialize();
    MasterStartupEvt().Trigger();

    const String banner = Banner();
    LogSystem(banner);
    if (!IsService())
        TryPrint(banner);
    return true;
}

void PlonixMaster::CreateFarm(PlonixAppStartupEvt& event)
{
    // A client starts a master on each workstation. If one without the keys left files, they would
    // belong to the artist, and a mirror that is installed later could not save its data.
    event.success = event.success && HasUsableKeys();
    if (!event.success)
        return;

    CommandLine& commandLine = event.commandLine;
    const OptionsFile::PauseAutoWrite pause(GetOptions()); // until the role machine has its own
    PrepareOptions(event.optionsRead);
    LoadTranslations();

    m_Farm = std::make_unique<Farm>(m_Host, ChooseDatabase(commandLine));
    InstallHandlers(*m_Farm);
    if (m_Farm->database.IsUsed())
        Failures::SetDatabase(m_Farm->database.Directory());
    const auto options = Distribution();
    m_Farm->maxJobFailures =
        TakeFailureLimit(commandLine, "MaxJobFailures", options->maxJobFailures);
    m_Farm->maxTypeFailures =
        TakeFailureLimit(commandLine, "MaxTypeFailures", options->maxTypeFailures);

    using enum PeriodicChecks::IdleEngines;
    using enum RoleMachine::Discovery;
    m_Checks.emplace(*m_Farm, commandLine.HasSwitch("NoSleep") ? KeepAwake : SendToSleep);
    m_Roles.emplace(*m_Farm, m_Host, commandLine.HasSwitch("noudp") ? Off : On);
    StatisticsReport.Connect(this, &PlonixMaster::ReportFarmStatistics);
}

bool PlonixMaster::Execute()
{
    _CallEntry here;

    const Moment now = Moment::Now();
    m_Farm->jobs.Histories().Prune(
        now.steady, [this](const UID& job) { return m_Farm->work.OutstandingOfJob(job) > 0; });
    m_Farm->jobs.Cull(now.steady);
    DoMaintenance(now.steady);
    if (m_Roles->GotMirrorMessage())
        return true;

    if (m_Roles->ReadyToDispatch(std::chrono::steady_clock::now())) {
        // Engines that were told to shut down would never start the work.
        if (m_Host.IsRunning())
            m_Farm->dispatcher.ProcessJobs(now);
        m_Checks->Run(now);
    }

    m_Host.StopIfLastClientLeft();
    WaitForNextTurn();
    m_Exceptions = 0;
    return true;
}

void PlonixMaster::DoMaintenance(RoleMachine::TimePoint now)
{
    if (now < m_NextMaintenance)
        return;
    m_NextMaintenance = now + 10s;
    SaveUnwrittenOptions();
    SaveUnwrittenTranslations();
    // A burst, such as the whole farm connecting, would otherwise set the memory use for good.
    ReleaseFreeMemory();
}

void PlonixMaster::WaitForNextTurn()
{
    _CallEntry here;

    if (m_Farm->IsMirror())
        return Messenger::WaitForMessage(1s);

    // A long interval is read again every second, so that a correction takes effect.
    const auto started = std::chrono::steady_clock::now();
    std::chrono::nanoseconds left;
    do
        left = std::min(started + TurnInterval(), m_Roles->TakeoverTime())
            - std::chrono::steady_clock::now();
    while (left > 0s && !m_Host.Sleep(std::min<std::chrono::nanoseconds>(left, 1s)));
}

void PlonixMaster::Cleanup()
{
    _CallEntry here;

    LogDebug("Entering PlonixMaster Cleanup");
    if (m_Roles) {
        m_Roles->StopServingClients();
        if (m_Farm->role >= Role::WaitingForClients)
            m_Checks->CheckLostWork(TimePoint::max());
        m_Roles->LeaveRole();
        SaveUnwrittenTranslations();
    }
    m_InstanceLock.Release();
    FarmQueries::Cleanup();
    LogDebug("Leaving PlonixMaster Cleanup");
}

bool PlonixMaster::OnException(const Exception* e)
{
    const unsigned int limit = GetOptions().GetValue(o_Setup, "ExceptionLimit", 25u);
    if (++m_Exceptions >= limit) {
        // Otherwise a lasting fault would fill the disk with log dumps as fast as it can.
        m_Host.Sleep(1s);
        return FarmQueries::OnException(e);
    }

    LogWarning(SFormat("\n*****************\n\nCaught Exception in PlonixMaster Main Thread!\n"
                       "Your system may not be working as expected\n"
                       "Please check that the system is online and connected.\n"
                       "Received %u Exceptions. Will terminate after %u\n*****************\n",
                       m_Exceptions, limit));
    Log::DumpAll("Caught exception in PlonixMaster Main Thread!");
    return true;
}

int PlonixMaster::Signal(int level)
{
    const int previous = FarmQueries::Signal(level);
    m_Host.Wake();
    return previous;
}

void PlonixMaster::SetLogDir(CommandLine& commandLine)
{
    // Several masters on one machine must not share their logs.
    const bool added = m_AllowMultiple && commandLine.AddSwitch("LogWithPID");
    FarmQueries::SetLogDir(commandLine);
    if (added)
        commandLine.RemoveSwitch("LogWithPID");
}

String PlonixMaster::OptionsFilename() const
{
    // The farm's options must not depend on which user starts the master.
    list<Path> directories = File::GetAltPaths();
    if (const auto user = std::ranges::find(directories, File::GetUserDir());
        user != directories.end())
        directories.erase(user);
    File::SetAltPaths(directories);
    return FarmQueries::OptionsFilename();
}

void PlonixMaster::ReportFarmStatistics(FILE* out)
{
    m_Farm->engines.ReportStatistics(out);
    m_Farm->jobs.ReportStatistics(out);
    m_Farm->work.ReportStatistics(out);
    m_Farm->dispatcher.ReportStatistics(out);
}

}
