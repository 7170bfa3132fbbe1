#include "plonixengine.h"

#include <plonix/appevents.h>
#include <plonix/clienttype.h>
#include <plonix/communicationoptions.h>
#include <plonix/fileserver.h>
#include <plonix/messenger.h>
#include <plonix/serverusage.h>
#include <plonix/workmessages.h>
#include <zelk/applicationqueries.h>
#include <zelk/console.h>
#include <zelk/format.h>
#include <zelk/heap.h>
#include <zelk/log.h>
#include <zelk/process.h>

#include "announce.h"

namespace plonix {
namespace {

constexpr const char* k_AllowMultiple = "AllowMultiple";
/// What each of several workers on one machine reports.
constexpr unsigned int k_SharedMachineCores = 64;

constexpr const char* k_Usage = R"(PlonixEngine [<switches>]

Runs the work that the master sends to this machine.

-DeleteOutputAfter <days>     How long to keep the output of units of work

)";

constexpr const char* o_InfoPort = "InfoPort";
constexpr unsigned short o_InfoPortDefault = 0;
constexpr const char* o_KeepAliveTimeout = "KeepAliveTimeout";
constexpr float o_KeepAliveTimeoutDefault = 15; // seconds

bool AllowsMultiple()
{
    return Application::GetCommandLine().HasSwitch(k_AllowMultiple);
}

/// Every program that the worker starts inherits these.
void ExportEngineVariables()
{
    Platform::SetEnv("PLONIX_ENGINE_NAME", Application::GetMachineName());
    Platform::SetEnv("PLONIX_ENGINE_ID", Platform::GetUniqueSystemID().ToString());
    Platform::SetEnv("PLONIX_PROGRAM_FILES", File::GetAppDir());
    Platform::SetEnv("PLONIX_LOG_FOLDER", Application::GetLogDir());
    Platform::SetEnv("PLONIX_USER_FOLDER", File::GetUserDir());
    Platform::SetEnv("PLONIX_MACHINE_FOLDER", File::GetMachineDir());
}

}

PlonixEngine::PlonixEngine() : m_StatusLine(stdOut) {}

bool PlonixEngine::Startup(CommandLine& commandLine)
{
    _CallEntry here;

    if (commandLine.HasSwitch("h") || commandLine.HasSwitch("-help")) {
        stdOut.Put(String(k_Usage) + k_ClientSwitchesUsage + k_ServiceSwitchesUsage);
        return false;
    }
    // Before the machine is claimed, because queries must work while another worker runs.
    if (AnswerQuery(commandLine))
        return false;
    if (!commandLine.HasSwitch(k_AllowMultiple) && !ClaimMachine(commandLine)) {
        Fail(1);
        return false;
    }

    // The product options that the master sends stay in memory. They can hold passwords.
    GetOptions().StopAutoWriting();
    m_EngineHandlers.emplace(m_Engine, m_CleanupThread.get());
    ConnectEvents();
    Messenger::SetImmediateMode(true);

    m_Started = PlonixClientExecutable::Startup(commandLine);
    if (m_Started) {
        ShowBanner();
        ExportEngineVariables();
    }
    return m_Started;
}

bool PlonixEngine::ClaimMachine(const CommandLine& commandLine)
{
    if (!m_SingleInstance.ClaimMachine("PlonixEngine"))
        return false;

    const int days = commandLine.GetArgument("DeleteOutputAfter", 0, -1);
    m_CleanupThread = std::make_unique<CleanupThread>(days < 0 ? std::nullopt
                                                               : std::optional<unsigned int>(days));
    m_CleanupThread->Start();
    return true;
}

void PlonixEngine::ConnectEvents()
{
    PlonixAppStartupEvt::AddHandler(this, &PlonixEngine::OnPlonixAppStartupEvt);
    MachineCommandEvt::AddHandler(this, &PlonixEngine::OnMachineMessage);
    MessengerConnectedEvt::AddHandler(this, [this](Event&) { OnConnected(); });
    MessengerDisconnectedEvt::AddHandler(this, [this](Event&) { OnDisconnected(); });
    MessengerStartedEvt::AddHandler(this, [this](Event&) {
        m_StandbyDeadline.Exchange({});
        LogDebug("Reset the timeout for restarting the Messenger after sleeping");
    });
    InfoServerStartedEvt::AddHandler(this, [this](InfoServerStartedEvt& event) {
        m_Engine.SetInfoPort(event.server->LocalPeer().Port());
    });
}

void PlonixEngine::OnPlonixAppStartupEvt(PlonixAppStartupEvt& event)
{
    _CallEntry here;

    if (!event.success)
        return;

    InitializeEngine();
    Messenger::SetClientInfo(m_Engine.ID(), k_EngineClient);
    // Connected after the library's handlers, so that a job's commands run before the engine's.
    m_EngineCommands.emplace(m_Engine);
    m_DiskSpaceCheck.emplace(m_Engine, std::array{File::GetTempDir(), LogDir()});
    StartInfoServer();
}

void PlonixEngine::InitializeEngine()
{
    using Identity = EngineRecord::Identity;

    const Identity identity = AllowsMultiple()
        ? Identity{UID(/*generate=*/true), GetClientName(), k_SharedMachineCores}
        : Identity::OfThisMachine();
    m_Engine.Initialize(identity, StartTime(), FileServer::Share(Log::s_GlobalLog->Filename()));
}

