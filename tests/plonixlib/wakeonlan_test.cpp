#include <gmock/gmock.h>
#include <plonix/engine.h>
#include <plonix/wakeonlan.h>
#include <sys/stat.h>
#include <zelk/platform.h>
#include <zelk/socket.h>

#include <cstring>
#include <thread>

#include "support/files.h"
#include "support/network.h"
#include "support/print.h"
#include "support/sandbox.h"
#include "support/slownames.h"

using namespace plonix;
using namespace std::chrono_literals;
using namespace testing;

namespace {

class WakeOnLanTest : public Test {
protected:
    WakeOnLanTest()
    {
        m_Engine.SetID(UID::Full);
        m_Engine.SetName("node");
        m_Engine.Set(p_MAC, "001A2B3C4D5E");
    }

    /// Returns the arguments that the wake command receives, each followed by '|'.
    std::string WakeWith(const String& arguments) const
    {
        const String fifo = test::Folder() + "/wake";
        mkfifo(fifo.c_str(), 0600);
        Platform::TempEnvMap environment;
        environment.Set("PLONIX_WAKE_COMMAND",
                        R"(sh -c "printf '%s|' \"$@\" > \"$0\"" ")" + fifo + "\" " + arguments);
        m_Engine.SendMagicPacket();
        return test::Content(fifo.c_str());
    }

    Engine m_Engine;
};

}

TEST_F(WakeOnLanTest, PacketRepeatsOnlyAValidAddress)
{
    vector<unsigned char> expected(6, 0xFF);
    for (int copy = 0; copy < 16; ++copy)
        expected.insert(expected.end(), {0x00, 0x1A, 0x2B, 0x3C, 0x4D, 0x5E});
    EXPECT_THAT(m_Engine.MagicPacket(), ElementsAreArray(expected));

    m_Engine.Set(p_MAC, "00-1A-2B-3C-4D-5E");
    std::fill(expected.begin() + 6, expected.end(), 0);
    EXPECT_THAT(m_Engine.MagicPacket(), ElementsAreArray(expected));
}

TEST_F(WakeOnLanTest, ReachesTheEnginesNetworksAlthoughOneSendFails)
{
    std::jthread([&] {
        if (!test::EnterPrivateNetwork())
            GTEST_SKIP() << "needs permission to create a network namespace";
        UDPSocketListener listener(7);
        listener.BeginUsing();
        Platform::TempEnvMap environment;
        environment.Set("PLONIX_WAKE_PORT", "65543");
        m_Engine.Set(p_LastIP, "127.1.2.3:80");

        m_Engine.SendMagicPacket();

        // 255.255.255.255 is unreachable here, which leaves five passes over three networks.
        for (int count = 0; count < 15; ++count) {
            Engine::WakePacket packet{};
            ASSERT_TRUE(listener.Listen(packet.data(), packet.size(), 30s)) << count;
            EXPECT_EQ(packet, m_Engine.MagicPacket());
        }
    });
}

TEST_F(WakeOnLanTest, SubstitutesIntoTheCommand)
{
    const struct {
        const char* lastIP;
        const char* arguments;
        const char* expected;
    } cases[] = {
        {"", "$(engine)/$(Engine.Name) $(ENGINE.ID)",
         "node/node|ffffffff-ffff-ffff-ffff-ffffffffffff|"},
        {"", "$(MACAddress) $(MACAddress:) $(MACAddress:.)",
         "00-1a-2b-3c-4d-5e|001a2b3c4d5e|00.1a.2b.3c.4d.5e|"},
        {"", "$(Other) $(a$(Name)) $(Name", "$(Other)|$(anode)|$(Name|"},
        {"", "$(IP) $(Broadcast:C) a$(Broadcast b", "node|255.255.255.255|a|"},
        {"slow-10.1.2.3:80", "$(IP) $(Broadcast:C)", "node|255.255.255.255|"},
        {"10.1.2.3:80", "$(IP) $(Broadcast) $(Broadcast:a)",
         "10.1.2.3|255.255.255.255|10.255.255.255|"},
        {"10.1.2.3:80", "$(Broadcast:B) $(Broadcast:C)", "10.1.255.255|10.1.2.255|"},
        {"10.1.2.3:80", "$(Broadcast:255.255.252.0) $(Broadcast:C b", "10.1.3.255|"},
    };
    for (const auto& [lastIP, arguments, expected] : cases) {
        m_Engine.Set(p_LastIP, lastIP);
        EXPECT_EQ(WakeWith(arguments), expected);
    }
}

TEST_F(WakeOnLanTest, ANameCannotAddArgumentsOrReferences)
{
    m_Engine.SetName("a \" -b $(ID) $(Broadcast");
    EXPECT_EQ(WakeWith("\"$(Name)\" last"), "a \" -b $(ID) $(Broadcast|last|");
}

TEST_F(WakeOnLanTest, ReportsIfNothingWasSent)
{
    std::jthread([&] {
        if (!test::EnterPrivateNetwork())
            GTEST_SKIP() << "needs permission to create a network namespace";
        EXPECT_FALSE(TryToWake(m_Engine)) << "no network is reachable";
        m_Engine.Set(p_LastIP, "127.1.2.3:80");
        EXPECT_TRUE(TryToWake(m_Engine));
    });
    Platform::TempEnvMap environment;
    environment.Set("PLONIX_WAKE_COMMAND", "true");
    EXPECT_TRUE(TryToWake(m_Engine));
}

TEST_F(WakeOnLanTest, ACommandThatCannotStartIsOnlyLogged)
{
    for (const char* command : {"/no/such/program", "$(Broadcast"}) {
        Platform::TempEnvMap environment;
        environment.Set("PLONIX_WAKE_COMMAND", command);
        EXPECT_FALSE(TryToWake(m_Engine)) << command;
    }
}
