#include <gmock/gmock.h>
#include <malloc.h>
#include <poll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>
#include <zelk/serverthread.h>
#include <zelk/trigger.h>

#include <atomic>
#include <filesystem>
#include <memory>
#include <thread>

#include "support/bytes.h"
#include "support/print.h"

using namespace testing;
using namespace zelk;

namespace {

using test::Bytes;

/// Answers "ping" with "pong". "more" makes it read again, "broken" makes it throw, and anything
/// else closes the connection.
class PingServer : public TCPServerThread, public HasSlots<ThreadPolicy::LocalThreaded> {
public:
    /// `firstDataTimeout` is how many seconds it waits for a new client to send something.
    explicit PingServer(float firstDataTimeout = 0, unsigned short port = 0)
        : TCPServerThread("PingServer", port),
          m_FirstDataTimeout(firstDataTimeout)
    {
        ExceptionSignal.Connect(this, &PingServer::OnIterationFailed);
    }
    ~PingServer() override
    {
        Signal(0);
        WaitFor();
    }

    IPPeer Address() { return IPPeer("127.0.0.1", LocalPeer().Port()); }

    /// Waits until `count` connections have been closed in total. Returns false on timeout.
    bool WaitUntilClosed(int count) const
    {
        while (m_Closed < count) {
            if (!m_ConnectionClosed.Wait(20))
                return false;
        }
        return true;
    }

    using TCPServerThread::Clients;

    Trigger iterationFailed;

protected:
    Client NewClient() override
    {
        struct Connection : TCPSocket {
            explicit Connection(PingServer& server) : m_Server(server) {}
            ~Connection() override
            {
                if (!m_Accepted)
                    return;
                CeaseUsing();
                ++m_Server.m_Closed;
                m_Server.m_ConnectionClosed.Signal();
            }
            bool Accept(Stream::Transport* server) override
            {
                return m_Accepted = TCPSocket::Accept(server);
            }
            PingServer& m_Server;
            bool m_Accepted = false;
        };
        return std::make_shared<Connection>(*this);
    }

    bool AcceptConnection(const Client& client) override
    {
        return client->Poll(m_FirstDataTimeout) && Answer(client);
    }

    bool Execute() override
    {
        AnswerClients();
        return TCPServerThread::Execute();
    }

private:
    void AnswerClients()
    {
        const vector<Client> clients = Clients();
        if (clients.empty())
            return;
        vector<pollfd> waiting;
        for (const Client& client : clients)
            waiting.push_back({static_cast<Socket&>(*client).Descriptor(), POLLIN, 0});
        poll(waiting.data(), waiting.size(), 0);
        for (size_t i = 0; i < clients.size(); ++i) {
            if (waiting[i].revents && !IsServed(clients[i]))
                CloseClient(clients[i]);
        }
    }

    static bool IsServed(const Client& client)
    {
        try {
            return Answer(client);
        } catch (const SocketException&) {
            return false; // the connection was reset
        }
    }

    /// Returns false if the client should be dropped.
    static bool Answer(const Client& client)
    {
        char text[16] = {};
        client->Read(reinterpret_cast<unsigned char*>(text), sizeof text - 1);
        if (String(text) == "more")
            return Answer(client);
        if (String(text) == "broken")
            TransportException::Throw("PingServer", "Answer", 1, text);
        return String(text) == "ping" && client->Write(Bytes("pong"), 4) == 4;
    }

    void OnIterationFailed(Thread*) { iterationFailed.Signal(); }

