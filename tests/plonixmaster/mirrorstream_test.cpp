#include <plonix/communicationoptions.h>
#include <plonix/settingmessages.h>
#include <support/bytes.h>

#include "base/mastermessages.h"
#include "mirror/join.h"
#include "testfarm.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;

std::string BodyOf(const std::shared_ptr<Message>& message)
{
    return Written([&](OutStream& out) { message->Pack(out); });
}

std::shared_ptr<Message> PoolChange(const char* name)
{
    return MasterInsertPoolMsg::Create(UID(true), name);
}

class MirrorStream : public testing::Test {
protected:
    MirrorStream()
    {
        RegisterMasterMessages();
        PlonixApp::GetOptions().SetValue(o_Communication, o_BecomeMasterTimeout, 5);
    }

    Client Join(const UID& id = UID(true))
    {
        const Client mirror = m_Host.AddClient("Mirror", k_MasterClient, id);
        m_Masters.Join(mirror, [] {});
        m_Host.Take(mirror);
        return mirror;
    }

    /// The name in each relayed PoolChange, and the type of every other message.
    vector<std::string> Received(const Client& mirror)
    {
        vector<std::string> names;
        for (const auto& message : m_Host.Take(mirror)) {
            if (const auto* update = dynamic_cast<MasterDBUpdateMsg*>(message.get()))
                names.push_back(MasterInsertPoolMsg::From(update->m_Wrapped)->m_Name.c_str());
            else
                names.push_back(message->TypeName());
        }
        return names;
    }

    RecordingHost m_Host;
    Masters m_Masters{m_Host};
};

TEST_F(MirrorStream, MessageBodiesHaveTheirFixedForm)
{
    const UID low("00000000-0000-0000-0000-000000000001");
    const UID high("00000000-0000-0000-0000-000000000002");
    const auto pool = MasterInsertPoolMsg::Create(low, "GPU");
    const std::string wrapped =
        Fields(0x00240000u, pool->Type(), pool->MessageID(), pool->Version(), low, String("GPU"));
    const auto notify = MasterDoNotifyMsg::Create(pool);
    notify->m_Key = high;

    const std::pair<std::shared_ptr<Message>, std::string> cases[] = {
        {MasterUpdateMsg::Create(), Fields(UID::Null)},
        {MasterFlushCacheMsg::Create(), ""},
        {MasterRemoveMirrorMsg::Create(low), Fields(low)},
        {MasterAllMirrorsMsg::Create(set<UID>{high, low}), Fields(2u, low, high)},
        {MasterKillZombieMsg::Create(low, 6), Fields(low, 6)},
        {MasterWorkStartedMsg::Create(low, Time(77)), Fields(low, 77LL)},
        {MasterDBUpdateMsg::Create(pool), wrapped},
        {notify, Fields(high) + wrapped},
    };
    for (const auto& [message, body] : cases) {
        EXPECT_EQ(BodyOf(message), body) << message->TypeName();
        EXPECT_EQ(BodyOf(OverTheWire(*message)), body) << message->TypeName();
    }
}

TEST_F(MirrorStream, RefusesDeeplyNestedWrappers)
{
    std::shared_ptr<Message> message = PoolChange("inner");
    for (int i = 0; i < 100; ++i)
        message = MasterDBUpdateMsg::Create(message);
    EXPECT_THROW(OverTheWire(*message), Exception);
}

TEST_F(MirrorStream, ChangesDuringAFullUpdateFollowItInOrder)
{
    const Client first = Join();
    const Client second = m_Host.AddClient("Second", k_MasterClient);
    m_Masters.Update(PoolChange("before"));

    m_Masters.Join(second, [&] {
        const auto change = MasterInsertPoolMsg::Create(UID(true), "a");
        m_Masters.Update(change);
        change->m_Name = "changed after it was relayed";
        m_Masters.Update(PoolChange("b"));
        m_Masters.Broadcast(MasterShutdownMsg::Create());
        m_Host.SendTo(second, MasterSynchronizedMsg::Create());
    });
    m_Masters.Update(PoolChange("after"));

    EXPECT_THAT(Received(first),
                ElementsAre("before", "MasterMirrorMsg", "a", "b", "MasterShutdownMsg", "after"));
    EXPECT_THAT(Received(second),
                ElementsAre("MasterAllMirrorsMsg", "MasterShutdownMsg", "MasterSynchronizedMsg",
                            "a", "b", "after"));
}

