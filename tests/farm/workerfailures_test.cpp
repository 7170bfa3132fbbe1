// What happens to a job when a worker or a renderer fails.

#include <signal.h>

#include <thread>

#include <plonix/dispatchmessages.h>
#include <plonix/enginenames.h>
#include <support/sandbox.h>
#include <zelk/commandstring.h>
#include <zelk/file.h>

#include "farm/fixture/failuretest.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using JobStatus::Complete;
using JobStatus::Lost;
using JobStatus::Unsuccessful;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::SizeIs;

class WorkerFailure : public FailureTest {
protected:
    void StartFarm()
    {
        m_Farm.StartMaster();
        m_Farm.StartWorker(m_Worker);
    }

    /// Submits two frames, and returns once the first is finished and the second runs.
    UID RenderHalf(const String& script = {})
    {
        Release({1});
        const UID job = Submit("1-2", script);
        AwaitRun(2);
        AwaitProgress(job, 50);
        return job;
    }

    /// Makes the first run of the second frame run `command`.
    String InFirstRunOfFrame2(const String& command) const
    {
        return "if $(SubRange) 2 once " + FileNamed("first") + " " + command;
    }

    /// Starts a process that outlives its parent and ignores signals. It exists once the file "grandchild" does.
    String GrandchildOfFrame2() const
    {
        return InFirstRunOfFrame2("child child ignore-signals once " + FileNamed("grandchild")
                                  + " hang");
    }

    void AwaitGrandchild() const
    {
        Await("the grandchild", [&] { return File::Exists(FileNamed("grandchild")); });
    }

    String OnFirstWorker(const String& command) const
    {
        return "if {env:PLONIX_ENGINE_ID} " + m_Worker.ID().ToString() + " " + command;
    }

    /// Returns once the master has applied the results that it has received from the first worker. It
    /// handles a worker's messages in order, so the end of one more job proves that.
    void AwaitResultsOfFirstWorker()
    {
        const OptionMap there = {{p_IncludeEngines, m_Worker.ID().ToString()}};
        EXPECT_EQ(Client().AwaitEnd(m_Farm.SubmitScript("1", "exit 0", there)), Complete);
    }

    FarmProgram& m_Worker = m_Farm.AddProgram("PlonixEngine");
};

TEST_F(WorkerFailure, AKilledWorkersUnitIsLostAndRunsElsewhere)
{
    StartFarm();
    const UID job = RenderHalf(GrandchildOfFrame2());
    AwaitGrandchild();
    const FarmProgram& other = m_Farm.StartWorker();

    m_Worker.Kill();
    EXPECT_TRUE(WaitFor([&] { return HasEnded(AwaitRun(2)); }));
    EXPECT_EQ(AwaitRun(2, 2).engine, other.ID());

    Release({2});
    ExpectComplete(job, {{1, 1}, {2, 2}});
    EXPECT_THAT(TriesOf(job, 2), ElementsAre(Lost, Complete));
}

TEST_F(WorkerFailure, AKilledWorkersEventCommandEndsWithIt)
{
    StartFarm();
    const String command = JoinCommand(
        {Program("fakerenderer"), "--script", "append " + FileNamed("command") + " {pid}; hang"});
    Submit("1", {}, {{p_FirstWorkEvt, command}});
    Await("the command", [&] { return !ContentsOf(FileNamed("command")).empty(); });

    m_Worker.Kill();
    const Run run{std::stoi(ContentsOf(FileNamed("command"))), {}};
    Await("the command to end", [&] { return HasEnded(run); });
}

TEST_F(WorkerFailure, ARestartedWorkersUnitIsRequeuedWhenItConnects)
{
    m_Farm.Master().SetOption("Distribution", "LostWorkTimeout", "1000");
    StartFarm();
    const UID job = RenderHalf();

    m_Worker.Kill();
    m_Worker.Start();
    AwaitRun(2, 2);

    Release({2});
    ExpectComplete(job, {{1, 1}, {2, 2}});
    EXPECT_THAT(TriesOf(job, 2), ElementsAre(Lost, Complete));
}