    float m_FirstDataTimeout;
    std::atomic<int> m_Closed = 0;
    Trigger m_ConnectionClosed;
};

/// Returns the server's reply, or an empty string if it closes the connection.
String Ask(const IPPeer& server, const char* text)
{
    TCPSocket client(server);
    client.BeginUsing();
    client.Write(Bytes(text), static_cast<int>(strlen(text)));
    EXPECT_TRUE(client.Poll(10));
    char answer[16] = {};
    client.Read(reinterpret_cast<unsigned char*>(answer), sizeof answer - 1);
    return answer;
}

/// Threads continue after an exception only between program startup and cleanup.
class ServerThread : public Test {
protected:
    void SetUp() override { LibStatic::g_ZelkStarted = true; }
    void TearDown() override { LibStatic::g_ZelkStarted = false; }
};

class ThreadWithoutServer : public TransportServerThread {
public:
    ThreadWithoutServer() : TransportServerThread(nullptr) {}
    using TransportServerThread::Startup;

private:
    bool AcceptConnection(const Client&) override { return true; }
    Client NewClient() override { return nullptr; }
};

TEST_F(ServerThread, FailsToStartWithoutAUsableServer)
{
    EXPECT_THAT(
        [] { ThreadWithoutServer().Startup(); },
        Throws<TransportException>(AllOf(Property(&Exception::Error, Err::WrongState),
                                         Property(&Exception::Module, String("ServerThread")),
                                         Property(&Exception::Level, LogLevel::FatalError))));

    TCPSocketServer other;
    other.BeginUsing();
    PingServer server(0, other.LocalPeer().Port());
    server.Start();
    server.WaitFor();
    EXPECT_FALSE(server.IsRunning());
    EXPECT_FALSE(server.IsUsable());
}

TEST_F(ServerThread, KeepsOnlyTheClientsThatAreAccepted)
{
    PingServer server(30);
    server.Start();
    ASSERT_TRUE(server.WaitForStartup());
    const int descriptor = server.Descriptor();

    TCPSocket silent(server.Address());
    silent.BeginUsing();
    EXPECT_EQ(Ask(server.Address(), "no"), "");
    EXPECT_EQ(Ask(server.Address(), "broken"), "");
    TCPSocket client(server.Address());
    client.BeginUsing();
    unsigned char answer[8];
    for (int question = 0; question < 2; ++question) {
        client.Write(Bytes("ping"), 4);
        ASSERT_TRUE(client.Poll(10)) << "the client was dropped, or blocked by the silent one";
        EXPECT_EQ(client.Read(answer, sizeof answer), 4);
    }
    EXPECT_EQ(server.Descriptor(), descriptor) << "a client made the server reopen its socket";

    server.CloseAll();
    EXPECT_EQ(client.Read(answer, sizeof answer), 0);
}

TEST_F(ServerThread, DropsAClientThatStallsInAcceptConnection)
{
    PingServer server(30);
    server.Start();
    ASSERT_TRUE(server.WaitForStartup());

    TCPSocket stalled(server.Address());
    stalled.BeginUsing();
    stalled.Write(Bytes("more"), 4);
    ASSERT_TRUE(server.WaitUntilClosed(1));

    TCPSocket client(server.Address());
    client.BeginUsing();
    client.Write(Bytes("ping"), 4);
    while (server.Clients().empty())
        std::this_thread::yield();
    EXPECT_TRUE(static_cast<Socket&>(*server.Clients().front()).ReadLimit().IsInfinite())
        << "an accepted client may be idle";
}

/// Uses up all but `left` of the process's descriptors for the lifetime of the object.
class NoDescriptors {
public:
    explicit NoDescriptors(int left)
    {
        getrlimit(RLIMIT_NOFILE, &m_Before);
        const rlimit limit{100, m_Before.rlim_max};
        setrlimit(RLIMIT_NOFILE, &limit);
        for (int taken; (taken = dup(0)) >= 0;)
            m_Taken.push_back(taken);
        for (; left > 0; --left)
            Free();
    }
    ~NoDescriptors()
    {
        while (!m_Taken.empty())
            Free();
        setrlimit(RLIMIT_NOFILE, &m_Before);
    }

private:
    void Free()
    {
        close(m_Taken.back());
        m_Taken.pop_back();
    }

    rlimit m_Before;
    std::vector<int> m_Taken;
};

TEST_F(ServerThread, RecoversFromTooManyOpenFiles)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The sanitizer needs descriptors itself";
#endif

    PingServer server;
    server.Start();
    ASSERT_TRUE(server.WaitForStartup());

    TCPSocket client(server.Address());
    {
        // Leave one descriptor for the client.
        const NoDescriptors none(1);
        client.BeginUsing();
        client.Write(Bytes("ping"), 4);
        EXPECT_TRUE(server.iterationFailed.Wait(10));
    }
    EXPECT_TRUE(client.Poll(10)) << "the client must be served from the backlog";
}

size_t CountOpenDescriptors()
{
    const std::filesystem::directory_iterator all("/proc/self/fd");
    return std::distance(begin(all), end(all));
}

/// Connects and then stalls, sends garbage, disconnects or resets, depending on `kind`.
std::unique_ptr<TCPSocket> Misbehave(const IPPeer& server, int kind)
{
    auto client = std::make_unique<TCPSocket>(server);
    client->BeginUsing();
    switch (kind % 5) {
    case 0: break; // stalls
    case 4: client->Write(Bytes("ping"), 4); break; // stalls later
    case 1: client->Write(Bytes("garbage"), 7); break;
    case 2: client->CeaseUsing(); break;
    case 3:
        client->Write(Bytes("pi"), 2);
        const linger reset{1, 0};
        setsockopt(client->Descriptor(), SOL_SOCKET, SO_LINGER, &reset, sizeof reset);
        client->Abort();
        break;
    }
    return client;
}

TEST_F(ServerThread, SurvivesAThousandMisbehavingClients)
{
    PingServer server;
    server.Start();
    ASSERT_TRUE(server.WaitForStartup());
    const IPPeer address = server.Address();

    int connected = 0;
    const auto rush = [&](int count) {
        std::vector<std::unique_ptr<TCPSocket>> clients;
        for (int i = 0; i < count; ++i) {
            clients.push_back(Misbehave(address, i));
            ++connected;
            if (i % 50 == 0) {
                EXPECT_EQ(Ask(address, "ping"), "pong") << "after " << i << " others";
                ++connected;
            }
        }
        clients.clear();
        EXPECT_TRUE(server.WaitUntilClosed(connected));
    };

    rush(10);
    const size_t descriptors = CountOpenDescriptors();
    const size_t memory = mallinfo2().uordblks;
    rush(1000);
    EXPECT_EQ(CountOpenDescriptors(), descriptors);
    EXPECT_LT(mallinfo2().uordblks, memory + 100'000);
}

}