TEST_F(MirrorStream, EachNewConnectionGetsOneFullUpdate)
{
    const Client mirror = Join();
    int updates = 0;
    m_Masters.Join(mirror, [&] { ++updates; });
    EXPECT_EQ(updates, 0);

    m_Masters.Join(m_Host.AddClient("Again", k_MasterClient, mirror->ID()), [&] { ++updates; });
    EXPECT_EQ(updates, 1);
}

TEST_F(MirrorStream, AFailedFullUpdateReleasesTheStream)
{
    const Client mirror = m_Host.AddClient("Mirror", k_MasterClient);
    EXPECT_THROW(m_Masters.Join(mirror, [] { throw std::bad_alloc(); }), std::bad_alloc);
    m_Masters.Update(PoolChange("later"));
    EXPECT_THAT(Received(mirror), ElementsAre("MasterAllMirrorsMsg", "later"));
}

TEST_F(MirrorStream, EndsForAMirrorThatLeavesButNotWhileThePrimaryStops)
{
    const Client leaving = Join();
    const Client staying = Join();
    Received(leaving);

    m_Masters.Leave(m_Host.AddClient("Not a mirror"));
    m_Masters.Leave(leaving);
    m_Masters.Update(PoolChange("a"));
    // It still accepts jobs until its clients are disconnected, and the mirror takes over then.
    m_Host.RequestStop();
    m_Masters.Update(PoolChange("b"));

    EXPECT_THAT(Received(leaving), IsEmpty());
    EXPECT_THAT(Received(staying), ElementsAre("MasterRemoveMirrorMsg", "a", "b"));
    m_Masters.Leave(staying);
    EXPECT_FALSE(m_Masters.HasMirrors());
}

TEST_F(MirrorStream, MirrorsTakeOverInTurnButNeverWithoutSearching)
{
    const auto delay = [&] { return m_Masters.RestartDelayForMaster().ToDuration(); };
    const UID first(true), second(true), own(true), later(true);
    EXPECT_EQ(delay(), 5s);

    m_Masters.SetMirrors({first, second, own});
    m_Masters.AddMirror(later);
    m_Masters.RemoveMirror(UID(true));
    m_Masters.RemoveMirror(later);
    EXPECT_EQ(delay(), 15s);

    m_Masters.RemoveMirror(first);
    EXPECT_EQ(delay(), 10s);
    m_Masters.RemoveMirror(second);
    EXPECT_EQ(delay(), 5s);
}

TEST_F(MirrorStream, AMirrorThatReturnsBeforeItsLossIsNoticedIsTheLastToTakeOver)
{
    const Client first = Join();
    const Client second = Join();
    Join(first->ID());
    EXPECT_THAT(Received(second), ElementsAre("MasterRemoveMirrorMsg", "MasterMirrorMsg"));
}

TEST_F(MirrorStream, AResigningPrimaryWaitsLongerThanItsMirrors)
{
    Join();
    Join();
    m_Masters.NoLongerPrimaryMaster();
    EXPECT_EQ(m_Masters.RestartDelayForMaster().ToDuration(), 15s);
    EXPECT_FALSE(m_Masters.HasMirrors());
}

/// A primary with one job and one pool, and the full update that it sends.
class FullUpdate : public testing::Test {
protected:
    FullUpdate()
    {
        const Client client = m_Farm.host.AddClient("Client");
        m_Farm.Receive(client, JobMsg::Create(m_Job));
        m_Farm->pools.Insert(m_Pool, "GPU");
        m_Farm.Receive(m_Mirror, MasterUpdateMsg::Create());
        m_Update = m_Farm.host.Take(m_Mirror);
    }

