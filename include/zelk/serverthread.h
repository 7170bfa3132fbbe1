#pragma once

#include <memory>

#include <zelk/lock.h>
#include <zelk/socket.h>
#include <zelk/thread.h>

namespace zelk {

/// A thread that accepts clients from one server transport and owns them until they are closed.
///
/// Reading from the clients is up to the derived class. Its destructor must stop and join the
/// thread, unless the thread deletes itself.
///
/// The client list is thread-safe. The virtual hooks run on the server thread.
class TransportServerThread : public Thread {
public:
    using Client = std::shared_ptr<Stream::Transport>;

    /// `pollTime` is the number of seconds that each iteration waits for a connection.
    explicit TransportServerThread(const char* name, float pollTime = 0.15f);
    ~TransportServerThread() override;

    /// Removes a client. Its connection closes when the last reference to it is released.
    virtual void CloseClient(const Client& client);
    void CloseAll();

protected:
    /// Returns whether to keep a newly connected client. It may read from the client, but no other
    /// client is accepted until it returns. An exception drops only this client.
    ///
    /// During the call a socket has a read limit of 5 seconds per read. Its previous limit is
    /// restored afterwards.
    virtual bool AcceptConnection(const Client& client) = 0;
    virtual void OnConnectionAccepted(const Client& client);
    virtual void OnConnectionRejected(const Client& client);
    /// Creates the transport for the next connection.
    virtual Client NewClient() = 0;

    bool Startup() override;
    bool Execute() override;
    void Cleanup() override;
    bool OnException(const Exception* e) override;

    vector<Client> Clients() const;

    /// Set by the derived class; not owned.
    Stream::Transport* m_Server = nullptr;

private:
    void Admit(const Client& client);
    bool AcceptWithReadLimit(const Client& client);

    mutable CommonMutex<> m_Lock; // guards m_Clients
    set<Client> m_Clients;
    float m_PollTime;
};

/// A TransportServerThread for TCP, with the same thread safety. After startup, LocalPeer returns
/// its port.
///
/// AcceptConnection is called only once a client has sent data, disconnected, or been silent for 5
/// seconds, so silent clients do not block others. Do not wait again for a client with no data.
class TCPServerThread : public TransportServerThread, public TCPSocketServer {
public:
    explicit TCPServerThread(const char* name, unsigned short port = 0, bool hostToNetwork = true);

    void BeginUsing() override;

protected:
    Client NewClient() override;
};

}
