#include <signal.h>

#include <plonix/infomessages.h>
#include <plonix/jobmessages.h>
#include <plonix/machinemessages.h>
#include <plonix/poolmessages.h>
#include <plonix/settingmessages.h>
#include <support/files.h>
#include <zelk/file.h>
#include <zelk/format.h>

#include "farm/fixture/localfarm.h"

namespace test {
namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Not;
using testing::Pair;

/// One of each thing that a master stores.
class FarmContents {
public:
    /// Returns once the master has accepted everything.
    FarmContents(LocalFarm& farm, const String& name) : m_Name(name)
    {
        const auto pool = PoolMsg::Create();
        pool->m_Pools = {{m_Pool, name}};
        const auto limit = SetMasterLimitsMsg::Create();
        limit->m_Limits = {{m_LimitedType, 7}};
        const auto restriction = SetMasterRestrictionsMsg::Create();
        restriction->m_Restrictions = {{name, true}};
        const auto option = SetMasterOptionsMsg::Create();
        option->m_Section = "Distribution";
        option->m_Values = {{"UserLimits", name + "=3"}};
        const auto password = SetMasterOptionsMsg::Create();
        password->m_Section = "Setup";
        password->m_Values = {{"Administrate", SFormat("%u", m_Password)}};
        for (const auto& message : std::initializer_list<std::shared_ptr<Message>>{
                 pool, limit, restriction, option, password})
            farm.Client().Send(message);

        SimulatedEngine engine(farm.Address(), m_Engine);
        m_Job = farm.SubmitScript("1", "exit 0", {{p_Name, name}});
        engine.Finish(*engine.StartNext());
        EXPECT_EQ(farm.Client().AwaitEnd(m_Job), JobStatus::Complete);
    }

    void ExpectIn(FarmClient& master) const
    {
        SCOPED_TRACE(m_Name.c_str());
        EXPECT_EQ(master.AwaitEnd(m_Job), JobStatus::Complete);
        EXPECT_TRUE(master.GetEngine(m_Engine.ID()));

        const auto history = GetJobInfoMsg::Create();
        history->AddID(m_Job);
        history->m_History = true;
        EXPECT_EQ(Request<JobHistoryMsg>(master, history)->m_History.size(), 1u);
        EXPECT_THAT(Request<PoolMsg>(master, GetPoolsMsg::Create())->m_Pools,
                    Contains(Pair(m_Pool, m_Name)));
        EXPECT_THAT(Request<SetMasterLimitsMsg>(master, GetMasterLimitsMsg::Create())->m_Limits,
                    Contains(Pair(m_LimitedType, 7)));
        EXPECT_THAT(Request<SetMasterRestrictionsMsg>(master, GetMasterRestrictionsMsg::Create())
                        ->m_Restrictions,
                    Contains(Pair(m_Name, true)));
    }

    /// Call it before anything else that uses this connection.
    void ExpectPasswordIn(FarmClient& master) const
    {
        EXPECT_EQ(master.Await<MasterInfoMsg>()->m_Administrate, m_Password);
    }

    void ExpectOptionsIn(FarmClient& master) const
    {
        master.Send(GetMasterOptionsMsg::Create());
        const auto options = master.Await<SetMasterOptionsMsg>(
            [](const auto& answer) { return answer.m_Section == "Distribution"; });
        EXPECT_THAT(options->m_Values, Contains(Pair("UserLimits", m_Name + "=3")));
    }

private:
    template <class Answer>
    static std::shared_ptr<Answer> Request(FarmClient& master,
                                           const std::shared_ptr<Message>& request)
    {
        return Answer::From(master.Ask(request, Answer::TYPE()).back());
    }

