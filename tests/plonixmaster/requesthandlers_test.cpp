#include <sys/stat.h>

#include <plonix/filemessages.h>
#include <plonix/machinemessages.h>
#include <support/application.h>
#include <support/files.h>
#include <zelk/instream.h>
#include <zelk/socket.h>

#include "testfarm.h"

namespace test {
namespace {

class RequestHandlers : public testing::Test {
protected:
    void RequestFile(const Client& sender, const UID& holder, unsigned short port)
    {
        const auto request = FileRequestMsg::Create();
        request->m_Owner = holder;
        request->m_Peer = IPPeer("127.0.0.1", port);
        farm.Receive(sender, request);
    }

    void Execute(const set<UID>& nodes, const String& command)
    {
        const auto message = ExecuteCommandMsg::Create();
        message->m_IDs = nodes;
        message->m_Command = command;
        farm.Receive(client, message);
    }

    TestFarm farm;
    const Client client = farm.host.AddClient("Client");
    const Client engine = farm.host.AddClient("Engine", k_EngineClient);
};

TEST_F(RequestHandlers, ForwardsAFileRequestWithTheAddressThatTheMasterSees)
{
    client->m_Address = IPAddress("127.0.0.7");
    RequestFile(client, engine->ID(), 5000);
    RequestFile(nullptr, engine->ID(), 5001);

    const auto forwarded = farm.host.Take<FileRequestMsg>(engine);
    ASSERT_EQ(forwarded.size(), 2u);
    EXPECT_EQ(forwarded[0]->m_Peer.AddressAsString(), "127.0.0.7");
    EXPECT_EQ(forwarded[0]->m_Peer.Port(), 5000);
    EXPECT_EQ(forwarded[1]->m_Peer.AddressAsString(), "127.0.0.1");
}

TEST_F(RequestHandlers, TellsTheRequesterThatTheOwnerIsNotConnected)
{
    TCPSocketServer server;
    server.BeginUsing();
    RequestFile(nullptr, UID(true), server.LocalPeer().Port());

    TCPSocket connection;
    ASSERT_TRUE(server.Serve(&connection, std::chrono::seconds(60)));
    InStream in;
    in.Attach(&connection);
    int status = 0;
    in.Get(status);
    EXPECT_EQ(status, -1);
    EXPECT_TRUE(in.EndOfFile());
}

TEST_F(RequestHandlers, RunsACommandOnEachNamedNodeOnly)
{
    const Path pipe = farm.directory / "pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    Execute({UID::Null}, "sh -c \"echo ran > " + pipe + "\"");
    EXPECT_EQ(Content(pipe.c_str()), "ran\n");

    Execute({UID::Null, UID(true), engine->ID()}, "/no/such/program");
    EXPECT_EQ(farm.host.Take<ExecuteCommandMsg>(engine).at(0)->m_IDs, set<UID>{engine->ID()});
    EXPECT_THAT(farm.host.Take(client), testing::IsEmpty());
}

}
}
