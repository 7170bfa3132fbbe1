#include <plonix/communicationoptions.h>
#include <plonix/keys.h>
#include <plonixlib/rawpeer.h>
#include <support/eventually.h>
#include <support/network.h>
#include <support/threads.h>
#include <zelk/platform.h>

#include "messenger/client/clientthread.h"
#include "messenger/master/masterthread.h"
#include "messenger/transport/zmqsocket.h"
#include "mirror/recentlymirrored.h"
#include "role/datagramlistenerthread.h"
#include "testfarm.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::UnorderedElementsAre;

const IPAddress k_Searcher("10.0.0.7");

/// A primary that has just searched for a second one. The test answers through `network`.
struct SearchingPrimary {
    explicit SearchingPrimary(SplitCheck::TimePoint now) : now(now)
    {
        network.BeginUsing();
        check.Poll(now);
        EXPECT_TRUE(network.Listen(request, 60s));
    }

    bool Resigns()
    {
        return Eventually([&] {
            check.Poll(now);
            return host.resignationRequested.load();
        });
    }

    const SplitCheck::TimePoint now;
    UDPSocketListener network{6870};
    RecordingHost host;
    SplitCheck check{host, 6870};
    String request;
};

/// Connected to this master from another machine, since the given time.
class ConnectedWorker {
public:
    explicit ConnectedWorker(TimePoint since)
    {
        m_Client->m_ID = UID(true);
        m_Client->m_ClientType = k_EngineClient;
        const KeyPair keys = GenerateKeyPair();
        auto socket = std::make_unique<SendSocket>("inproc://nobody", keys, keys.publicKey);
        Table().Insert(std::make_shared<ClientLink>(m_Client, std::move(socket)), since);
    }
    ~ConnectedWorker() { Table().Erase(*m_Client); }

private:
    static ClientTable& Table() { return MasterThread::Instance().Hub().Table(); }

    const std::shared_ptr<ClientConnectMsg> m_Client = CreateMessage<ClientConnectMsg>();
};

class Discovery : public testing::Test {
protected:
    Discovery() { PlonixApp::GetOptions().ClearAll(); }

    String Ask(unsigned short fromPort, int type = k_OrdinaryClient, const char* name = "node")
    {
        return m_Responder.Answer({k_PlonixVersion, type, name}, IPPeer("127.0.0.1", fromPort),
                                  m_Now);
    }

    /// Runs a test in a network that has only the loopback interface, with the farm's keys.
    void InPrivateNetwork(const std::function<void()>& test) const
    {
        Elsewhere([&] {
            if (!EnterPrivateNetwork())
                GTEST_SKIP() << "Creating a network namespace is not permitted";
            SaveKeyPair({m_Keys.publicKey, m_Keys.secretKey}, Folder());
            File::SetAltPaths({Folder()});
            // ZeroMQ's threads must start inside the new network, and end with it.
            ReleaseZmqContext();
            test();
            ReleaseZmqContext();
        });
    }

    const raw::Keys m_Keys;
    LocateResponder m_Responder{{}};
    LocateResponder::TimePoint m_Now = std::chrono::steady_clock::now();
};

TEST_F(Discovery, AnswersEachSenderOnceASecondAndAtMost21)
{
    MasterAvailableMsg answer;
    answer.Unpack(Ask(1));
    EXPECT_EQ(answer.m_MachineID, Platform::GetUniqueSystemID());
    EXPECT_EQ(Ask(1), "");

    for (unsigned short port = 2; port <= 21; ++port)
        EXPECT_NE(Ask(port), "") << port;
    EXPECT_EQ(Ask(22), "");
    EXPECT_NE(Ask(23, k_MasterClient), "") << "masters are not lost among the workers";

    m_Now += 1001ms;
    EXPECT_NE(Ask(1), "");
}

TEST_F(Discovery, TellsUnwantedMirrorsToShutDown)
{
    PlonixApp::GetOptions().SetValue("Distribution", "AllowMirrors", "no");
    PlonixApp::GetOptions().SetValue("Distribution", "ExceptMirrors", "x, ,, Spare, ");

    EXPECT_EQ(Ask(1, k_MasterClient), "SHUTDOWN");
    EXPECT_NO_THROW(MasterAvailableMsg().Unpack(Ask(2, k_MasterClient, "sPARE02")));
    EXPECT_NO_THROW(MasterAvailableMsg().Unpack(Ask(3, k_EngineClient)));
    m_Now += 299s;
    EXPECT_EQ(Ask(1, k_MasterClient), "");
    m_Now += 2s;
    EXPECT_EQ(Ask(1, k_MasterClient), "SHUTDOWN");
}