TEST_F(WorkerFailure, AUnitThatWasSentToADeadWorkerIsRequeuedWhenItRestarts)
{
    m_Farm.Master().SetOption("Distribution", "LostWorkTimeout", "1000");
    StartFarm();
    m_Worker.Kill();
    Release({1});
    const UID job = Submit("1");
    ASSERT_TRUE(m_Farm.Master().WaitForLog("Assigned work:"));

    m_Worker.Start();
    ExpectComplete(job, {{1, 1}});
    EXPECT_THAT(TriesOf(job, 1), ElementsAre(Lost, Complete));
}

TEST_F(WorkerFailure, AStoppedWorkerCausesNoFailure)
{
    StartFarm();
    // The first unit delays the worker's stop, so the master sends the second one to it again.
    const String waitForFile =
        "sh -c \"until [ -e " + FileNamed("go") + " ]; do sleep 0.05; done\"";
    Submit("1", {}, {{p_CPUs, "-1"}, {p_WorkPostExecuteEvt, waitForFile}});
    const UID job = Submit("2", {}, {{p_CPUs, "-1"}});
    AwaitRun(1);
    AwaitRun(2);

    m_Worker.Signal(SIGTERM);
    Await("the unit to be sent again",
          [&] { return TriesOf(job, 2).size() >= 2 || !m_Worker.IsRunning(); });
    m_Farm.Touch("go");
    EXPECT_EQ(m_Worker.Result(), 0);

    m_Farm.StartWorker();
    Release({2});
    ExpectComplete(job, {{2, 2}});
    EXPECT_THAT(TriesOf(job, 2), Not(Contains(Lost)));
}

TEST_F(WorkerFailure, AShortFreezeChangesNothing)
{
    StartFarm();
    const UID job = RenderHalf();
    m_Farm.StartWorker();

    m_Worker.Signal(SIGSTOP);
    std::this_thread::sleep_for(10s);
    m_Worker.Signal(SIGCONT);

    Release({2});
    ExpectComplete(job, {{1, 1}, {2, 1}});
    EXPECT_THAT(TriesOf(job, 2), ElementsAre(Complete));
    EXPECT_THAT(m_Farm.Master().Log(),
                Not(HasSubstr(m_Worker.ID().ToString() + "}) disconnected")));
}

TEST_F(WorkerFailure, UnitsThatWereFrozenUntilTheyRanElsewhereAreStopped)
{
    StartFarm();
    const UID job = Submit("1-2", OnFirstWorker("hang"), {{p_CPUs, "-1"}});
    const Run late[] = {AwaitRun(1), AwaitRun(2)};
    m_Farm.StartWorker();

    m_Worker.Signal(SIGSTOP);
    for (const Run& run : late)
        kill(run.process, SIGSTOP);

    // When the worker returns, one replacement has finished and the other still runs.
    Release({1});
    AwaitProgress(job, 50);
    AwaitRun(2, 2);
    for (const Run& run : late)
        kill(run.process, SIGCONT);
    m_Worker.Signal(SIGCONT);

    for (const char* frame : {"0001", "0002"}) {
        EXPECT_TRUE(m_Farm.Master().WaitForLog(std::string("finished work '") + frame
                                               + "' from Job 'Job' with status: Restarted"));
    }
    EXPECT_TRUE(HasEnded(late[0]) && HasEnded(late[1]));
    AwaitResultsOfFirstWorker();
    EXPECT_EQ(Client().GetJob(job)->PercentDone(), 50);

    Release({2});
    ExpectComplete(job, {{1, 2}, {2, 2}}, /*overlaps=*/{1, 2});
}

TEST_F(WorkerFailure, ALateSuccessIsIgnoredWhileTheReplacementRuns)
{
    StartFarm();
    const UID job =
        Submit("1", OnFirstWorker("wait " + FileNamed("late")) + ";" + OnFirstWorker("exit 0"));
    const Run late = AwaitRun(1);
    m_Farm.StartWorker();

    m_Worker.Signal(SIGSTOP);
    AwaitRun(1, 2);
    m_Farm.Touch("late");
    Await("the late renderer to end", [&] { return HasEnded(late); });

    // The master must not stop the unit before the worker has seen it succeed.
    FarmProgram& master = m_Farm.Master();
    master.Signal(SIGSTOP);
    m_Worker.Signal(SIGCONT);
    ASSERT_TRUE(m_Worker.WaitForLog("Finished Work Job: 0001"));
    master.Signal(SIGCONT);

    ASSERT_TRUE(master.WaitForLog("finished work '0001' from Job 'Job' with status: Complete"));
    AwaitResultsOfFirstWorker();
    EXPECT_EQ(Client().GetJob(job)->Status(), JobStatus::InProgress);
    EXPECT_EQ(Client().GetJob(job)->PercentDone(), 0);

    Release({1});
    ExpectComplete(job, {{1, 2}}, /*overlaps=*/{1});
}

