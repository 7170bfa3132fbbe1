#include "testworker.h"

namespace {

using namespace test;
using namespace testing;

class EngineCommand : public WorkerFixture {
protected:
    String Hang() const { return Shell("echo x >>hanging; sleep 600"); }
    bool Hangs(size_t commands = 1) const
    {
        return Eventually([&] { return Written("hanging").size() == 2 * commands; });
    }
};

TEST_F(EngineCommand, RunsAfterTheJobsOwnWithTheUnitsParametersAndEnvironment)
{
    m_Job->Set("Scene", "100%s");
    m_Job->Set(p_WorkStartedEvt, Shell("echo job >>log"));
    SetEngineCommand(p_WorkStartedEvt, Shell("echo $(Scene) >>log"));
    SetEngineCommand(p_WorkFinishedSuccessfulEvt, Shell("printenv PLONIX_WORK_NAME >>log"));

    StartAndWait(NewWork(Succeed));
    EXPECT_EQ(Reported(), JobStatus::Complete);
    EXPECT_TRUE(Eventually([this] { return Written("log") == "job\n100%s\nUnit\n"; }))
        << Written("log");
}

TEST_F(EngineCommand, FailsTheUnitOnlyIfItIsAwaited)
{
    const struct {
        const char* event;
        bool starts;
        int status;
    } cases[] = {
        {p_WorkAssignedEvt, false, JobStatus::Unsuccessful},
        {p_FirstWorkEvt, false, JobStatus::Unsuccessful},
        {p_WorkStartedEvt, false, JobStatus::Unsuccessful},
        {p_WorkPostExecuteEvt, true, JobStatus::Unsuccessful},
        {p_WorkPostExecuteSuccessfulEvt, true, JobStatus::Unsuccessful},
        {p_WorkFinishedEvt, true, JobStatus::Complete},
    };
    for (const auto& each : cases) {
        for (const char* command : {"false", "/no/such/program"}) {
            SCOPED_TRACE(std::string(each.event) + ": " + command);
            SetEngineCommand(each.event, command);

            Start(NewWork(Succeed));
            const int startStatus = Reported<ProcessingWorkMsg>();
            EXPECT_EQ(each.starts ? Reported() : startStatus, each.status);
            Settle();
            const auto reason = StartsWith(std::string("LastError=Event '") + each.event);
            EXPECT_THAT(m_Changes.Exchange({}),
                        Contains(reason).Times(each.status == JobStatus::Unsuccessful));
        }
        SetEngineCommand(each.event, "");
    }
}

TEST_F(EngineCommand, IsNotAwaitedAfterAPermanentFailure)
{
    SetEngineCommand(p_WorkPostExecuteEvt, "false");
    StartAndWait(NewWork([](Job&) { return JobStatus::PermanentlyFailed; }));
    EXPECT_EQ(Reported(), JobStatus::PermanentlyFailed);
}

TEST_F(EngineCommand, IsKilledByAStopLikeTheJobsOwn)
{
    size_t commands = 0;
    for (const char* event : {p_WorkAssignedEvt, p_FirstWorkEvt, p_WorkStartedEvt,
                              p_WorkPostExecuteEvt, p_WorkPostExecuteSuccessfulEvt}) {
        for (const bool ofEngine : {true, false}) {
            SCOPED_TRACE(std::string(event) + (ofEngine ? " of the engine" : " of the job"));
            FinishedJobMsg::Create(m_Job)->CallHandlers();
            SetEngineCommand(event, ofEngine ? Hang() : "");
            const auto unit = NewWork(Succeed);
            unit->Set(event, ofEngine ? "" : Hang());

            Start(unit);
            ASSERT_TRUE(Hangs(++commands));
            Stop(unit->ID(), JobStatus::PermanentlyCanceled);
            const int status = Reported<ProcessingWorkMsg>();
            EXPECT_EQ(status == JobStatus::InProgress ? Reported() : status,
                      JobStatus::PermanentlyCanceled);
            Settle();
        }
    }
}

TEST_F(EngineCommand, OfAnotherUnitsFirstWorkDoesNotDelayAStop)
{
    m_Job->Set(p_FirstWorkEvt, Hang());
    Start(NewWork(Succeed));
    ASSERT_TRUE(Hangs());

    SetEngineCommand(p_WorkAssignedEvt, Shell("echo >assigned"));
    const UID waiting = Start(NewWork(Succeed));
    ASSERT_TRUE(Eventually([this] { return !Written("assigned").empty(); }));
    Stop(waiting, JobStatus::Complete);
    EXPECT_EQ(m_Master.Take<ProcessingWorkMsg>()->m_WorkID, waiting);
}

TEST_F(EngineCommand, OfTheFirstWorkHoldsUpTheJobUntilItHasSucceeded)
{
    SetEngineCommand(p_FirstWorkEvt, Hang());
    const UID first = Start(NewWork(Succeed));
    ASSERT_TRUE(Hangs());
    Start(NewWork(Succeed));
    EXPECT_TRUE(Eventually([this] {
        return testing::Value(m_Changes.Copy(), Contains(StartsWith("Note=Waiting for")));
    })) << "the master takes a unit back that reports nothing";

    SetEngineCommand(p_FirstWorkEvt, Shell("echo x >>done"));
    Stop(first, JobStatus::UserAborted);
    EXPECT_EQ(Reported<ProcessingWorkMsg>(), JobStatus::UserAborted);
    EXPECT_EQ(Reported<ProcessingWorkMsg>(), JobStatus::InProgress);
    EXPECT_EQ(Reported(), JobStatus::Complete);
    StartAndWait(NewWork());
    EXPECT_EQ(Written("done"), "x\n");
}

TEST_F(EngineCommand, SeesWhyTheUnitHasFailed)
{
    SetEngineCommand(p_WorkPostExecuteUnsuccessfulEvt,
                     Shell("echo $(LastError), $(OutputLogFile) >log"));
    StartAndWait(NewWork([](Job& work) {
        work.DoWorkParameterChange(p_OutputLogFile, "/unit.log");
        work.DoWorkParameterChange(p_LastError, "no license");
        return JobStatus::Unsuccessful;
    }));
    EXPECT_EQ(Reported(), JobStatus::Unsuccessful);
    EXPECT_EQ(Written("log"), "no license, /unit.log\n");
}

TEST_F(EngineCommand, StillCleansUpAfterAStoppedRender)
{
    SetEngineCommand(p_WorkPostExecuteUnsuccessfulEvt, Shell("echo cleaned >log"));
    Stop(StartAndWait(NewWork()), JobStatus::UserAborted);
    EXPECT_EQ(Reported(), JobStatus::UserAborted);
    EXPECT_EQ(Written("log"), "cleaned\n");
}

TEST_F(EngineCommand, ThatHangsDoesNotPreventAShutdown)
{
    SetEngineCommand(p_WorkPostExecuteEvt, Hang());
    StartAndWait(NewWork());
    m_Threads.ShutdownAll(/*grace=*/50ms);
    EXPECT_EQ(Reported(), JobStatus::AdministratorAbort);
}

TEST_F(EngineCommand, RunsOncePerParameterChangeAndFinishedJob)
{
    SetEngineCommand(p_WorkParameterChangedEvt, "true");
    SetEngineCommand(p_FinishedJobEvt, Shell("echo $(Name) >>log"));
    const auto unit = NewWork();
    StartAndWait(unit);
    StartAndWait(NewWork());

    unit->DoWorkParameterChange("Scene", "changed");
    EXPECT_THAT(m_Changes.Copy(), Contains(StartsWith("Note=Engine event")).Times(1));

    FinishedJobMsg::Create(m_Job)->CallHandlers();
    EXPECT_TRUE(Eventually([this] { return Written("log") == "Shot\n"; }));
}

TEST_F(EngineCommand, DoesNotRevealAPassword)
{
    m_Job->Set("Password", "hunter2");
    SetEngineCommand(p_WorkStartedEvt, Shell("echo $(Password) >log"));
    StartAndWait(NewWork());

    EXPECT_EQ(Written("log"), "hunter2\n");
    EXPECT_THAT(m_Changes.Copy(), ElementsAre(HasSubstr("echo $(Password)")));
    EXPECT_THAT(Logged(), Not(HasSubstr("hunter2")));
}

}
