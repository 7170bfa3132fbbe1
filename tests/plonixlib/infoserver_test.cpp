#include <gmock/gmock.h>

#include <future>

#include <plonix/appevents.h>
#include <plonix/infoclient.h>
#include <plonix/infoserver.h>

#include "support/application.h"
#include "support/bytes.h"
#include "support/eventually.h"
#include "support/slownames.h"
#include "support/threads.h"

namespace {

using namespace plonix;
using namespace std::chrono_literals;

/// Starts the server and returns its address.
IPPeer StartInfoServer(InfoServer& server)
{
    std::promise<unsigned short> port;
    Receiver receiver;
    InfoServerStartedEvt::AddHandler(&receiver, [&](InfoServerStartedEvt& event) {
        port.set_value(event.server->LocalPeer().Port());
    });
    server.Start();
    return IPPeer("127.0.0.1", port.get_future().get());
}

TEST(StatusService, EveryServerAnswersAnyDatagram)
{
    InfoServer servers[2];
    for (InfoServer& server : servers) {
        UDPSocket asker(StartInfoServer(server));
        asker.WriteString(std::string(5000, 'x'));
        ASSERT_TRUE(asker.WaitForReply(2min));

        const std::string answer = asker.ReadString();
        EXPECT_EQ(answer.size(), 18u);
        EXPECT_EQ(answer.substr(0, 9),
                  test::Fields(true, Platform::GetTotalPhysicalMemory(),
                               Platform::GetTotalVirtualMemory()));
    }
}

TEST(StatusService, TheClientKeepsOnlyValidAnswers)
{
    InfoClient client;
    EXPECT_FALSE(client.Receive(2min)) << "it has no server";

    UDPSocketListener server;
    server.BeginUsing();
    client.ConnectTo(IPPeer("127.0.0.1", server.LocalPeer().Port()));
    const auto receive = [&](const std::string& answer) {
        std::atomic<bool> asked = false;
        auto received = std::async(std::launch::async, [&] {
            // After a failure, it does not ask for a second.
            bool isValid = false;
            do
                isValid = client.Receive(2min);
            while (!asked);
            return isValid;
        });
        String request;
        EXPECT_TRUE(server.Listen(request, 2min));
        EXPECT_EQ(request, "GET");
        asked = true;
        server.Reply(answer);
        return received.get();
    };

    const std::string valid = test::Fields(true, 1u, 2u, 3u, 4u, '\5');
    for (const std::string& invalid : {'\0' + valid.substr(1), valid.substr(0, 17), valid + "x"}) {
        EXPECT_FALSE(receive(invalid));
        EXPECT_EQ(client.TotalPhysicalMemoryMB(), 0u);
    }
    ASSERT_TRUE(receive(valid));
    EXPECT_THAT(std::tuple(client.TotalPhysicalMemoryMB(), client.TotalVirtualMemoryMB(),
                           client.AvailPhysicalMemoryMB(), client.AvailVirtualMemoryMB(),
                           client.CPU()),
                testing::FieldsAre(1u, 2u, 3u, 4u, 5));
}

TEST(StatusService, AClientThatNeverWaitsGetsItsAnswerInALaterCall)
{
    InfoServer server;
    InfoClient client(StartInfoServer(server));
    EXPECT_TRUE(test::Eventually([&] { return client.Receive(0ms); }));
    EXPECT_GT(client.TotalPhysicalMemoryMB(), 0u);
}

TEST(StatusService, AClientThatNeverWaitsDoesNotWaitForANameServer)
{
    InfoClient client(IPPeer("slow-10.1.2.3", 5000));
    for (int i = 0; i < 100; ++i)
        EXPECT_FALSE(client.Receive(0ms));
}

TEST(StatusService, AStopEndsThePauseAfterAnError)
{
    // Only a started application lets a thread continue after an exception.
    CommandLine commandLine("program");
    ASSERT_TRUE(Application::GetApplication()->Startup(commandLine));

    UDPSocketListener occupant;
    occupant.BeginUsing();
    InfoServer server(occupant.LocalPeer().Port());
    server.Start();
    while (test::Logged().find("Will restart in 60 seconds") == std::string::npos)
        std::this_thread::yield();
    test::WaitUntilAsleep(server.ThreadID());

    const auto start = std::chrono::steady_clock::now();
    server.Signal(0);
    server.WaitFor();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 30s);
}

}