TEST_F(Discovery, RemembersTheTenLatestPrimaries)
{
    const UID stored(true);
    PlonixApp::GetOptions().SetValue(o_Communication, "RecentlyMirrored",
                                     "junk, " + stored.ToString());
    vector<UID> expected = {stored};
    for (int i = 0; i < 12; ++i) {
        EXPECT_EQ(RecentlyMirrored::Get(), expected);
        expected.insert(expected.begin(), UID(true));
        expected.resize(std::min<size_t>(expected.size(), 10));
        RecentlyMirrored::Add(expected.front());
    }
}

TEST_F(Discovery, ExactlyOneOfTwoPrimariesResigns)
{
    const UID low("00000000-0000-0000-0000-000000000001");
    const UID high("00000000-0000-0000-0000-000000000002");
    struct Master {
        UID id;
        size_t timesMirroredTheOther;
        int started;
        std::optional<bool> hasWorkers{};
    };
    const struct {
        const char* reason;
        Master stays, resigns;
    } cases[] = {
        {"only one has mirrored", {high, 0, 2}, {low, 1, 1}},
        {"one has mirrored more often", {high, 1, 2}, {low, 2, 1}},
        {"both have mirrored equally often", {low, 2, 2}, {high, 2, 1}},
        {"one is older", {high, 0, 1}, {low, 0, 2}},
        {"they started together", {low, 0, 1}, {high, 0, 1}},
        {"they share a machine", {low, 1, 1}, {low, 1, 2}},
        {"only one has workers", {high, 1, 2, true}, {low, 0, 1, false}},
        {"both have workers", {high, 0, 2, true}, {low, 1, 1, true}},
        {"neither has workers", {high, 0, 2, false}, {low, 1, 1, false}},
        {"one is too old to say", {high, 0, 2}, {low, 1, 1, true}},
    };

    const auto describe = [](const Master& master, const Master& other) {
        return MasterAvailableMsg{"",
                                  "",
                                  master.id,
                                  vector<UID>(master.timesMirroredTheOther, other.id),
                                  Time(master.started),
                                  master.hasWorkers};
    };
    for (const auto& [reason, stays, resigns] : cases) {
        const auto a = describe(stays, resigns), b = describe(resigns, stays);
        EXPECT_FALSE(ThisMasterShouldResign(a, b)) << reason;
        EXPECT_TRUE(ThisMasterShouldResign(b, a)) << reason;
    }
}

TEST_F(Discovery, WorkersCountOnceTheyStayAndSoonerAfterATakeover)
{
    const struct {
        Takeover takeover;
        std::chrono::seconds connectedFor;
        bool count;
    } cases[] = {
        {{}, 9s, false},
        {{}, 10s, true},
        {m_Now, 0s, false}, // the network may have returned
        {m_Now, 2s, true},
    };
    for (const auto& [takeover, connectedFor, count] : cases) {
        const ConnectedWorker worker(m_Now - connectedFor);
        EXPECT_EQ(DescribeThisMaster(takeover, m_Now).m_HasWorkers, count);
    }
}

TEST_F(Discovery, TheListenerSurvivesJunkAndAnswersAMasterWithItsOwnName)
{
    InPrivateNetwork([this] {
        ASSERT_TRUE(AddDefaultRoute());
        const ConnectedWorker worker(m_Now - 2s);
        RecordingHost host;
        const DatagramListenerThread listener(host, 6870, /*takeover=*/m_Now);
        OtherMachine other("10.0.0.7");
        const String name = Application::GetMachineName();
        ASSERT_TRUE(Eventually([&] {
            const IPPeer master("10.0.0.1", 6870);
            other.SendTo(master, "junk");
            other.SendTo(master, LocateMasterMsg{k_PlonixVersion, k_MasterClient, name}.Pack());
            return other.WaitForReply(50ms);
        }));

        MasterAvailableMsg answer;
        answer.Unpack(other.ReadString());
        EXPECT_EQ(answer.m_StartTime, ProgramStartTime());
        EXPECT_EQ(answer.m_HasWorkers, true) << "it has taken over";
        EXPECT_FALSE(host.resignationRequested);
    });
}

