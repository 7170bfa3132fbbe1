#include <plonix/distributornames.h>
#include <plonix/enginemessages.h>
#include <plonix/infomessages.h>
#include <plonix/localcopies.h>
#include <plonix/settingmessages.h>

#include "announce.h"
#include "testworker.h"

namespace {

using namespace test;
using namespace testing;

class UnitOfWork : public WorkerFixture {
protected:
    template <class... EventClass>
    void RecordEvents()
    {
        const auto record = [this](auto& event) { m_Events.Lock()->push_back(event.TypeName()); };
        (EventClass::AddHandler(&m_Receiver, record), ...);
    }
    ~UnitOfWork() override { Settle(); }

    Guarded<vector<std::string>> m_Events;
};

TEST_F(UnitOfWork, RunsBetweenItsEventsInItsOwnEnvironment)
{
    RecordEvents<WorkAssignedEvt, FirstWorkEvt, WorkStartedEvt, WorkPostExecuteSuccessfulEvt,
                 WorkFinishedSuccessfulEvt>();
    const auto unit = NewWork([this](Job& work) {
        m_Events.Lock()->push_back("Execute");
        EXPECT_EQ(Platform::GetEnv("PLONIX_WORK_ID"), work.ID().ToString());
        return JobStatus::Complete;
    });

    StartAndWait(unit);
    EXPECT_EQ(Reported(), JobStatus::Complete);
    Settle();
    EXPECT_THAT(m_Events.Copy(),
                ElementsAre("WorkAssignedEvt", "FirstWorkEvt", "WorkStartedEvt", "Execute",
                            "WorkPostExecuteSuccessfulEvt", "WorkFinishedSuccessfulEvt"));
    EXPECT_TRUE(unit->FinishedTime());
    EXPECT_EQ(Platform::GetEnv("PLONIX_WORK_ID"), "");
}

TEST_F(UnitOfWork, IsFirstWorkAgainAfterItsJobHasFinished)
{
    RecordEvents<FirstWorkEvt>();
    StartAndWait(NewWork());
    StartAndWait(NewWork());
    EXPECT_EQ(m_Events.Copy().size(), 1u);

    FinishedJobMsg::Create(m_Job)->CallHandlers();
    EXPECT_EQ(m_Jobs.Find(m_Job->ID()), nullptr);
    StartAndWait(NewWork());
    EXPECT_EQ(m_Events.Copy().size(), 2u);
}

TEST_F(UnitOfWork, IsStoppedWithoutAffectingTheOthers)
{
    const UID other = StartAndWait(NewWork());
    const UID stopped = StartAndWait(NewWork());

    Stop(stopped, JobStatus::PermanentlyCanceled);
    const auto result = m_Master.Take<FinishedWorkMsg>();
    EXPECT_EQ(result->m_WorkID, stopped);
    EXPECT_EQ(result->m_Status, JobStatus::PermanentlyCanceled);
    EXPECT_THAT(m_Changes.Copy(), ElementsAre("Note=INTERRUPTED: Test"));

    m_Threads.ShutdownAll();
    const auto aborted = m_Master.Take<FinishedWorkMsg>();
    EXPECT_EQ(aborted->m_WorkID, other);
    EXPECT_EQ(aborted->m_Status, JobStatus::AdministratorAbort);
}

TEST_F(UnitOfWork, IsNotExecutedAfterAStopDuringItsStaggerDelay)
{
    const UID unit = Start(NewWork(Succeed), 2h + 30min);
    ASSERT_TRUE(Eventually([this] { return !m_Changes.Copy().empty(); }));
    EXPECT_THAT(m_Changes.Copy(), ElementsAre("Note=Starting stagger delay 2 h 30 m"));

    Stop(unit, JobStatus::UserAborted);
    EXPECT_EQ(Reported<ProcessingWorkMsg>(), JobStatus::UserAborted);
    Settle();
    EXPECT_EQ(m_Master.Count(), 0u);
}

TEST_F(UnitOfWork, EndsExactlyOnceWheneverTheStopArrives)
{
    for (int i = 0; i < 200; ++i) {
        const UID unit = Start(NewWork());
        std::this_thread::sleep_for(i * 5us);
        Stop(unit, JobStatus::UserAborted);

        int status = Reported<ProcessingWorkMsg>();
        if (status == JobStatus::InProgress)
            status = Reported();
        ASSERT_EQ(status, JobStatus::UserAborted);
    }
    Settle();
    EXPECT_EQ(m_Master.Count(), 0u);
}

TEST_F(UnitOfWork, ThatIsUnknownIsReportedAsLost)
{
    Stop(UID(true), JobStatus::UserAborted);
    EXPECT_EQ(Reported(), JobStatus::Lost);
}

TEST_F(UnitOfWork, IsUnsuccessfulAfterAnExceptionInItsStart)
{
    WorkStartedEvt::AddHandler(&m_Receiver, [](Event&) { throw std::runtime_error("broken"); });
    Start(NewWork(Succeed));
    EXPECT_EQ(Reported<ProcessingWorkMsg>(), JobStatus::Unsuccessful);
    EXPECT_THAT(m_Changes.Copy(), Contains("LastError=JobThread startup threw exception: broken"));
}

TEST_F(UnitOfWork, IsUnsuccessfulAfterAnExceptionInItsRun)
{
    RecordEvents<WorkPostExecuteUnsuccessfulEvt>();
    StartAndWait(NewWork([](Job&) -> int { throw std::runtime_error("broken"); }));
    EXPECT_EQ(Reported(), JobStatus::Unsuccessful);
    EXPECT_THAT(m_Changes.Copy(), Contains("Note=broken"));
    EXPECT_EQ(m_Events.Copy().size(), 1u);
}

TEST_F(UnitOfWork, IsUnsuccessfulIfItsImagesWouldBeDeletedWithTheCopyOfItsScene)
{
    const String copies = File::GetTempDir() / "LocalCopies" / m_Job->ID().ToString();
    const String images = copies + "/images/a.0001.exr \"" + copies + "/2/a b.exr\"";
    const String parent = Path(copies).Branch().Branch().Leaf();
    const struct {
        OptionMap values;
        const char* engineEvent = nullptr;
        int status = JobStatus::Complete;
    } cases[] = {
        {.values = {}, .status = JobStatus::Unsuccessful},
        {.values = {{p_WorkFinishedUnsuccessfulEvt, "true"}, {p_EngineCleanupEvt, "true"}},
         .status = JobStatus::Unsuccessful},
        {.values = {{p_ImageFileList, images + " /out/a.exr"}}},
        {.values = {{p_ImageFileList, ""}}},
        {.values = {{p_ImageFileList, "/out/a.exr \"/out/LocalCopies/c d.exr\""}},
         .status = JobStatus::Unsuccessful},
        {.values = {{p_ImageFileList, "/out/" + parent + "_a.exr"}},
         .status = JobStatus::Unsuccessful},
        {.values = {{p_ImageFileList, "/net/" + parent + "1/tmp/a.exr"}}},
        {.values = {{p_ImageFileList, File::GetTempDir() / "a.exr"}}},
        {.values = {{p_TranslateSceneContents, "no"}}},
        {.values = {{p_CheckImages, "no"}}},
        {.values = {{"Scene", "$(joblocalfolder.Enquote)"}}},
        {.values = {{p_WorkPostExecuteEvt, "true"}}},
        {.values = {}, .engineEvent = p_WorkFinishedSuccessfulEvt},
    };
    for (const auto& c : cases) {
        const auto unit = NewWork(Succeed);
        unit->Set(p_ImageFileList, images);
        unit->Set(p_ImageFile, copies + "/2/a b.exr");
        for (const auto& [name, value] : c.values)
            unit->Set(name, value);
        if (c.engineEvent)
            SetEngineCommand(c.engineEvent, "true");
        StartAndWait(unit);
        EXPECT_EQ(Reported(), c.status) << unit->ToString();
    }
    for (const char* error :
         {"/2/a b.exr' would be deleted", "'/out/LocalCopies/c d.exr' is named"}) {
        EXPECT_THAT(m_Changes.Copy(), Contains(AllOf(StartsWith("LastError="), HasSubstr(error))));
    }
    EXPECT_THAT(localcopies::GetJobs(), IsEmpty()) << "the check must not create a directory";
}

TEST_F(UnitOfWork, IsUnsuccessfulIfNoThreadCanBeCreated)
{
    pthread_attr_t normal, impossible;
    pthread_getattr_default_np(&normal);
    pthread_attr_init(&impossible);
    pthread_attr_setstacksize(&impossible, size_t{1} << 60);

    pthread_setattr_default_np(&impossible);
    const UID unit = Start(NewWork(Succeed));
    pthread_setattr_default_np(&normal);
    pthread_attr_destroy(&normal);

    EXPECT_EQ(Reported<ProcessingWorkMsg>(), JobStatus::Unsuccessful);
    m_Threads.Results().Forget(unit);
    EXPECT_THAT(m_Threads.Units(), IsEmpty());
}

TEST_F(UnitOfWork, FollowsChangesOfItsJob)
{
    const auto unit = NewWork();
    StartAndWait(unit);

    JobParameterMsg::Create(m_Job->ID(), "Scene", "second")->CallHandlers();
    JobParameterMsg::Create(m_Job->ID(), p_Status, "-1")->CallHandlers();
    JobParameterMsg::Create(UID(true), "Scene", "another job")->CallHandlers();
    EXPECT_EQ(unit->Get("Scene"), "second");
    EXPECT_EQ(unit->Status(), JobStatus::InProgress);

    m_Job->Set("Scene", "third");
    JobMsg::Create(m_Job)->CallHandlers();
    JobMsg::Create(NewJob(m_Job->Type(), {{"Scene", "another job"}}))->CallHandlers();
    EXPECT_EQ(unit->Get("Scene"), "third");
    EXPECT_THAT(m_Jobs.IDs(), ElementsAre(m_Job->ID()));
}

/// Returns what a new connection asks about the jobs with local copies, or null.
std::shared_ptr<QueryJobsMsg> Connect(EngineRecord& engine, WorkThreads& threads)
{
    FakeMaster master;
    AnnounceEngine(master, engine, threads);
    master.Take<GetDefaultEngineMsg>();
    master.Take<EngineConnectMsg>();
    master.Take<GetMasterOptionsMsg>();
    master.Take<NotifyOnEventMsg>();
    return master.Count() > 0 ? master.Take<QueryJobsMsg>() : nullptr;
}

TEST_F(UnitOfWork, KeepsItsLocalCopiesUnlikeJobsThatHaveEndedMeanwhile)
{
    const auto ended = NewJob(m_Job->Type());
    const auto pending = NewJob(m_Job->Type());
    const auto unknown = NewJob(m_Job->Type());
    EXPECT_FALSE(Connect(m_Engine, m_Threads));
    for (const auto& job : {m_Job, ended, pending, unknown})
        job->GetJobLocalFolder();
    const auto question = Connect(m_Engine, m_Threads);
    ASSERT_TRUE(question);
    EXPECT_TRUE(ended->Found(question->m_Query));
    EXPECT_FALSE(NewJob(m_Job->Type())->Found(question->m_Query));

    StartAndWait(NewWork());
    m_Job->SetStatus(JobStatus::Complete);
    ended->SetStatus(JobStatus::Complete);
    const auto hasCopies = [](const auto& job) {
        return File::Exists(File::GetTempDir() / "LocalCopies" / job->ID().ToString());
    };
    JobMsg::Create(ended)->CallHandlers();
    EXPECT_TRUE(hasCopies(ended)) << "the job's cleanup follows";
    StartJobInfoMsg::Create()->CallHandlers();
    for (const auto& job : {m_Job, ended, pending})
        JobMsg::Create(job)->CallHandlers();
    EndJobInfoMsg::Create()->CallHandlers();
    EXPECT_FALSE(hasCopies(ended));
    for (const auto& job : {m_Job, pending, unknown})
        EXPECT_TRUE(hasCopies(job));
}

class WorkResult : public WorkerFixture {
protected:
    /// Runs a unit, and loses its result.
    UID Finish(Run run = Succeed)
    {
        const UID unit = StartAndWait(NewWork(std::move(run)));
        m_Master.Take<FinishedWorkMsg>();
        Settle();
        return unit;
    }