    const String m_Name;
    const UID m_Pool{true};
    const UID m_LimitedType{true};
    const unsigned m_Password = 1 + UID(true).ToString().Left(6).Uint(16);
    const Engine m_Engine = SimulatedEngine::Describe(m_Name);
    UID m_Job;
};

TEST(Takeover, AMirrorHasWhatThePrimaryStoredBeforeAndAfterItJoined)
{
    LocalFarm farm;
    FarmProgram& primary = farm.StartMaster();
    const FarmContents before(farm, "Before");
    EXPECT_EQ(primary.Stop(), 0); // the history is then only on disk
    farm.StartMaster();

    const FarmProgram& mirror = farm.StartMirror();
    const FarmContents after(farm, "After");
    EXPECT_EQ(primary.Stop(), 0);

    farm.Reconnect(1);
    after.ExpectPasswordIn(farm.Client());
    before.ExpectIn(farm.Client());
    after.ExpectIn(farm.Client());
    after.ExpectOptionsIn(farm.Client());
    EXPECT_THAT(mirror.Log(), Not(HasSubstr("Unhandled")));
}

TEST(Takeover, AMasterThatCannotSaveDoesNotBecomeAMirror)
{
    LocalFarm farm;
    farm.StartMaster();
    FarmProgram& mirror = farm.Master(1);
    mirror.SetOption("Communication", "BecomeMasterTimeout", "10");
    Fill(farm.Database(1).c_str(), "not a directory");
    mirror.Start();
    EXPECT_NE(mirror.Result(), 0);
    EXPECT_THAT(mirror.Errors(), HasSubstr("cannot write to " + farm.Database(1)));
}

TEST(Takeover, APrimaryThatResignsBecomesAMirrorEvenIfItCannotSaveForNow)
{
    LocalFarm farm;
    FarmProgram& first = farm.Master();
    first.SetOption("Communication", "BecomeMasterTimeout", "8");
    farm.StartMaster();
    farm.StartMirror();
    farm.SubmitScript("1", "exit 0");

    File::Move(farm.Database(), farm.Database() + ".away");
    Fill(farm.Database().c_str(), "not a directory");
    farm.Client().Send(MasterResignMsg::Create());
    EXPECT_TRUE(first.WaitForLog("The mirror has all data, but cannot save it yet"));
}

TEST(Takeover, APrimaryThatResignsMirrorsItsSuccessor)
{
    LocalFarm farm;
    FarmProgram& first = farm.Master();
    // After resigning it waits twice this long, which must exceed the mirror's timeout.
    first.SetOption("Communication", "BecomeMasterTimeout", "8");
    farm.StartMaster();
    FarmProgram& second = farm.StartMirror();
    const FarmContents contents(farm, "Contents");

    farm.Client().Send(MasterResignMsg::Create());
    ASSERT_TRUE(first.WaitForLog("Mirror is synchronized with the primary Master"));
    farm.Reconnect(1);
    contents.ExpectIn(farm.Client());

    farm.Client().Send(ShutdownMsg::Create());
    EXPECT_EQ(first.Result(), 0);
    EXPECT_THAT(second.Log(), Not(HasSubstr("Leaving primary Master mode")));
}

TEST(Takeover, AfterAQuickRestartOfThePrimaryOnlyItsMirrorTakesOver)
{
    LocalFarm farm;
    FarmProgram& first = farm.StartMaster();
    farm.StartMirror();
    first.SetOption("Communication", "BecomeMasterTimeout", "10"); // like the mirror's
    const UID before = farm.SubmitScript("1", "exit 0");

    EXPECT_EQ(first.Stop(), 0);
    first.Start();
    farm.Reconnect(1);
    const UID after = farm.SubmitScript("1", "exit 0");
    ASSERT_TRUE(first.WaitForLog("Mirror is synchronized with the primary Master"));
    EXPECT_TRUE(farm.Client().GetJob(before) && farm.Client().GetJob(after));
}

TEST(Takeover, AfterAPowerFailureTheLastPrimaryComesBeforeItsMirror)
{
    LocalFarm farm;
    FarmProgram& primary = farm.StartMaster();
    FarmProgram& mirror = farm.StartMirror();
    mirror.SetOption("Communication", "BecomeMasterTimeout", "0.1");
    mirror.Kill();
    const UID onlyOnThePrimary = farm.SubmitScript("1", "exit 0");
    primary.Kill();

    mirror.Start();
    ASSERT_TRUE(mirror.WaitForLog("Set to become primary master at: "));
    farm.StartMaster();
    ASSERT_TRUE(mirror.WaitForLog("Mirror is synchronized with the primary Master"));
    EXPECT_TRUE(farm.Client().GetJob(onlyOnThePrimary));
}

TEST(Takeover, AMirrorWaitsForACrashedPrimaryAndJoinsItAgain)
{
    LocalFarm farm;
    FarmProgram& primary = farm.StartMaster();
    std::ranges::find(farm.Master(1).Arguments(), String("-LostClient"))[1] = "1000";
    farm.StartMirror();

    // It waits twice this long, which exceeds the mirror's timeout.
    primary.SetOption("Communication", "BecomeMasterTimeout", "8");
    primary.Kill();
    farm.StartMaster();
    const UID job = farm.SubmitScript("1", "exit 0");
    EXPECT_TRUE(WaitFor([&] { return File::Exists(farm.Database(1) / job.ToString() + ".job"); }));
}

TEST(Takeover, APrimaryThatHungDoesNotReplaceItsSuccessor)
{
    LocalFarm farm;
    FarmProgram& first = farm.StartMaster();
    farm.StartMirror();
    first.Signal(SIGSTOP);
    farm.Reconnect(1);
    const UID job = farm.SubmitScript("1", "exit 0");

    first.Signal(SIGCONT);
    ASSERT_TRUE(first.WaitForLog("Mirror is synchronized with the primary Master"));
    EXPECT_TRUE(farm.Client().GetJob(job));
}

TEST(Takeover, AMirrorThatHungJoinsItsPrimaryAgainAtOnce)
{
    LocalFarm farm;
    const FarmProgram& primary = farm.StartMaster();
    FarmProgram& mirror = farm.StartMirror();
    mirror.Signal(SIGSTOP);
    // Reading this later does not prove that the mirror is connected.
    farm.SubmitScript("1", "exit 0");
    ASSERT_TRUE(primary.WaitForLog("Client communication expired"));
    const UID job = farm.SubmitScript("1", "exit 0");

    mirror.Signal(SIGCONT);
    EXPECT_TRUE(WaitFor([&] { return File::Exists(farm.Database(1) / job.ToString() + ".job"); }));
    EXPECT_THAT(mirror.Log(), Not(HasSubstr("because last contact was")));
}

TEST(Takeover, AMirrorThatHungTakesOverWithAllThatItWasSent)
{
    LocalFarm farm;
    FarmProgram& primary = farm.StartMaster();
    FarmProgram& mirror = farm.StartMirror();
    mirror.Signal(SIGSTOP);
    // More messages than it reads at once. As many submissions could outlast its connection.
    const UID edited = farm.SubmitScript("1", "exit 0");
    for (int edit = 0; edit < 600; ++edit)
        farm.Client().SetParameter(edited, p_Note, SFormat("%d", edit));
    const UID last = farm.SubmitScript("1", "exit 0");
    ASSERT_TRUE(primary.WaitForLog("Client communication expired"));
    primary.Kill();

    mirror.Signal(SIGCONT);
    farm.Reconnect(1);
    EXPECT_TRUE(farm.Client().GetJob(last));
}

TEST(Takeover, APrimaryThatResignsAloneReturnsWithItsData)
{
    LocalFarm farm;
    const FarmProgram& master = farm.StartMaster();
    const FarmContents contents(farm, "Contents");

    farm.Client().Send(MasterResignMsg::Create());
    ASSERT_TRUE(master.WaitForLog("Cleared All Data"));
    farm.Reconnect(0);
    contents.ExpectIn(farm.Client());
}

}
}