void PlonixEngine::StartInfoServer()
{
    m_InfoServer.emplace(GetOptions().GetValue(o_Communication, o_InfoPort, o_InfoPortDefault));
    try {
        m_InfoServer->Start();
        m_InfoServer->WaitForStartup();
    } catch (const Exception&) {
        LogError("Could not start info server.");
    }
}

void PlonixEngine::ShowBanner() const
{
    const String banner = "\r\n\r\n\r\n    PlonixEngine\r\n    " + VER_STRING(k_PlonixVersion)
        + "\r\n    Runs render work for the Plonix master\r\n\r\n\r\n";
    LogSystem(banner);
    if (!IsService())
        TryPrint(banner);
}

bool PlonixEngine::Execute()
{
    DiscardWorkFromBeforeStandby();
    RestartMessengerAfterStandby();
    if (!PlonixClientExecutable::Execute())
        return false;

    const auto now = std::chrono::steady_clock::now();
    m_DiskSpaceCheck->Poll(now);
    if (now >= m_NextHeapRelease) { // a deleted job may have had many units
        m_NextHeapRelease = now + std::chrono::minutes(1);
        ReleaseFreeMemory();
    }
    if (IsConnected())
        m_Threads.Results().Resend(now, Messenger::KeepAliveInterval());
    if (!IsService())
        m_StatusLine.Show(IsConnected() ? "Connected to Master: " + Messenger::MasterMachineName()
                                        : "Not connected");
    return true;
}

void PlonixEngine::OnConnectionProblem(const String& problem)
{
    // The status line is not ended.
    PlonixClientExecutable::OnConnectionProblem((IsService() ? "" : "\n") + problem);
}

void PlonixEngine::Cleanup()
{
    _CallEntry here;

    m_InfoServer.reset();
    m_Threads.ShutdownAll();
    m_EngineHandlers.reset();
    m_CleanupThread.reset();
    if (m_Started)
        TryPrint(k_NL);
    m_SingleInstance.Release();
    PlonixClientApp::Cleanup();
}

void PlonixEngine::OnConnected()
{
    AnnounceEngine(m_Master, m_Engine, m_Threads);
    LogInfo("Setting Engine as ready to work.");
    Messenger::SetImmediateMode(false);
    LogDebug("Waiting for MasterInfoMsg to request engine defaults");
}

void PlonixEngine::OnDisconnected()
{
    Messenger::SetImmediateMode(true);
    const Moment deadline =
        Moment::Now() + CommunicationTime(o_KeepAliveTimeout, o_KeepAliveTimeoutDefault);
    m_StandbyDeadline.Exchange(deadline);
    LogInfo("Set standby timeout to: " + deadline.date.Format());
}

void PlonixEngine::DiscardWorkFromBeforeStandby()
{
    // The master sends units until it learns of the standby, and then takes them back.
    for (std::shared_ptr<Message> message; !Messenger::IsRunning() && GetNextMessage(message);) {
        if (message->Type() == StartWorkMsg::TYPE())
            LogInfo("Not starting work that was sent on a closed connection");
        else
            CallMessageHandlers(message);
    }
}

void PlonixEngine::RestartMessengerAfterStandby()
{
    const auto deadline = m_StandbyDeadline.Copy();
    if (!deadline || Messenger::IsRunning())
        return;
    if (const Moment now = Moment::Now();
        now.date < deadline->date && now.steady < deadline->steady)
        return;

    LogStatus("Messenger offline beyond standby timeout " + deadline->date.Format());
    m_StandbyDeadline.Exchange({});
    Messenger::Start();
}

void PlonixEngine::OnMachineMessage(MachineCommandEvt& event)
{
    if (!event.allow)
        return;
    LogStatus("Shutting down all workers because of machine event");
    m_Threads.ShutdownAll();
}

std::shared_ptr<Job> PlonixEngine::GetJobByID(const UID& id) const
{
    const std::shared_ptr<Job> job = m_Jobs.Find(id);
    // The commands that follow a unit still name its job after that has ended.
    return job ? job : m_Threads.FindJob(id);
}

Engine PlonixEngine::GetEngineByID(const UID& id) const
{
    return id == m_Engine.ID() ? m_Engine.Get() : PlonixApp::GetEngineByID(id);
}

vector<Engine> PlonixEngine::GetAllEngines() const
{
    return m_Engine.ID() ? vector<Engine>{m_Engine.Get()} : vector<Engine>();
}

String PlonixEngine::GetClientName() const
{
    if (!AllowsMultiple())
        return PlonixClientApp::GetClientName();

    const String process = SFormat("%lu", Process::CurrentProcessID());
    String name = GetCommandLine().GetAllArguments(k_AllowMultiple);
    name.Replace("$(PID)", process);
    return name.Empty() ? PlonixClientApp::GetClientName() + " - " + process : name;
}

void PlonixEngine::SetLogDir(CommandLine& commandLine)
{
    CommandLine adjusted = commandLine;
    if (AllowsMultiple())
        adjusted.AddSwitch("LogWithPID");
    Application::SetLogDir(adjusted);
}

}
