#include <plonix/clientmessages.h>
#include <plonix/jobeventhandler.h>
#include <plonix/workevents.h>
#include <support/eventually.h>

#include "dispatchfixture.h"

namespace {

using namespace plonix;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

/// A farm whose master runs the event commands of jobs.
class JobCommands : public test::DispatchFixture {
protected:
    JobCommands() { farm->watchers.AddWatch(WorkAssignedEvt::TYPE(), user); }
    ~JobCommands() override { farm.host.RequestStop(); }

    /// Adds a job whose command does not end, and another job, and dispatches both to two engines.
    UID DispatchWithHangingCommand(const char* event)
    {
        AddEngine("a", {{p_MaxCores, "1"}});
        AddEngine("b", {{p_MaxCores, "1"}});
        const UID job = AddJob("hanging", {{event, "sleep 600"}, {p_Priority, "90"}});
        AddJob("other");
        EXPECT_THAT(Dispatch(), ElementsAre("other@b"));
        EXPECT_THAT(Explain(job), testing::HasSubstr("event commands is still running"));
        return job;
    }

    /// Returns false if the job's command keeps it from being deleted.
    bool Delete(const UID& job)
    {
        const auto message = DeleteJobMsg::Create(job);
        message->m_Immediately = true;
        farm.Receive(watcher, message);
        return test::Eventually([&] { return !farm->jobs.FindPublished(job); });
    }

    /// Stops the job's unit once the user knows it.
    void StopUnitOf(const UID& job)
    {
        EXPECT_TRUE(test::Eventually([&] {
            for (const auto& message : farm.host.Take<AssignedWorkMsg>(user)) {
                const Job& unit = *message->m_Job;
                if (unit.Parent() != job)
                    continue;
                farm.Receive(user, StopWorkMsg::Create(unit.ID(), JobStatus::UserAborted, ""));
                return true;
            }
            return false;
        }));
    }

    const Client user = farm.host.AddClient("User");
    const JobEventHandler m_Commands;
};

TEST_F(JobCommands, ThatHangDelayNoOtherJobAndEndWithTheirOwn)
{
    for (const char* event : {p_JobAssignWorkEvt, p_JobFirstStartedEvt}) {
        SCOPED_TRACE(event);
        Reset();
        EXPECT_TRUE(Delete(DispatchWithHangingCommand(event)));
    }
}

TEST_F(JobCommands, MayTakeLongerThanAnEngineMayTakeToStart)
{
    for (const char* event : {p_JobAssignWorkEvt, p_JobFirstStartedEvt}) {
        SCOPED_TRACE(event);
        Reset();
        SetOption("StartWorkTimeout", "0.1");
        AddEngine("a");
        const UID job = AddJob("slow", {{event, "sleep 1.5"}, {p_CPUs, "8"}});
        EXPECT_TRUE(test::Eventually([&] { return Dispatch() == Names{"slow@a"}; }));
        EXPECT_EQ(Failures::JobFailureCount(job), 0u);
    }
}

TEST_F(JobCommands, EndIfTheirUnitIsStopped)
{
    const UID job = DispatchWithHangingCommand(p_JobAssignWorkEvt);
    StopUnitOf(job);
    EXPECT_EQ(farm->work.OutstandingOfJob(job), 0u) << "the engine does not know the unit";
    EXPECT_EQ(Failures::JobFailureCount(job), 0u);
    EXPECT_TRUE(test::Eventually([&] {
        FinishAll(); // the other job can have got the engine
        Dispatch();
        return farm->work.OutstandingOfJob(job) == 1;
    }));
}

TEST_F(JobCommands, BeforeTheFirstUnitRunOnceEvenIfThatIsStopped)
{
    const Path file = farm.directory / "runs";
    AddEngine("a", {{p_MaxCores, "1"}});
    const UID job =
        AddJob("job", {{p_JobFirstStartedEvt, "sh -c \"echo >>" + file + "; sleep 1\""}});
    EXPECT_THAT(Dispatch(), IsEmpty());
    StopUnitOf(job);
    EXPECT_TRUE(test::Eventually([&] { return Dispatch() == Names{"job@a"}; }));
    EXPECT_EQ(File::Size(file), 1);
}

TEST_F(JobCommands, ThatHangKeepTheirUnitsPlaceInAStaggerWindow)
{
    const String pool = UID(true).ToString();
    SetOption(pool, "StaggerCount=1,StaggerStart=600", o_PoolExtInfo);
    AddEngine("a", {{p_Pools, pool}, {p_MaxCores, "1"}});
    AddEngine("b", {{p_Pools, pool}, {p_MaxCores, "1"}});
    AddJob("hanging", {{p_JobAssignWorkEvt, "sleep 600"}, {p_Pool, pool}, {p_Priority, "90"}});
    AddJob("other", {{p_Pool, pool}});

    EXPECT_THAT(Dispatch(), IsEmpty());
}

TEST_F(JobCommands, ThatHangCanBeCorrected)
{
    for (const char* event : {p_JobAssignWorkEvt, p_JobFirstStartedEvt}) {
        SCOPED_TRACE(event);
        Reset();
        const UID job = DispatchWithHangingCommand(event);
        Edit(job, event, "true");
        EXPECT_TRUE(test::Eventually([&] {
            FinishAll(); // the other job can have got the engine
            return std::ranges::count(Dispatch(), "hanging@a") > 0;
        }));
    }
}

TEST_F(JobCommands, EndWhenTheMasterStops)
{
    for (const auto& [event, hasBegun] :
         {std::pair(p_JobAssignWorkEvt, true), {p_JobFirstStartedEvt, false}}) {
        SCOPED_TRACE(event);
        Reset();
        farm.host.stopRequested = false;
        const UID job = DispatchWithHangingCommand(event);
        farm.host.RequestStop();
        EXPECT_TRUE(test::Eventually([&] { return farm->work.OutstandingOfJob(job) == 0; }));
        EXPECT_EQ(Failures::JobFailureCount(job), 1u);
        EXPECT_EQ(farm->jobs.FindPublished(job)->Get(p_JobHasBegun).Bool(), hasBegun)
            << "the first command must run again";
    }
}

TEST_F(JobCommands, EndWhenTheMasterLeavesItsRole)
{
    DispatchWithHangingCommand(p_JobFirstStartedEvt);
    farm->role = Role::Searching;
    farm->ClearData();
    EXPECT_THAT(farm->work.GetAll(), IsEmpty());
}

TEST_F(JobCommands, PrecedeEachUnit)
{
    AddEngine("a", {{p_MaxCores, "1"}});
    AddEngine("b", {{p_MaxCores, "1"}});
    AddJob("good", {{p_JobFirstStartedEvt, "true"}, {p_JobAssignWorkEvt, "true"}});
    size_t sent = 0;
    EXPECT_TRUE(test::Eventually([&] { return (sent += Dispatch().size()) == 2; }));
    EXPECT_THAT(farm.host.Take<AssignedWorkMsg>(user), SizeIs(2));
}

TEST_F(JobCommands, ThatFailKeepTheUnitFromItsEngine)
{
    AddEngine("a");
    const UID job = AddJob("bad", {{p_JobAssignWorkEvt, "false"}});
    EXPECT_TRUE(test::Eventually([&] {
        EXPECT_THAT(Dispatch(), IsEmpty());
        return Failures::JobFailureCount(job) > 0;
    }));
}

}
