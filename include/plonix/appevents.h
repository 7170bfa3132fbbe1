#pragma once

#include <memory>

#include <plonix/event.h>

namespace zelk {
class CommandLine;
}

/// Events about the program and its connection to the farm.
namespace plonix {

class ClientConnectMsg;
class InfoServer;
class Message;

/// The common startup has ended, successfully or not. Clearing `success` stops the program.
struct PlonixAppStartupEvt
    : EventType<PlonixAppStartupEvt, "b167ab1f-3783-4144-b248-79d235bc26cf"> {
    PlonixAppStartupEvt(bool success, CommandLine& commandLine, bool optionsRead)
        : success(success),
          commandLine(commandLine),
          optionsRead(optionsRead)
    {
    }

    bool success;
    CommandLine& commandLine;
    bool optionsRead;
};

struct PlonixAppCleanupEvt
    : EventType<PlonixAppCleanupEvt, "983630c7-1c8f-4e62-a6a5-f8b560d9bf7b"> {};

/// The client's handlers are connected and its messenger has started. Clearing `success` stops the
/// program.
struct PlonixClientAppStartupEvt
    : EventType<PlonixClientAppStartupEvt, "b4b17ef2-6913-437a-a401-aa890d0940b1"> {
    PlonixClientAppStartupEvt(bool success, CommandLine& commandLine)
        : success(success),
          commandLine(commandLine)
    {
    }

    bool success;
    CommandLine& commandLine;
};

/// Triggered before the messenger stops.
struct PlonixClientAppCleanupEvt
    : EventType<PlonixClientAppCleanupEvt, "395e6c22-5d45-4def-b774-3696f93990c9"> {};

struct MessengerStartedEvt
    : EventType<MessengerStartedEvt, "d8934b5c-05ed-4ccc-b7b9-c85145b4bcef"> {};

/// The master has answered. Handlers send their subscriptions and first requests.
struct MessengerConnectedEvt
    : EventType<MessengerConnectedEvt, "a4ee22da-da97-4af7-a70d-a76ff42aa65e"> {};

struct MessengerDisconnectedEvt
    : EventType<MessengerDisconnectedEvt, "0b1d0054-f2ab-4e50-bd9c-ecee73306d4f"> {
    std::chrono::steady_clock::time_point lastContact; // when the master was last heard from
};

struct MessengerStoppedEvt
    : EventType<MessengerStoppedEvt, "0bb1f66a-9942-4316-9a8c-0eba8b444d7e"> {};

/// A missing or wrong key file, or a port that is in use, prevents the connection. The problem has
/// already been logged.
struct ConnectionProblemEvt
    : EventType<ConnectionProblemEvt, "0d5a6b0e-7f1c-4c58-9f0e-3c2b8a61d7e4"> {
    String problem;
};

struct MessageReceivedEvt : EventType<MessageReceivedEvt, "a724887d-4d19-45f0-815c-2943bfa7966d"> {
    std::shared_ptr<ClientConnectMsg> client; ///< The sender; set only on the master.
    std::shared_ptr<Message> message; ///< Null if the message waits in the read queue.
};

/// The master messenger has started: this program is the primary master.
struct PrimaryMasterStartupEvt
    : EventType<PrimaryMasterStartupEvt, "c1fc6fd4-12c0-4b5b-848c-d952ff30d830"> {};

struct PrimaryMasterCleanupEvt
    : EventType<PrimaryMasterCleanupEvt, "421712d4-3385-47bb-8fa5-a99c62a4f053"> {};

/// The engine status service has begun to listen.
struct InfoServerStartedEvt
    : EventType<InfoServerStartedEvt, "6db7b424-944a-40a3-ac44-016d31d2baa3"> {
    InfoServer* server = nullptr;
};

/// A client asks the master to shut the whole farm down.
struct ShutdownRequestedEvt
    : EventType<ShutdownRequestedEvt, "290aa556-794b-4289-b051-6d79d48d0929"> {
    bool allow = true;
};

/// A MachineMsg is about to be carried out.
struct MachineCommandEvt : EventType<MachineCommandEvt, "da9df7d4-6504-4a56-9cdc-bada90bd921c"> {
    bool allow = true;
    int action = 0; ///< A MachineMsg::Action.
    UID clientID;
};

struct ClientConnectedEvt : EventType<ClientConnectedEvt, "d0f47791-611f-41ac-a959-007cd05ce43d"> {
    std::shared_ptr<ClientConnectMsg> client;
};

struct ClientDisconnectedEvt
    : EventType<ClientDisconnectedEvt, "3319794f-d7f2-4b36-a04c-7ddab971e2af"> {
    std::shared_ptr<ClientConnectMsg> client;
};

}