TEST_F(Discovery, RequestsDoNotPutOffTheSearchForASecondPrimary)
{
    InPrivateNetwork([this] {
        UDPSocketListener network(6870);
        network.BeginUsing();
        RecordingHost host;
        SplitCheck check(host, 6870);
        for (int searches = 0; searches < 3; ++searches) {
            String request;
            for (int seconds = 0; seconds < 100 && request.Empty(); ++seconds) {
                m_Now += 1s;
                check.Hasten(m_Now, SplitCheck::Searcher::Master, k_Searcher);
                check.Poll(m_Now);
                std::ignore = network.Listen(request, 20ms);
            }
            EXPECT_FALSE(request.Empty()) << "search " << searches;
        }
    });
}

TEST_F(Discovery, APrimarySearchesSoonAfterAnotherProgramHasSearched)
{
    InPrivateNetwork([this] {
        UDPSocketListener network(6870);
        network.BeginUsing();
        RecordingHost host;
        SplitCheck check(host, 6870);
        const auto start = m_Now;
        const auto nextSearch = [&] {
            String request;
            while (m_Now < start + 5s && !network.Listen(request, 20ms))
                check.Poll(m_Now += 10ms);
            return m_Now - start;
        };
        nextSearch();

        check.Hasten(start, SplitCheck::Searcher::Master, k_Searcher);
        const auto first = nextSearch();
        EXPECT_GE(first, 250ms) << "the other one may not be ready yet";
        EXPECT_LT(first, 5s);
        check.Hasten(m_Now, SplitCheck::Searcher::Master, k_Searcher);
        const auto second = nextSearch();
        EXPECT_GE(second, 1250ms) << "it searches at most once a second";
        EXPECT_LT(second, 5s);
    });
}

TEST_F(Discovery, APrimaryWithoutWorkersSearchesAtLeastEveryFiveSeconds)
{
    InPrivateNetwork([this] {
        PlonixApp::GetOptions().SetValue(o_Communication, o_LocateMasterTimeout, "0");
        for (const auto& [longest, interval] : {std::pair("60", 5s), std::pair("2", 2s)}) {
            PlonixApp::GetOptions().SetValue(o_Communication, "CheckForSplitNetwork", longest);
            SearchingPrimary primary(m_Now);
            for (int search = 2; search < 6; ++search) {
                ASSERT_TRUE(Eventually([&] {
                    primary.check.Poll(m_Now);
                    return !primary.check.IsSearching();
                }));
                primary.check.Poll(m_Now += interval);
                EXPECT_TRUE(primary.network.Listen(primary.request, 0ms)) << "search " << search;
            }
        }
    });
}

TEST_F(Discovery, ASecondPrimaryInAnotherSubnetIsAskedAtItsAddress)
{
    InPrivateNetwork([this] {
        // No broadcast reaches this port.
        UDPSocketListener other(6999);
        other.BeginUsing();
        const raw::Master master(6999, m_Keys);
        PlonixApp::GetOptions().SetValue(o_Communication, o_Master,
                                         "nobody.invalid 127.0.0.1:6999");
        RecordingHost host;
        SplitCheck check(host, 6870);
        String request;
        ASSERT_TRUE(Eventually([&] {
            check.Poll(m_Now);
            return other.Listen(request, 20ms);
        }));

        MasterAvailableMsg answer = DescribeThisMaster({}, m_Now);
        answer.m_StartTime -= 1s;
        other.Reply(answer.Pack());
        EXPECT_TRUE(Eventually([&] {
            check.Poll(m_Now);
            return host.resignationRequested.load();
        }));
    });
}

