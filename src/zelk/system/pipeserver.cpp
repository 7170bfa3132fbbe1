#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>

#include <zelk/calltrace.h>
#include <zelk/failure.h>
#include <zelk/log.h>
#include <zelk/namedpipe.h>
#include <zelk/thread.h>

namespace zelk {

/// The thread that serves all named pipes of the process, one request at a time.
///
/// It buffers each client's data without blocking and calls the handler only for complete requests,
/// so a slow or silent client cannot stall it. Add and Remove are thread-safe.
class _NamedPipeServerThread final : public Thread {
public:
    static _NamedPipeServerThread& Get()
    {
        static _NamedPipeServerThread& thread = *new _NamedPipeServerThread;
        return thread;
    }

    void Add(NamedPipeServerThread* server);
    void Remove(NamedPipeServerThread* server);

private:
    using Clock = std::chrono::steady_clock;

    struct Client {
        NamedPipe connection;
        Clock::time_point lastByte;
        bool complete = false;
    };

    _NamedPipeServerThread() : Thread("NamedPipeServerThread") { Watch(m_Wake); }

    bool Execute() override;
    /// A failure on one pipe must not stop the others.
    bool OnException(const Exception*) override { return true; }
    void OnLibCleanup() override;

    void Watch(const _AutoHandle& handle);
    void WakeUp();
    void Open(NamedPipeServerThread* server);
    void AcceptClients(NamedPipeServerThread* server, list<Client>& clients);
    void Receive(Client& client);
    void ReceiveAll();
    bool ServeOne();
    void Serve(NamedPipe& connection, const NamedPipeServerThread::Handler& onMessage);

    const _AutoHandle m_Events{epoll_create1(EPOLL_CLOEXEC)};
    const _AutoHandle m_Wake{eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)};
    bool m_MustPoll = false; // work is pending that will raise no event

    std::mutex m_Lock;
    std::condition_variable m_Served;
    map<NamedPipeServerThread*, list<Client>> m_Servers;
    NamedPipeServerThread* m_Serving = nullptr;
    bool m_ShuttingDown = false;
};

void _NamedPipeServerThread::Add(NamedPipeServerThread* server)
{
    std::lock_guard hold(m_Lock);
    if (m_ShuttingDown) // a thread started during cleanup would never be stopped
        return;
    Start();
    m_Servers[server];
    Open(server);
    WakeUp();
}

void _NamedPipeServerThread::Remove(NamedPipeServerThread* server)
{
    std::unique_lock hold(m_Lock);
    if (m_Servers.erase(server) && m_Servers.empty()) {
        Signal(0);
        WakeUp();
    }
    if (!IsCurrentThread())
        m_Served.wait(hold, [&] { return m_Serving != server; });
}

void _NamedPipeServerThread::OnLibCleanup()
{
    {
        std::lock_guard hold(m_Lock);
        m_ShuttingDown = true;
        for (auto& [server, clients] : m_Servers)
            server->CeaseUsing();
        m_Servers.clear();
    }
    Signal(0);
    WakeUp();
    WaitFor();

    std::lock_guard hold(m_Lock);
    m_ShuttingDown = false;
}

bool _NamedPipeServerThread::Execute()
{
    constexpr int k_PollMilliseconds = 100;
    epoll_event event;
    epoll_wait(m_Events.Get(), &event, 1, m_MustPoll ? k_PollMilliseconds : -1);

    ReceiveAll();
    while (ServeOne()) {}
    return true;
}

/// Edge-triggered: after any event the thread checks every pipe.
void _NamedPipeServerThread::Watch(const _AutoHandle& handle)
{
    epoll_event event{EPOLLIN | EPOLLET, {}};
    epoll_ctl(m_Events.Get(), EPOLL_CTL_ADD, handle.Get(), &event);
}

void _NamedPipeServerThread::WakeUp()
{
    eventfd_write(m_Wake.Get(), 1);
}

void _NamedPipeServerThread::Open(NamedPipeServerThread* server)
{
    server->BeginUsing();
    if (server->IsUsable())
        Watch(server->m_Handle);
}

void _NamedPipeServerThread::ReceiveAll()
{
    std::lock_guard hold(m_Lock);
    m_MustPoll = false;
    for (auto& [server, clients] : m_Servers) {
        if (!server->IsUsable())
            Open(server);
        m_MustPoll |= !server->IsUsable();
        AcceptClients(server, clients);
        for (Client& client : clients)
            Receive(client);
    }
}

void _NamedPipeServerThread::AcceptClients(NamedPipeServerThread* server, list<Client>& clients)
{
    for (int i = 0; i < SOMAXCONN && server->Poll(0); ++i) {
        list<Client> next(1);
        if (!next.front().connection.Accept(server))
            continue;
        Watch(next.front().connection.m_Handle);
        clients.splice(clients.end(), next);
    }
    m_MustPoll |= server->Poll(0); // accept fails if we are out of descriptors
}

void _NamedPipeServerThread::Receive(Client& client)
{
    constexpr int k_MaxRequestSize = 16 * 1024 * 1024;
    constexpr auto k_IdleTimeout = std::chrono::milliseconds(500);

    String& received = client.connection.m_Received;
    const bool wasEmpty = received.Empty();
    char buffer[8192];
    ssize_t count = 0;
    while (received.Length() < k_MaxRequestSize
           && (count = recv(client.connection.m_Handle.Get(), buffer, sizeof buffer, MSG_DONTWAIT))
               > 0) {
        received += std::string_view(buffer, count);
        client.lastByte = Clock::now();
    }
    const bool open = count < 0 && errno == EAGAIN;
    if (wasEmpty && !received.Empty())
        LogDebug("Data available on server pipe: " + client.connection.GetName());

    client.complete =
        !open || (!received.Empty() && Clock::now() - client.lastByte > k_IdleTimeout);
    m_MustPoll |= !received.Empty();
}

/// Returns false if no request is complete.
bool _NamedPipeServerThread::ServeOne()
{
    list<Client> served;
    NamedPipeServerThread::Handler onMessage; // a copy, because it may delete its server
    {
        std::lock_guard hold(m_Lock);
        for (auto& [server, clients] : m_Servers) {
            const auto client = std::find_if(clients.begin(), clients.end(),
                                             [](const Client& each) { return each.complete; });
            if (client == clients.end())
                continue;
            served.splice(served.end(), clients, client);
            onMessage = server->m_OnMessage;
            m_Serving = server;
            break;
        }
    }
    if (served.empty())
        return false;

    Serve(served.front().connection, onMessage);

    std::lock_guard hold(m_Lock);
    m_Serving = nullptr;
    m_Served.notify_all();
    return true;
}

void _NamedPipeServerThread::Serve(NamedPipe& connection,
                                   const NamedPipeServerThread::Handler& onMessage)
{
    _CallEntry here;

    // The client disconnected without sending a request.
    if (connection.m_Received.Empty())
        return;

    LogDebug("Processing message on reader pipe: " + connection.GetName());
    shutdown(connection.m_Handle.Get(), SHUT_RD); // the handler's reads must not block
    if (const auto failure = FailureOf([&] { onMessage(connection); }))
        LogError("Request on pipe " + connection.GetName() + " failed: " + *failure);
}

NamedPipeServerThread::NamedPipeServerThread(const Path& name, Handler onMessage)
    : NamedPipeServer(name),
      m_OnMessage(std::move(onMessage))
{
    LogDebug("Listening to server pipe: " + GetName());
    _NamedPipeServerThread::Get().Add(this);
}

NamedPipeServerThread::~NamedPipeServerThread()
{
    _NamedPipeServerThread::Get().Remove(this);
}

}
