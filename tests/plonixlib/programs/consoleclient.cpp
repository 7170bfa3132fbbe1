// A minimal console program.
//
//   -Say TEXT       sends the text once connected, and exits at once
//   -Primary        searches for another master for "BecomeMasterTimeout", and then becomes one that
//                   refuses each client
//   -VetoStart      lets a handler of the startup event fail
//
// Prints the events and messages that tests look for.

#include <plonix/appevents.h>
#include <plonix/clientmessages.h>
#include <plonix/communicationoptions.h>
#include <plonix/mastermessenger.h>
#include <plonix/messenger.h>
#include <plonix/plonixclientexecutable.h>
#include <zelk/console.h>
#include <zelk/format.h>

namespace {

using namespace plonix;

class ConsoleClient : public PlonixClientExecutable {
    bool IsMasterComponentProcess() const override { return m_Master; }
    bool IsTheMaster() const override { return m_Master && !IsConnected(); }

    bool Startup(CommandLine& commandLine) override
    {
        m_Master = commandLine.HasSwitch("Primary");
        PlonixAppStartupEvt::AddHandler(this, &ConsoleClient::OnStartup);
        MachineCommandEvt::AddHandler(this, [](MachineCommandEvt& event) {
            stdOut.PutLine(SFormat("denied action %d", event.action));
            event.allow = false;
        });
        if (m_Master)
            MessageReceivedEvt::AddHandler(this, &ConsoleClient::Refuse);
        return PlonixClientExecutable::Startup(commandLine);
    }

    void OnStartup(PlonixAppStartupEvt& event)
    {
        event.success = !event.commandLine.HasSwitch("VetoStart");
        if (event.optionsRead)
            stdOut.PutLine("option " + GetOptions().GetValue("Test", "Key", String::Null));
    }

    bool Execute() override
    {
        if (m_Master && !m_Serving && MustTakeOver()) {
            m_Serving = true;
            MasterMessenger::Start();
        }
        if (GetCommandLine().HasSwitch("Say") && IsConnected()) {
            Messenger::Send(RequestFailedMsg::Create(GetCommandLine().GetAllArguments("Say")));
            return false;
        }
        return PlonixClientExecutable::Execute();
    }

    bool MustTakeOver() const
    {
        return std::chrono::steady_clock::now() - m_Started
            >= CommunicationTime(o_BecomeMasterTimeout, o_BecomeMasterTimeoutDefault);
    }

    void Refuse(MessageReceivedEvt& event)
    {
        if (!event.client || event.message->Type() != ClientConnectMsg::TYPE())
            return;
        MasterMessenger::SendTo(event.client, CreateMessage<MasterInfoMsg>());
        MasterMessenger::SendTo(event.client, RequestFailedMsg::Create("go away"));
    }

    void OnUnhandledMessage(const std::shared_ptr<Message>& message) override
    {
        stdOut.PutLine(String("unhandled ") + message->TypeName());
    }

    const std::chrono::steady_clock::time_point m_Started = std::chrono::steady_clock::now();
    bool m_Master = false;
    bool m_Serving = false;
};

[[maybe_unused]] ConsoleClient& s_Program = *new ConsoleClient;

}