    void ExpectTheDataAfterATakeover()
    {
        AbandonFullUpdate(*m_Farm);
        m_Farm.Restart();
        EXPECT_THAT(m_Farm->jobs.GetAllJobs(), ElementsAre(m_Job->ID()));
        EXPECT_EQ(m_Farm->pools.Get(m_Pool), "GPU");
    }

    TestFarm m_Farm;
    const std::shared_ptr<Job> m_Job = NewSequenceJob("1-3");
    const UID m_Pool{true};
    const Client m_Mirror = m_Farm.host.AddClient("Mirror", k_MasterClient);
    RecordingHost::Messages m_Update;
};

TEST_F(FullUpdate, ReplacesTheMirrorsOwnData)
{
    m_Farm.Receive(m_Farm.host.AddClient("Client"), JobMsg::Create(NewSequenceJob("9")));
    m_Farm.Restart(Role::Mirror);
    for (const auto& message : m_Update)
        m_Farm.Receive(nullptr, message);
    ExpectTheDataAfterATakeover();
}

TEST_F(FullUpdate, LosesNothingWhereverItIsCutOff)
{
    for (size_t count = 1; count < m_Update.size(); ++count) {
        SCOPED_TRACE(m_Update[count - 1]->TypeName());
        m_Farm.Restart(Role::Mirror);
        for (const auto& message : std::span(m_Update).first(count))
            m_Farm.Receive(nullptr, message);
        ExpectTheDataAfterATakeover();
    }
}

TEST_F(FullUpdate, SendsTheHistoriesOfUnfinishedJobsFirst)
{
    for (int i = 0; i < 9; ++i) {
        String complete = "7";
        EXPECT_TRUE(
            m_Farm->jobs.InsertNew(NewSequenceJob("1")).ModifyParameter(p_Status, complete));
    }
    const Client mirror = m_Farm.host.AddClient("Mirror", k_MasterClient);
    m_Farm.Receive(mirror, MasterUpdateMsg::Create());
    const auto histories = m_Farm.host.Take<MasterJobHistoryMsg>(mirror);
    ASSERT_EQ(histories.size(), 10u);
    EXPECT_EQ(histories.front()->m_JobID, m_Job->ID());
}

TEST_F(FullUpdate, EndsIfTheMirrorLeaves)
{
    const Client mirror = m_Farm.host.AddClient("Mirror", k_MasterClient);
    m_Farm.host.RemoveClient(mirror);
    m_Farm.Receive(mirror, MasterUpdateMsg::Create());
    for (const auto& message : m_Farm.host.Take(mirror)) {
        EXPECT_NE(message->Type(), MasterJobMsg::TYPE());
        EXPECT_NE(message->Type(), MasterSynchronizedMsg::TYPE());
    }
}

TEST_F(FullUpdate, IsIgnoredByAPrimary)
{
    const auto erase = MasterDBUpdateMsg::Create(MasterEraseJobMsg::Create(m_Job->ID()));
    for (const Client& sender : {m_Mirror, Client()}) {
        m_Farm.Receive(sender, MasterFlushCacheMsg::Create());
        m_Farm.Receive(sender, erase);
    }
    ExpectTheDataAfterATakeover();
}

TEST_F(FullUpdate, IsRequestedBeforeTheSettings)
{
    m_Farm.Restart(Role::Mirror);
    m_Farm.Receive(nullptr, MasterInfoMsg::Create());

    vector<std::string> requests;
    for (const auto& message : m_Farm.host.Take(nullptr))
        requests.push_back(message->TypeName());
    EXPECT_THAT(requests,
                ElementsAre("MasterUpdateMsg", "GetMasterOptionsMsg", "GetDefaultEngineMsg",
                            "GetFailureArchiveMsg", "GetMasterLimitsMsg",
                            "GetMasterRestrictionsMsg"));
}

}
}
