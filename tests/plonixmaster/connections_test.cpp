#include <plonix/appevents.h>
#include <plonix/enginemessages.h>
#include <plonix/infomessages.h>
#include <plonix/machinemessages.h>
#include <plonix/productmessages.h>
#include <zelk/platform.h>

#include "base/mastermessages.h"
#include "settings/settings.h"
#include "testfarm.h"

namespace test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class Connections : public testing::Test {
protected:
    Client ConnectEngine(const vector<UID>& pools = {})
    {
        const Client client = m_Farm.host.AddClient("Engine", k_EngineClient);
        const auto hello = EngineConnectMsg::Create();
        hello->SetID(client->ID());
        m_Farm.Receive(client, hello);
        m_Farm->engines.Find(client->ID())->SetPools(pools);
        return client;
    }

    /// The names of the types that a new client receives, without those of the products.
    vector<std::string> Welcome(int type)
    {
        const Client client = m_Farm.host.AddClient("New", type);
        m_Farm.Receive(client, client);

        vector<std::string> names;
        for (const auto& message : m_Farm.host.Take(client)) {
            if (message->Type() != ProductMsg::TYPE() && message->Type() != SyncHelpMsg::TYPE())
                names.push_back(message->TypeName());
        }
        return names;
    }

    /// The action is no real one, so that nothing happens to this machine.
    void RequestMachineAction(const UID& target)
    {
        const auto request = MachineMsg::Create();
        request->m_Action = 99;
        request->m_Target = target;
        m_Farm.Receive(m_Client, request);
    }

    vector<UID> MachineTargets(const Client& client)
    {
        vector<UID> targets;
        for (const auto& message : m_Farm.host.Take<MachineMsg>(client)) {
            EXPECT_EQ(message->m_Action, 99);
            targets.push_back(message->m_Target);
        }
        return targets;
    }

    TestFarm m_Farm;
    const Client m_Client = m_Farm.host.AddClient("Client");
};

TEST_F(Connections, TheWelcomeDependsOnTheTypeOfClient)
{
    const auto defaults = DefaultEngineOptionsMsg::Create();
    defaults->m_ProductID = NewSequenceJob("1")->Type();
    defaults->m_Options = {{p_PacketSize, "4"}};
    m_Farm.Receive(m_Client, defaults);

    vector<std::string> expected = {"MasterInfoMsg", "PathTranslationsMsg", "EndProductsMsg"};
    EXPECT_EQ(Welcome(k_MinimalClient), expected);
    expected.push_back("DefaultEngineOptionsMsg");
    EXPECT_EQ(Welcome(k_EngineClient), expected);
    expected.insert(expected.end() - 1, "MasterDefaultStartupMsg");
    for (const int type : {int(k_MasterClient), int(k_OrdinaryClient), 7})
        EXPECT_EQ(Welcome(type), expected) << type;
}

TEST_F(Connections, TheIntroductionFollowsTheOptions)
{
    m_Farm.Receive(m_Client, m_Client);
    const auto before = m_Farm.host.Take<MasterInfoMsg>(m_Client).at(0);
    EXPECT_EQ(before->m_Message, "See you in Plonix!");
    EXPECT_EQ(before->m_IdleTimeout, 5u);
    EXPECT_EQ(before->m_ID, Platform::GetUniqueSystemID());

    PlonixApp::GetOptions().SetValue("Setup", "WelcomeMessage", "Hello");
    AnnounceMasterInfo(*m_Farm);
    EXPECT_EQ(m_Farm.host.Take<MasterInfoMsg>(m_Client).at(0)->m_Message, "Hello");
}

TEST_F(Connections, AnEngineThatLeavesIsOfflineOrAsleep)
{
    for (const bool sleeping : {false, true}) {
        const Client engine = ConnectEngine();
        const auto goodbye = ClientDisconnectMsg::Create();
        goodbye->m_Sleeping = sleeping;
        m_Farm.Receive(engine, goodbye);
        EXPECT_EQ(m_Farm->engines.Find(engine->ID())->Status(), sleeping ? -1 : 0);
    }
}

TEST_F(Connections, AWatchLastsUntilItIsCanceled)
{
    const std::shared_ptr<FollowJobMsg> requests[] = {
        FollowJobMsg::Create(), FollowEngineMsg::Create(), NotifyOnEventMsg::Create()};
    for (const auto& request : requests) {
        const auto notify = MasterDoNotifyMsg::Create(KeepAliveMsg::Create());
        notify->m_Key = UID(true);
        request->AddID(notify->m_Key);

        m_Farm->handlers.Dispatch(request, m_Client);
        m_Farm.Receive(nullptr, notify);
        m_Farm.Receive(m_Client, notify); // only masters may send it
        request->m_Follow = false;
        m_Farm->handlers.Dispatch(request, m_Client);
        m_Farm.Receive(nullptr, notify);
        EXPECT_THAT(m_Farm.host.Take<KeepAliveMsg>(m_Client), SizeIs(1)) << request->TypeName();
    }
}

TEST_F(Connections, AMachineRequestReachesExactlyItsTarget)
{
    const UID pool(true);
    m_Farm->pools.Insert(pool, "GPU");
    const Client member = ConnectEngine({pool});
    const Client other = ConnectEngine();

    for (const UID& target : {UID::Null, UID(true), pool, other->ID(), UID::Full})
        RequestMachineAction(target);
    EXPECT_THAT(MachineTargets(member), ElementsAre(member->ID(), UID::Full));
    EXPECT_THAT(MachineTargets(other), ElementsAre(other->ID(), UID::Full));
    EXPECT_THAT(MachineTargets(m_Client), ElementsAre(UID::Full));
}

TEST_F(Connections, EventHandlersCanVetoPowerAndShutdownRequests)
{
    Receiver vetoes;
    MachineCommandEvt::AddHandler(&vetoes, [](auto& event) { event.allow = false; });
    ShutdownRequestedEvt::AddHandler(&vetoes, [](auto& event) { event.allow = false; });

    RequestMachineAction(UID::Full);
    m_Farm.Receive(m_Client, ShutdownMsg::Create());
    EXPECT_THAT(m_Farm.host.Take(m_Client), IsEmpty());
    EXPECT_TRUE(m_Farm.host.IsRunning());
}

TEST_F(Connections, TheMasterStopsOnlyIfItsOwnNodeIsListed)
{
    for (const UID& machine : {UID(true), Platform::GetUniqueSystemID()}) {
        EXPECT_FALSE(m_Farm.host.stopRequested);
        const auto request = StopPlonixOnNodeMsg::Create();
        request->m_Machines = {machine};
        m_Farm.Receive(m_Client, request);
        EXPECT_THAT(m_Farm.host.Take<StopPlonixOnNodeMsg>(m_Client), SizeIs(1));
    }
    EXPECT_TRUE(m_Farm.host.stopRequested);
}

TEST_F(Connections, AMirrorForwardsAClientsChangesToItsPrimary)
{
    m_Farm.Restart(Role::Mirror);
    m_Farm.Receive(m_Client, MasterResignMsg::Create());
    EXPECT_THAT(m_Farm.host.Take<MasterResignMsg>(nullptr), SizeIs(1));
    EXPECT_FALSE(m_Farm.host.resignationRequested);
}

}
}
