#pragma once

#include "messenger/client/clientlistener.h"
#include "messenger/client/clientstate.h"

namespace plonix {

class MasterSearch;

/// One pass of the client messenger: tries the master's addresses in turn, then serves the
/// connection until it ends. Lives on the messenger's thread.
class ClientSession {
public:
    enum class Outcome {
        Stopped, // at the program's request
        Unreachable, // no master answered, or it was lost
        Failed
    };

    /// After `stopRequested` becomes true, wake `state.waker`. It makes every wait end at once.
    ClientSession(ClientState& state, std::function<bool()> stopRequested);
    /// Closes the sockets, which waits for the last messages of an orderly disconnection.
    ~ClientSession();

    /// Triggers MessengerDisconnectedEvt if there was a connection.
    Outcome Run();

private:
    // Finding the master: clientconnect.cpp

    [[nodiscard]] bool Listen();
    [[nodiscard]] bool Connect();
    [[nodiscard]] bool ConnectTo(const MasterAddress& address);
    /// A searching master's way to connect. It searches until it is stopped.
    [[nodiscard]] bool ConnectToAny(const Paths& addresses, unsigned short port);
    /// Returns null if it is stopped.
    std::unique_ptr<SendSocket> ReachAnyMaster(const Paths& addresses, unsigned short port);
    std::unique_ptr<SendSocket> OpenSocket(const String& endpoint, const String& serverKey) const;
    /// Introduces this program. Returns false if it is not admitted within "ClientConnectTimeout".
    [[nodiscard]] bool AwaitMasterInfo();
    /// Reports that the master cannot connect back, if nobody has done so in two attempts.
    void CheckWayBack(Duration waited);
    /// Searches by broadcast, and connects to a master that answers.
    [[nodiscard]] bool FindMaster(unsigned short port);
    /// Returns null if it is stopped or the deadline passes.
    std::unique_ptr<SendSocket> Await(MasterSearch& search, TimePoint deadline);
    std::optional<String> Resolve(const String& host);
    std::optional<String> ServerKey();
    void OnHandshakeFailed(const String& endpoint);
    bool ExitIfMasterWithoutKey(const String& otherMaster);
    void ReportConnectionProblemOnce(const String& problem);

    // Serving the connection: clientsession.cpp

    Outcome ConnectAndServe();
    Outcome Serve();
    /// Reads what the master has sent before the connection ended, or before it is given up.
    void ReadRemaining();
    void Leave();
    /// Returns whether everything was handed to the socket within "ShutdownTimeout".
    bool SendRemaining(const MessagePtr& last);

    /// Waits until something happens or the deadline passes, and handles what happened.
    /// Also returns when one of `others` is readable.
    void Pump(TimePoint deadline, const vector<zmq::pollitem_t>& others = {});
    void Pause(Duration duration);
    void ReadLinkEvents();
    void OnLinkBroken();
    void ReadFrames();
    void Handle(const FramePtr& frame);
    bool CanBeConnected();
    void CloseSender();

    ClientState& m_State;
    const std::function<bool()> m_StopRequested;
    const bool m_InMaster;
    const std::shared_ptr<const ConnectionSettings> m_Settings;
    Waker::Listener m_Wakeups;
    std::optional<ClientListener> m_Listener;
    std::unique_ptr<SendSocket> m_Sender;

    bool m_LinkUp = false; // the sending socket has completed its handshake
    bool m_Refused = false; // nobody listens at the address
    bool m_SkipRefused = false; // there is another address to try
    bool m_LinkLost = false; // it broke after the master had answered
};

}
