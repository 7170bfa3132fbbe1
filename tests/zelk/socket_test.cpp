#include <fcntl.h>
#include <gmock/gmock.h>
#include <zelk/instream.h>
#include <zelk/outstream.h>
#include <zelk/socket.h>

#include <cerrno>
#include <thread>

#include "support/bytes.h"
#include "support/fails.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace testing;
using namespace zelk;

namespace {

using test::Bytes;

/// Returns the loopback address and port of a server in this process.
IPPeer LocalPeerOf(const Socket& server)
{
    return IPPeer("127.0.0.1", server.LocalPeer().Port());
}

/// A server and both ends of a connection to it.
class Connection : public Test {
protected:
    void SetUp() override
    {
        m_Server.BeginUsing();
        m_Client.Peer() = LocalPeerOf(m_Server);
        m_Client.BeginUsing();
        ASSERT_TRUE(m_Server.Serve(&m_Accepted, 5));
    }

    TCPSocketServer m_Server;
    TCPSocket m_Client;
    TCPSocket m_Accepted;
};

TEST_F(Connection, CarriesValuesBothWays)
{
    EXPECT_EQ(m_Accepted.Peer().Port(), m_Client.LocalPeer().Port());
    EXPECT_FALSE(m_Accepted.Poll(0));

    for (auto [from, to] : {std::pair(&m_Client, &m_Accepted), std::pair(&m_Accepted, &m_Client)}) {
        OutStream out;
        out.Attach(from);
        out.Put("hello");
        out.Put(5);
        out.Close();

        EXPECT_TRUE(to->Poll(5));
        InStream in(-1, true);
        in.Attach(to);
        String text;
        int number = 0;
        in.Get(text);
        in.Get(number);
        EXPECT_EQ(text, "hello");
        EXPECT_EQ(number, 5);
    }
}

TEST_F(Connection, DetectsThatThePeerHasClosed)
{
    unsigned char byte;
    EXPECT_EQ(m_Client.Write(Bytes("x"), 0), 0);
    m_Client.Write(Bytes("x"), 1);
    m_Client.CeaseUsing();
    EXPECT_FALSE(m_Client.IsUsable());
    EXPECT_EQ(m_Accepted.Read(&byte, 1), 1) << "data sent before the close must arrive";
    EXPECT_EQ(m_Accepted.Read(&byte, 1), 0);
    EXPECT_THAT(
        [&] {
            for (;;)
                m_Accepted.Write(&byte, 1);
        },
        test::Fails<SocketException>(Err::WriteFailed, "write failed"))
        << "Write must throw instead of raising SIGPIPE";
    EXPECT_THAT(
        [&] { m_Client.Poll(0); },
        test::Fails<SocketException>(Err::BadArgument, "Socket must be open to poll from it"));
}

TEST_F(Connection, WriteTimesOutIfThePeerDoesNotRead)
{
    const std::vector<unsigned char> much(1 << 20);
    m_Client.SetWriteLimit(0.1f);
    EXPECT_THAT(
        [&] {
            for (;;)
                m_Client.Write(much.data(), static_cast<int>(much.size()));
        },
        Throws<SocketException>(Property(&Exception::OSError, ETIMEDOUT)));
}

TEST_F(Connection, ReadTimesOutAndCanBeRetried)
{
    unsigned char byte;
    m_Accepted.SetReadLimit(std::chrono::milliseconds(10));
    EXPECT_THAT([&] { m_Accepted.Read(&byte, 1); },
                Throws<SocketException>(Property(&Exception::OSError, ETIMEDOUT)));

    m_Accepted.SetReadLimit(std::chrono::minutes(1));
    m_Client.Write(Bytes("x"), 1);
    EXPECT_EQ(m_Accepted.Read(&byte, 1), 1);
}

TEST_F(Connection, IsNotInheritedByChildren)
{
    for (const Socket* socket : {static_cast<Socket*>(&m_Server), static_cast<Socket*>(&m_Client),
                                 static_cast<Socket*>(&m_Accepted)})
        EXPECT_TRUE(fcntl(socket->Descriptor(), F_GETFD) & FD_CLOEXEC);
}

TEST(TCPSocket, ReportsWhereItCouldNotConnect)
{
    const auto port = static_cast<unsigned short>(test::FreePort());
    // An address of 0 means this machine.
    TCPSocket socket(IPPeer(0u, port, true));
    try {
        socket.BeginUsing();
        FAIL() << "connected to a closed port";
    } catch (const SocketException& e) {
        EXPECT_EQ(e.Error(), Err::NotOpened);
        EXPECT_EQ(e.OSError(), ECONNREFUSED);
        EXPECT_EQ(e.Message(), "connect failed");
        EXPECT_TRUE(e.Peer() == IPPeer("127.0.0.1", port));
        const String peer = e.Peer().PeerAsString();
        EXPECT_TRUE(e.DisplayAsString().EndsWith("\n\tConnected to: " + peer));
        EXPECT_TRUE(e.DisplayAsHtml().Contains("<tr><td colspan=2>Connected to <b>" + peer
                                               + "</b></td></tr>\r\n"));
    }
    EXPECT_FALSE(socket.IsUsable());
    EXPECT_THAT([] { TCPSocket().BeginUsing(); },
                test::Fails<SocketException>(Err::NotOpened, "Address set to none"));
}

TEST(TCPSocketServer, KeepsItsPort)
{
    TCPSocketServer server;
    server.BeginUsing();
    const unsigned short port = server.LocalPeer().Port();
    EXPECT_NE(port, 0);
    EXPECT_THAT([&] { TCPSocketServer(port).BeginUsing(); }, Throws<SocketException>());
    server.BeginUsing();
    EXPECT_EQ(server.LocalPeer().Port(), port);
}

TEST(UDPSocket, SendsARequestAndReceivesTheReply)
{
    UDPSocketListener server;
    String text = "untouched";
    EXPECT_FALSE(server.Listen(text, 0));
    EXPECT_EQ(text, "untouched");

    UDPSocket client(LocalPeerOf(server));
    EXPECT_THAT([&] { client.ReadString(); },
                test::Fails<SocketException>(Err::WrongState, "Cannot Read until after Sending"));
    EXPECT_EQ(client.WriteString("question"), 8);
    ASSERT_TRUE(server.Listen(text, 5));
    EXPECT_EQ(text, "question");
    server.Reply("answer");
    ASSERT_TRUE(client.WaitForReply(5));
    EXPECT_EQ(client.PeekString(), "answer");
    EXPECT_EQ(client.ReadString(), "answer");
    EXPECT_EQ(client.Peer().Port(), server.LocalPeer().Port());
}

TEST(UDPSocket, HandlesOversizedDatagrams)
{
    UDPSocketListener server;
    String text;
    EXPECT_FALSE(server.Listen(text, 0));
    UDPSocket client(LocalPeerOf(server));

    const String full('x', 1024);
    client.WriteString(full);
    client.WriteString(String("ab\0cd", 5));
    client.WriteString(full + "y");
    client.WriteString("next");
    ASSERT_TRUE(server.Listen(text, 5));
    EXPECT_EQ(text, full);
    ASSERT_TRUE(server.Listen(text, 5));
    EXPECT_EQ(text, "ab");
    ASSERT_TRUE(server.Listen(text, 5)) << "an untrusted peer must not make Listen throw";
    EXPECT_EQ(text, full);
    ASSERT_TRUE(server.Listen(text, 5));
    EXPECT_EQ(text, "next");

    server.Reply("answer");
    EXPECT_THAT([&] { client.ReadString(5); },
                Throws<SocketException>(AllOf(Property(&Exception::Error, Err::ReadFailed),
                                              Property(&Exception::OSError, EMSGSIZE))));
}

TEST(UDPSocketListener, SurvivesAnUnreachableSender)
{
    UDPSocketListener server;
    EXPECT_THAT([&] { server.Reply("x"); },
                test::Fails<SocketException>(Err::BadArgument, "Cannot send datagram to noone"));
    server.Peer() = IPPeer("127.0.0.1", 0);
    EXPECT_THAT([&] { server.SendTo(server.Peer(), "x"); },
                test::Fails<SocketException>(Err::WriteFailed, "sendto failed"));
    server.Reply("x");
}

TEST(UDPSocketListener, FailsIfItsPortIsInUse)
{
    UDPSocketListener first;
    first.BeginUsing();
    UDPSocketListener second(first.LocalPeer().Port());
    String text;
    for (int attempt : {1, 2})
        EXPECT_THAT([&] { return second.Listen(text, 0); },
                    test::Fails<SocketException>(Err::NotOpened, "bind failed"))
            << attempt;
    EXPECT_THAT([&] { first.SendTo(IPPeer(IPAddress::k_None, 5000, true), "x"); },
                test::Fails<SocketException>(Err::BadArgument, "Cannot send datagram to noone"));
}

}
