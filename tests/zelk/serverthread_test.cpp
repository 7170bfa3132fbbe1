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

#include "support/print.h"

using namespace testing;
using namespace zelk;

namespace {

const unsigned char* Bytes(const char* text)
{
    return reinterpret_cast<const unsigned char*>(text);
}

/// Answers each "ping" with "pong" and drops whoever sends anything else. "no" is refused when it
/// comes with the connection, "broken" makes the server's own code fail.
class PingServer : public TCPServerThread, public HasSlots<ThreadPolicy::LocalThreaded> {
public:
    explicit PingServer(bool greet = false, unsigned short port = 0)
        : TCPServerThread("PingServer", port),
          m_Greet(greet)
    {
        ExceptionSignal.Connect(this, &PingServer::OnTurnFailed);
    }
    ~PingServer() override
    {
        Signal(0);
        WaitFor();
    }

    IPPeer Address() { return IPPeer("127.0.0.1", LocalPeer().Port()); }

    /// Waits until so many connections have been closed since the server's start.
    bool WaitUntilClosed(int count) const
    {
        while (m_Closed < count) {
            if (!m_ConnectionClosed.Wait(20))
                return false;
        }
        return true;
    }

    Trigger turnFailed;

protected:
    Client NewClient() override
    {
        struct Connection : TCPSocket {
            explicit Connection(PingServer& server) : m_Server(server) {}
            ~Connection() override
            {
                if (!IsUsable())
                    return;
                CeaseUsing();
                ++m_Server.m_Closed;
                m_Server.m_ConnectionClosed.Signal();
            }
            PingServer& m_Server;
        };
        return std::make_shared<Connection>(*this);
    }

    bool AcceptConnection(const Client& client) override
    {
        if (!m_Greet)
            return true;
        const String greeting = Receive(client);
        if (greeting == "broken")
            TransportException::Throw("PingServer", "AcceptConnection", 1, "broken");
        return greeting != "no";
    }

    bool Execute() override
    {
        AnswerClients();
        return TCPServerThread::Execute();
    }

private:
    static String Receive(const Client& client)
    {
        char text[16] = {};
        client->Read(reinterpret_cast<unsigned char*>(text), sizeof text - 1);
        return text;
    }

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
            if (waiting[i].revents)
                Answer(clients[i]);
        }
    }

    void Answer(const Client& client)
    {
        try {
            if (Receive(client) == "ping") {
                client->Write(Bytes("pong"), 4);
                return;
            }
        } catch (const SocketException&) {
            // It has vanished.
        }
        CloseClient(client);
    }

    void OnTurnFailed(Thread*) { turnFailed.Signal(); }

    bool m_Greet;
    std::atomic<int> m_Closed = 0;
    Trigger m_ConnectionClosed;
};

/// What the server answers to a text; empty when it closes the connection.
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

/// Threads go on after failures only while the program runs.
class ServerThread : public Test {
protected:
    void SetUp() override { LibStatic::g_ZelkStarted = true; }
    void TearDown() override { LibStatic::g_ZelkStarted = false; }
};

class ServerWithout : public TransportServerThread {
public:
    ServerWithout() : TransportServerThread(nullptr) {}
    using TransportServerThread::Startup;

private:
    bool AcceptConnection(const Client&) override { return true; }
    Client NewClient() override { return nullptr; }
};

TEST_F(ServerThread, NeedsAServerThatOpens)
{
    EXPECT_THAT(
        [] { ServerWithout().Startup(); },
        Throws<TransportException>(AllOf(Property(&Exception::Error, Err::WrongState),
                                         Property(&Exception::Module, String("ServerThread")),
                                         Property(&Exception::Level, LogLevel::FatalError))));

    TCPSocketServer other;
    other.BeginUsing();
    PingServer server(false, other.LocalPeer().Port());
    server.Start();
    server.WaitFor();
    EXPECT_FALSE(server.IsRunning());
    EXPECT_FALSE(server.IsUsable());
}

TEST_F(ServerThread, LetsItsClassDecideOnEachClient)
{
    PingServer server(true);
    server.Start();
    ASSERT_TRUE(server.WaitForStartup());
    const int descriptor = server.Descriptor();

    EXPECT_EQ(Ask(server.Address(), "no"), "");
    EXPECT_EQ(Ask(server.Address(), "broken"), "");
    TCPSocket client(server.Address());
    client.BeginUsing();
    client.Write(Bytes("yes"), 3);
    EXPECT_FALSE(client.Poll(0.2f)) << "it is kept";
    client.Write(Bytes("ping"), 4);
    EXPECT_TRUE(client.Poll(10));
    EXPECT_EQ(server.Descriptor(), descriptor) << "no client closes the server";

    server.CloseAll();
    unsigned char rest[8];
    EXPECT_EQ(client.Read(rest, sizeof rest), 4);
    EXPECT_EQ(client.Read(rest, sizeof rest), 0);
}

/// While it lives, the process can open only so many descriptors more.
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

TEST_F(ServerThread, GoesOnAfterTooManyOpenFiles)
{
    PingServer server;
    server.Start();
    ASSERT_TRUE(server.WaitForStartup());

    TCPSocket client(server.Address());
    {
        // One is left, for the client.
        const NoDescriptors none(1);
        client.BeginUsing();
        EXPECT_TRUE(server.turnFailed.Wait(10));
    }
    client.Write(Bytes("ping"), 4);
    EXPECT_TRUE(client.Poll(10)) << "it was still in the queue";
}

size_t CountDescriptors()
{
    const std::filesystem::directory_iterator all("/proc/self/fd");
    return std::distance(begin(all), end(all));
}

/// Connects, and does with the connection what no server likes.
std::unique_ptr<TCPSocket> Misbehave(const IPPeer& server, int kind)
{
    auto client = std::make_unique<TCPSocket>(server);
    client->BeginUsing();
    switch (kind % 4) {
    case 0: break; // stalls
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

TEST_F(ServerThread, OutlivesAThousandBadClients)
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
    const size_t descriptors = CountDescriptors();
    const size_t memory = mallinfo2().uordblks;
    rush(1000);
    EXPECT_EQ(CountDescriptors(), descriptors);
    EXPECT_LT(mallinfo2().uordblks, memory + 100'000);
}

}