    static void Acknowledge(const UID& unit)
    {
        FinishedWorkMsg::Create(unit, JobStatus::Complete)->CallHandlers();
    }

    void ResendAfter(std::chrono::hours elapsed)
    {
        m_Threads.Results().Resend(WorkResults::Clock::now() + elapsed, /*age=*/1h);
    }
};

TEST_F(WorkResult, IsRepeatedUntilItIsAcknowledged)
{
    const UID unit = Finish();
    ResendAfter(0h);
    EXPECT_EQ(m_Master.Count(), 0u) << "not due yet";

    ResendAfter(2h);
    ResendAfter(4h);
    EXPECT_EQ(m_Master.Count(), 1u) << "the first repetition is still queued";
    EXPECT_EQ(Reported(), JobStatus::Complete);

    Stop(unit, JobStatus::UserAborted);
    ResendAfter(6h);
    EXPECT_EQ(Reported(), JobStatus::Complete) << "a stop must not turn it into Lost";

    Acknowledge(unit);
    ResendAfter(8h);
    EXPECT_EQ(m_Master.Count(), 0u);
}

TEST_F(WorkResult, IsKeptForAUnitThatDidNotStart)
{
    SetEngineCommand(p_WorkAssignedEvt, "false");
    Start(NewWork(Succeed));
    m_Master.Take<ProcessingWorkMsg>();
    Settle();

    ResendAfter(2h);
    EXPECT_EQ(Reported(), JobStatus::Unsuccessful);
}

TEST_F(WorkResult, IsNotAcknowledgedInAdvance)
{
    const UID unit = StartAndWait(NewWork());
    Acknowledge(unit);
    Settle();
    EXPECT_TRUE(m_Threads.Results().IsKept(unit));
}

TEST_F(WorkResult, FollowsTheRepeatedReportsOfPartialImagesOnANewConnection)
{
    const UID kept = Finish([](Job& work) {
        work.DoWorkParameterChange(p_SharedOutput, "engine:first");
        return JobStatus::Complete;
    });
    const auto running = NewWork(); // for example its event command after the render
    StartAndWait(running);
    running->DoWorkParameterChange(p_SharedOutput, "engine:second");
    AnnounceEngine(m_Master, m_Engine, m_Threads);

    m_Master.Take<GetDefaultEngineMsg>();
    m_Master.Take<EngineConnectMsg>();
    map<UID, String> images;
    for (int i = 0; i < 2; ++i) {
        const auto report = m_Master.Take<WorkParameterChangedMsg>();
        EXPECT_EQ(report->m_Name, p_SharedOutput);
        images[report->m_JobID] = report->m_Value;
    }
    EXPECT_THAT(
        images,
        UnorderedElementsAre(Pair(kept, "engine:first"), Pair(running->ID(), "engine:second")));
    EXPECT_EQ(m_Master.Take<FinishedWorkMsg>()->m_WorkID, kept);
}

TEST_F(WorkResult, FollowsTheListOfUnitsOnANewConnection)
{
    const UID kept = Finish();
    const UID running = StartAndWait(NewWork());
    AnnounceEngine(m_Master, m_Engine, m_Threads);

    m_Master.Take<GetDefaultEngineMsg>();
    const auto connect = m_Master.Take<EngineConnectMsg>();
    EXPECT_TRUE(connect->Online());
    vector<UID> listed;
    for (const std::shared_ptr<Job>& unit : connect->m_Work) {
        listed.push_back(unit->ID());
        EXPECT_EQ(unit->Status(), JobStatus::InProgress);
    }
    EXPECT_THAT(listed, UnorderedElementsAre(kept, running));

    const auto result = m_Master.Take<FinishedWorkMsg>();
    EXPECT_EQ(result->m_WorkID, kept);
    EXPECT_EQ(result->m_Status, JobStatus::Complete);
    EXPECT_THAT(m_Master.Take<GetMasterOptionsMsg>()->m_Names, ElementsAre("OutputFileCleanup"));
    EXPECT_THAT(m_Master.Take<NotifyOnEventMsg>()->m_IDs, Contains(FinishedJobEvt::TYPE()));
}

TEST_F(WorkResult, FollowsItsListedUnitDespiteALateAcknowledgement)
{
    struct AcknowledgingMaster : FakeMaster {
        void SendFirst(const std::shared_ptr<plonix::Message>& message) override
        {
            if (message->Type() == EngineConnectMsg::TYPE())
                Acknowledge(EngineConnectMsg::From(message)->m_Work.front()->ID());
        }
    } master;

    Finish();
    AnnounceEngine(master, m_Engine, m_Threads);
    EXPECT_EQ(m_Master.Count(), 1u) << "the master would wait for the unit forever";
}

TEST_F(WorkResult, ReleasesTheUnitOnceItIsAcknowledged)
{
    std::weak_ptr<Job> unit;
    Acknowledge(Finish([&](Job& work) {
        unit = work.weak_from_this();
        return JobStatus::Complete;
    }));
    EXPECT_TRUE(Eventually([&] { return unit.expired(); }));
    EXPECT_EQ(JobEventHandler::WatchedJobCount(), 0u);
}

}
