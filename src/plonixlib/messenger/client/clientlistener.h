#pragma once

#include "messenger/transport/settings.h"
#include "messenger/transport/zmqsocket.h"

namespace plonix {

class ClientConnectMsg;
struct KeyPair;

/// A client's receiving socket. Not thread-safe.
class ClientListener : public ListenSocket {
public:
    /// Without a configured port, binds `preferredPort` if it is free and otherwise any port.
    ClientListener(const ConnectionSettings& settings, const KeyPair& keys,
                   unsigned short preferredPort);

    unsigned short Port() const { return m_Port; }
    /// Counts the peers that are connected to this socket. EventPollItem reports a change.
    void ReadPeerEvents();
    /// Returns whether anybody had connected at the last event that has been read.
    bool HasHadPeers() const { return m_Peers.has_value(); }
    /// Returns whether all that had connected were gone at the last event that has been read.
    bool HasLostPeers() const { return m_Peers == 0; }
    /// The message that introduces this program and tells the master where it listens.
    const std::shared_ptr<ClientConnectMsg>& Handle() const { return m_Handle; }

private:
    void Bind(const String& address, unsigned short port);
    void BindPreferably(const String& address, unsigned short port);

    unsigned short m_Port = 0;
    std::optional<int> m_Peers; // the first message can arrive before ZeroMQ reports its peer
    std::shared_ptr<ClientConnectMsg> m_Handle;
};

}