TEST_F(Discovery, APrimarySearchesWithoutTheDefaultRouteUnlessItHasJustTakenOver)
{
    InPrivateNetwork([this] {
        ASSERT_TRUE(AddDefaultRoute());
        UDPSocketListener network(6870);
        network.BeginUsing();
        RecordingHost host;
        const auto findSenders = [&](std::optional<SplitCheck::TimePoint> takeover) {
            SplitCheck(host, 6870, takeover).Poll(m_Now);
            set<String> senders;
            for (String request; network.Listen(request, 0ms);)
                senders.insert(network.Peer().AddressAsString());
            return senders;
        };
        EXPECT_THAT(findSenders({}), UnorderedElementsAre("10.0.0.1", "127.0.0.1"));
        EXPECT_THAT(findSenders(m_Now - 14s), UnorderedElementsAre("10.0.0.1"));
        EXPECT_THAT(findSenders(m_Now - 15s), UnorderedElementsAre("10.0.0.1", "127.0.0.1"));
    });
}

TEST_F(Discovery, AfterATakeoverOnlyWorkersMatterOnOtherNetworks)
{
    InPrivateNetwork([this] {
        ASSERT_TRUE(AddDefaultRoute());
        const raw::Master master(6870, m_Keys);
        UDPSocketListener network(6870);
        network.BeginUsing();
        RecordingHost host;
        SplitCheck check(host, 6870, m_Now - 15s);
        check.Poll(m_Now);
        for (String request; network.Peer().AddressAsString() != "127.0.0.1";)
            ASSERT_TRUE(network.Listen(request, 60s));

        MasterAvailableMsg older = DescribeThisMaster({}, m_Now);
        older.m_StartTime -= 1s;
        for (const bool hasWorkers : {false, true}) {
            older.m_MachineName = hasWorkers ? "busy" : "lost";
            older.m_HasWorkers = hasWorkers;
            network.Reply(older.Pack());
        }
        EXPECT_TRUE(Eventually([&] {
            check.Poll(m_Now);
            return host.resignationRequested.load();
        }));
        EXPECT_THAT(Logged(), Not(HasSubstr("secondary Master on this network: lost")));
    });
}

TEST_F(Discovery, APrimaryResignsOnlyForAnOlderOneThatHasItsKeys)
{
    InPrivateNetwork([this] {
        const raw::Master masters[] = {{6870, m_Keys}, {6871, raw::Keys()}};
        UDPSocketListener otherFarm(6871), forged(6872);
        SearchingPrimary primary(m_Now);
        UDPSocketListener& second = primary.network;

        const MasterAvailableMsg own = DescribeThisMaster({}, m_Now);
        MasterAvailableMsg older = own, younger = own;
        older.m_StartTime -= 1s;
        younger.m_StartTime += 1s;
        younger.m_MachineName = "younger";
        for (const String& answer : {String("SHUTDOWN"), String("junk"), older.Pack()}) {
            otherFarm.SendTo(second.Peer(), answer);
            forged.SendTo(second.Peer(), answer);
        }
        second.Reply(own.Pack());
        second.Reply(younger.Pack());
        EXPECT_TRUE(Eventually([&] {
            primary.check.Poll(m_Now);
            return Logged().find("secondary Master on this network: younger") != std::string::npos;
        }));
        EXPECT_FALSE(primary.host.resignationRequested);

        second.Reply(older.Pack());
        EXPECT_TRUE(primary.Resigns());
        EXPECT_FALSE(primary.check.IsSearching()) << "it would then join at the last address";
        EXPECT_THAT(ClientThread::Instance().State().alsoAsked.Copy(),
                    ElementsAre("127.0.0.1:6870"));
    });
}

TEST_F(Discovery, APrimaryDoesNotSearchAgainForAMasterThatHasJustAnswered)
{
    InPrivateNetwork([this] {
        PlonixApp::GetOptions().SetValue(o_Communication, o_LocateMasterTimeout, "0");
        SearchingPrimary primary(m_Now);
        SplitCheck& check = primary.check;
        MasterAvailableMsg answer = DescribeThisMaster({}, m_Now);
        answer.m_StartTime += 1s;
        primary.network.Reply(answer.Pack());
        ASSERT_TRUE(Eventually([&] {
            check.Poll(m_Now);
            return !check.IsSearching();
        }));

        check.Hasten(m_Now, SplitCheck::Searcher::Master, IPAddress("127.0.0.1"));
        check.Poll(m_Now += 2s);
        EXPECT_FALSE(primary.network.Listen(primary.request, 0ms));
        check.Hasten(m_Now, SplitCheck::Searcher::Master, k_Searcher);
        check.Poll(m_Now += 2s);
        EXPECT_TRUE(primary.network.Listen(primary.request, 0ms));
    });
}

}
}