TEST_F(WorkerFailure, AWorkerThatKeepsFailingOnAJobLeavesItToTheOthers)
{
    m_Farm.Master().SetOption("Distribution", "MaxJobFailures", "3");
    m_Farm.StartMaster();
    m_Farm.StartWorker();
    const UID job = Submit("1-2", OnFirstWorker("exit 1"));
    AwaitRun(1);

    m_Farm.StartWorker(m_Worker);
    AwaitRun(2, 3);
    // The worker takes this job only while it must wait for the older one.
    Release({3});
    ExpectComplete(Submit("3"), {{3, 1}});

    Release({1, 2});
    EXPECT_EQ(Client().AwaitEnd(job), Complete);
}

TEST_F(WorkerFailure, AWorkerDoesOtherWorkBeforeItRepeatsAJobThatKeepsFailing)
{
    m_Farm.Master().SetOption("Distribution", "MaxTypeFailures", ""); // the default
    StartFarm();
    Submit("1", "exit 1");
    AwaitRun(1, 2);
    Submit("2");

    AwaitRun(2);
    const size_t runs = RunsOf(1).size();
    EXPECT_LE(runs, 5u) << "the job pauses after as many failures";
    Release({2});
    AwaitRun(1, runs + 1);
}

TEST_F(WorkerFailure, AJobAtItsFailureLimitWaitsWhileOthersContinue)
{
    StartFarm();
    Release({1, 2});
    const UID failing = Submit("1", "exit 1", {{p_FailureLimit, "3"}, {p_Priority, "90"}});
    AwaitRun(1, 3);
    Client().AwaitJob(failing, [](const Job& job) { return job.Status() == JobStatus::Pending; });

    ExpectComplete(Submit("2", {}, {{p_Priority, "10"}}), {{2, 1}});
    EXPECT_EQ(Client().GetJob(failing)->Status(), JobStatus::Pending);
    EXPECT_THAT(TriesOf(failing, 1), ElementsAre(Unsuccessful, Unsuccessful, Unsuccessful));

    const auto reset = ResetJobFailuresMsg::Create();
    reset->m_ID = failing;
    Client().Send(reset);
    AwaitRun(1, 4);
}

TEST_F(WorkerFailure, AStopEndsAGrandchildThatIgnoresSignals)
{
    StartFarm();
    const UID job = RenderHalf(GrandchildOfFrame2());
    AwaitGrandchild();

    Client().Send(StopAllWorkMsg::Create(job, JobStatus::UserAborted, "Test"));
    AwaitRun(2, 2);

    Release({2});
    ExpectComplete(job, {{1, 1}, {2, 2}});
    EXPECT_THAT(TriesOf(job, 2), ElementsAre(JobStatus::UserAborted, Complete));
}

TEST_F(WorkerFailure, AUnitThatRunsOvertimeIsRequeued)
{
    StartFarm();
    const String command = "sh -c \"echo $* >" + FileNamed("error") + "\" sh $(LastError)";
    const UID job =
        Submit("1-2", {}, {{p_OvertimeKill, "2"}, {p_WorkFinishedUnsuccessfulEvt, command}});

    // The first unit must take some time on the master's clock: an average of zero sets no limit.
    Client().AwaitJob(job, [](const Job& now) { return now.Status() == JobStatus::InProgress; });
    std::this_thread::sleep_for(100ms);
    Release({1});
    AwaitRun(2, 2);

    Release({2});
    ExpectComplete(job, {{1, 1}, {2, 2}});
    EXPECT_THAT(TriesOf(job, 2), ElementsAre(JobStatus::TimedOut, Complete));
    Await("the error in the command", [&] {
        return ContentsOf(FileNamed("error")).find("has gone overtime") != std::string::npos;
    });
}

}
}
