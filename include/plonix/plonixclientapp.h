#pragma once

#include <plonix/plonixapp.h>

namespace plonix {
using namespace zelk;

class ClientDisconnectMsg;
class LogDumpMsg;
class MachineMsg;
class RequestFailedMsg;
class StopPlonixOnNodeMsg;

/// The base class of every program that talks to the master. Starts and stops the messenger,
/// dispatches received messages and obeys the master's control messages.
///
/// Connect your own handlers before calling Startup. Startup, DispatchMessage and Cleanup belong on
/// the main thread.
class PlonixClientApp : public PlonixApp {
public:
    /// Null if the application object is missing or of another class.
    static PlonixClientApp* GetPlonixClientApp();

    bool Startup(CommandLine& commandLine) override;
    void Cleanup() override;
    /// Logs the exception and lets the program continue.
    bool OnException(const Exception* e) override;

    String GetClientName() const override;
    /// Returns true to stop the program with exit code 1. The default prints the reason and does so.
    virtual bool RequestHasFailed(const String& reason);
    /// Handles a ConnectionProblemEvt. Called on a messenger's thread.
    virtual void OnConnectionProblem(const String&) {}

    /// Handles one received message. Returns false if none was waiting.
    bool DispatchMessage();
    /// Takes one received message without handling it.
    bool GetNextMessage(std::shared_ptr<Message>& message);
    /// Calls the handlers of the message's class, then the global handlers.
    void CallMessageHandlers(const std::shared_ptr<Message>& message);

    bool IsConnected() const;
    Time ConnectedTime() const;

protected:
    void OnLogDumpMsg(const std::shared_ptr<LogDumpMsg>& message);
    void OnClientDisconnectMsg(const std::shared_ptr<ClientDisconnectMsg>& message);
    void OnMachineMsg(const std::shared_ptr<MachineMsg>& message);
    void OnStopPlonixOnNodeMsg(const std::shared_ptr<StopPlonixOnNodeMsg>& message);
    void OnRequestFailedMsg(const std::shared_ptr<RequestFailedMsg>& message);

private:
    void ConnectControlHandlers();
};

}
