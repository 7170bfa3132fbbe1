#pragma once

#include <memory>

#include <zelk/lock.h>
#include <zelk/socket.h>
#include <zelk/thread.h>

namespace zelk {

/// A thread that accepts the clients of one server transport and keeps them until they are closed.
/// It doesn't read from them: that is the work of the derived class, whose destructor stops the
/// thread and waits for it, unless the thread deletes itself.
class TransportServerThread : public Thread {
public:
    using Client = std::shared_ptr<Stream::Transport>;

    /// `pollTime` is how long a turn waits for a connection.
    explicit TransportServerThread(const char* name, float pollTime = 0.15f);
    ~TransportServerThread() override;

    /// Takes a client out; its connection closes when its last owner lets it go.
    virtual void CloseClient(const Client& client);
    void CloseAll();

protected:
    /// Whether to keep a client that has just connected. It may be read from first, but the others
    /// wait meanwhile. An exception costs this client only.
    virtual bool AcceptConnection(const Client& client) = 0;
    virtual void OnConnectionAccepted(const Client& client);
    virtual void OnConnectionRejected(const Client& client);
    /// A transport for the next connection.
    virtual Client NewClient() = 0;

    bool Startup() override;
    bool Execute() override;
    void Cleanup() override;
    bool OnException(const Exception* e) override;

    vector<Client> Clients() const;

    /// Set by the derived class; not owned.
    Stream::Transport* m_Server = nullptr;

private:
    void Welcome(const Client& client);

    mutable CommonMutex<> m_Lock; // guards m_Clients
    set<Client> m_Clients;
    float m_PollTime;
};

/// The same over TCP. Once it has started up, LocalPeer tells its port.
///
/// AcceptConnection gets a client when it has sent something or hung up, so that silent clients
/// hold nobody up. One with nothing to read has been silent for 5 seconds already: don't wait for
/// it again.
class TCPServerThread : public TransportServerThread, public TCPSocketServer {
public:
    explicit TCPServerThread(const char* name, unsigned short port = 0, bool hostToNetwork = true);

    void BeginUsing() override;

protected:
    Client NewClient() override;
};

}
