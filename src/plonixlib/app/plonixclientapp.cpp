#include <plonix/plonixclientapp.h>

#include <plonix/appevents.h>
#include <plonix/clientmessages.h>
#include <plonix/machinemessages.h>
#include <plonix/messenger.h>
#include <zelk/console.h>
#include <zelk/executable.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

namespace plonix {
namespace {

void StopProgram()
{
    if (Executable* executable = Executable::GetExecutable())
        executable->Signal(0);
}

void StartMessenger(const CommandLine& commandLine)
{
    if (commandLine.HasSwitch("SetClientPreresolve"))
        Platform::SetEnv("PLONIX_CLIENT_PRERESOLVE",
                         commandLine.GetAllArguments("SetClientPreresolve"));

    if (commandLine.HasSwitch("DisableMessenger"))
        LogWarning("Messenger disabled by command line... No communication will happen to or from "
                   "this component");
    else
        Messenger::Start();
}

void ChangeMachineState(int action)
{
    if (action == MachineMsg::Sleep) {
        Messenger::Stop(/*sleeping=*/true, /*wait=*/true, /*restart=*/false);
        Platform::StandBy();
        return;
    }
    if (action == MachineMsg::Reboot ? Platform::Reboot() : Platform::ShutDown())
        StopProgram();
}

}

PlonixClientApp* PlonixClientApp::GetPlonixClientApp()
{
    return dynamic_cast<PlonixClientApp*>(Application::GetApplication());
}

bool PlonixClientApp::Startup(CommandLine& commandLine)
{
    _CallEntry here;

    const bool started = PlonixApp::Startup(commandLine);
    if (started) {
        ConnectControlHandlers();
        LogStatus("Initializing Plonix Client Application: " + AppName());
        StartMessenger(commandLine);
    }

    PlonixClientAppStartupEvt event(started, commandLine);
    event.Trigger();
    return started && event.success;
}

void PlonixClientApp::ConnectControlHandlers()
{
    LogDumpMsg::s_Signal.Connect(this, &PlonixClientApp::OnLogDumpMsg);
    if (!IsMasterComponentProcess()) {
        ClientDisconnectMsg::s_Signal.Connect(this, &PlonixClientApp::OnClientDisconnectMsg);
        MachineMsg::s_Signal.Connect(this, &PlonixClientApp::OnMachineMsg);
        StopPlonixOnNodeMsg::s_Signal.Connect(this, &PlonixClientApp::OnStopPlonixOnNodeMsg);
    }
    RequestFailedMsg::s_Signal.Connect(this, &PlonixClientApp::OnRequestFailedMsg);
    ConnectionProblemEvt::AddHandler(
        this, [this](ConnectionProblemEvt& event) { OnConnectionProblem(event.problem); });
}

void PlonixClientApp::Cleanup()
{
    _CallEntry here;

    PlonixClientAppCleanupEvt().Trigger();
    Messenger::Stop(/*sleeping=*/false, /*wait=*/true, /*restart=*/false);

    MachineMsg::s_Signal.Disconnect(this);
    StopPlonixOnNodeMsg::s_Signal.Disconnect(this);
    ClientDisconnectMsg::s_Signal.Disconnect(this);
    LogDumpMsg::s_Signal.Disconnect(this);
    PlonixApp::Cleanup();
}

bool PlonixClientApp::OnException(const Exception* e)
{
    LogFatal(e ? "\n\n\t*** Unhandled Exception!\n" : "\n\n\t*** Unhandled UNKNOWN Exception!\n");
    const String details = e ? "\r\n<p>Unhandled exception\r\n<p>\r\n" + e->DisplayAsHtml()
                             : "<i>Unhandled unknown Exception!</i>";
    Log::DumpAll("<h1>" + AppName() + " Exception</h1>\r\n" + details + "\r\n<p>\r\n");
    return true;
}

String PlonixClientApp::GetClientName() const
{
    return GetMachineName() + " - " + AppName();
}

bool PlonixClientApp::RequestHasFailed(const String& reason)
{
    stdOut.PutLine("Error: " + reason);
    return true;
}

bool PlonixClientApp::DispatchMessage()
{
    std::shared_ptr<Message> message;
    if (!GetNextMessage(message))
        return false;
    CallMessageHandlers(message);
    return true;
}

bool PlonixClientApp::GetNextMessage(std::shared_ptr<Message>& message)
{
    return Messenger::Get(message);
}

void PlonixClientApp::CallMessageHandlers(const std::shared_ptr<Message>& message)
{
    _CallEntry here;

    if (WouldLog(LogLevel::Debug))
        LogDebug("Calling handlers for: " + message->DisplayAsString());
    const bool handledByClass = message->CallHandlers();
    const bool handledGlobally = message->CallGlobalHandlers();
    if (!handledByClass && !handledGlobally)
        OnUnhandledMessage(message);
}

bool PlonixClientApp::IsConnected() const
{
    return Messenger::IsConnected();
}

Time PlonixClientApp::ConnectedTime() const
{
    return Messenger::ConnectedTime();
}

void PlonixClientApp::OnLogDumpMsg(const std::shared_ptr<LogDumpMsg>&)
{
    Log::DumpAll("Received dump request from Master");
    ReportStatistics();
}

void PlonixClientApp::OnClientDisconnectMsg(const std::shared_ptr<ClientDisconnectMsg>&)
{
    if (!IsTheMaster())
        Messenger::Restart();
}

void PlonixClientApp::OnMachineMsg(const std::shared_ptr<MachineMsg>& message)
{
    constexpr const char* k_ActionNames[] = {"Sleep", "Reboot", "Shutdown"};

    const int action = message->m_Action;
    if (action < 0 || action >= std::ssize(k_ActionNames))
        return LogWarning(SFormat("Ignoring request for unknown machine action %d", action));

    MachineCommandEvt event;
    event.action = action;
    event.clientID = message->m_Target;
    event.Trigger();

    const String name = k_ActionNames[action];
    if (!event.allow)
        return LogStatus("Reqest for machine action " + name + " denied by event handler");
    LogSystem("Client has been requested to change machine state to: " + name);
    ChangeMachineState(action);
}

void PlonixClientApp::OnStopPlonixOnNodeMsg(const std::shared_ptr<StopPlonixOnNodeMsg>& message)
{
    if (!message->m_Machines.contains(Platform::GetUniqueSystemID()))
        return;
    LogInfo("Was requested to shutdown all plonix components by the master");
    StopProgram();
}

void PlonixClientApp::OnRequestFailedMsg(const std::shared_ptr<RequestFailedMsg>& message)
{
    const String text = "Master reports request has failed: " + message->m_Reason;
    if (!RequestHasFailed(message->m_Reason))
        return LogWarning(text);
    LogError(text);
    Executable::Fail(1);
    StopProgram();
}

}
