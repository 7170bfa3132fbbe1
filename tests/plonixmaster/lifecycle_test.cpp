// Jobs and their units, from submission to deletion.

#include <filesystem>

#include <plonix/archivemessages.h>
#include <plonix/dispatchmessages.h>
#include <plonix/infomessages.h>
#include <plonix/modules.h>
#include <plonix/processnames.h>
#include <plonix/productevents.h>
#include <plonix/rendernames.h>
#include <plonix/repeatmergejob.h>
#include <plonix/workevents.h>
#include <plonixlib/distributedjobs.h>

#include "lifecycle/jobending.h"
#include "lifecyclefarm.h"
#include "mirrorstream.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::SizeIs;

using JobLifecycle = LifecycleTest;

TEST_F(JobLifecycle, RunsEveryFrameAndFinishesOnce)
{
    const auto finished = Count<FinishedJobEvt>();
    const UID job = Submit(NewSequenceJob("1-2", {{p_GPUs, "1"}}));
    EXPECT_THAT(farm.host.Take<JobMsg>(user), SizeIs(1));
    farm->watchers.AddWatch(job, user);

    const Unit first = RunUnit(engine);
    EXPECT_EQ(StatusOf(job), JobStatus::InProgress);
    engine.Finish(first);
    EXPECT_THAT(engine.Take<FinishedWorkMsg>(), SizeIs(1)) << "the worker waits for this";
    EXPECT_EQ(StatusOf(job), JobStatus::Pending);

    engine.Finish(RunUnit(engine));
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
    EXPECT_EQ(*finished, 1);
    EXPECT_THAT(farm.host.Take<FinishedJobMsg>(user), SizeIs(1));
    EXPECT_EQ(engine.Record()->History().back().text, "Finished Job: 0002 - Complete");
    ExpectNothingBooked(engine);
}

TEST_F(JobLifecycle, NewJobLosesItsRunTimeValuesAndGetsItsPoolID)
{
    const UID pool(true);
    farm->pools.Insert(pool, "Fast");
    const auto job = NewSequenceJob(
        "1", {{p_Pool, "Fast"}, {p_Status, "7"}, {p_FinishedTime, "5"}, {p_Note, "Night"}});
    const Time created(2020, 1, 1, 0, 0, 0, 0);
    job->SetCreated(-created);
    job->Set(p_JobIsDeleted, "1");

    const auto held = farm->jobs.Find(Submit(job));
    EXPECT_EQ(held->Status(), JobStatus::Pending);
    EXPECT_EQ(held->FinishedTime(), Time());
    EXPECT_FALSE(held->Has(p_JobIsDeleted)) << "it would be deleted when it ends";
    EXPECT_EQ(held->Created(), created);
    EXPECT_EQ(held->Pool(), pool);
    EXPECT_EQ(StatusOf(Submit(NewSequenceJob("1", {{p_Status, "-1"}}))), JobStatus::Paused);
}

TEST_F(JobLifecycle, JobThatCannotBeSavedIsRefused)
{
    const auto job = NewSequenceJob("1");
    farm->watchers.AddWatch(NewJobEvt::TYPE(), user);
    std::filesystem::create_directories(farm->database.FileOf(job->ID(), ".job/obstacle").c_str());
    farm.host.Take(user); // the job's product may just have been announced

    EXPECT_EQ(StatusOf(Submit(job)), std::nullopt);
    const auto answers = farm.host.Take(user);
    ASSERT_THAT(answers, SizeIs(1));
    EXPECT_EQ(answers[0]->Type(), RequestFailedMsg::TYPE());
}

TEST_F(JobLifecycle, JobWhoseStartCannotBeReadIsPausedAndSaysWhy)
{
    const auto sent = NewSequenceJob("1", {{p_StartAfter, "next wek"}, {p_Note, "hero"}});
    const UID job = sent->ID();
    // A client sends its job again if the connection breaks before the answer.
    for (int round = 0; round < 2; ++round) {
        Submit(sent);
        EXPECT_EQ(StatusOf(job), JobStatus::Paused);
        EXPECT_THAT(farm->jobs.Find(job)->Note(), MatchesRegex("hero; .*: next wek"));
    }

    SetParameter(job, p_Status, "0");
    farm.host.Take(user);
    SetParameter(job, p_StartAfter, "next wek");
    EXPECT_THAT(farm.host.Take<RequestFailedMsg>(user), SizeIs(1));
    EXPECT_EQ(StatusOf(job), JobStatus::Pending);

    // Earlier versions have stored the value.
    farm->jobs.FindAndLock(job)->Set(p_StartAfter, "next wek");
    farm->jobs.FindAndLock(job).Publish();
    Submit(farm->jobs.Find(job));
    EXPECT_EQ(StatusOf(job), JobStatus::Pending);

    EXPECT_EQ(StatusOf(Submit(NewSequenceJob("1", {{p_StartAfter, "now"}}))), JobStatus::Pending);
}

TEST_F(JobLifecycle, OnlyAFinalStatusTakesAFrameOffTheJob)
{
    using namespace JobStatus;
    const std::pair<int, bool> cases[] = {{UserAborted, true},
                                          {Unsuccessful, true},
                                          {Lost, true},
                                          {Restarted, true},
                                          {Orphaned, true},
                                          {Complete, false},
                                          {PermanentlyCanceled, false},
                                          {PermanentlyFailed, false},
                                          {AdministratorCancel, false}};
    for (const auto& [status, runsAgain] : cases) {
        SCOPED_TRACE(status);
        const UID job = Submit(NewSequenceJob("1"));
        engine.Finish(RunUnit(engine), status);
        EXPECT_EQ(StatusOf(job), runsAgain ? Pending : Complete);
        if (runsAgain)
            engine.Finish(RunUnit(engine));
        EXPECT_EQ(StatusOf(job), Complete);
    }
}

TEST_F(JobLifecycle, UnitThatFailsToStartIsRequeuedAndCounted)
{
    const UID job = Submit(NewSequenceJob("1"));
    engine.Start(Dispatch(engine).at(0), JobStatus::Unsuccessful);

    EXPECT_EQ(Failures::EngineJobFailuresCount(engine.ID(), job), 1u);
    ExpectNothingBooked(engine);
    EXPECT_THAT(Dispatch(engine), SizeIs(1));
}

TEST_F(JobLifecycle, OnlyTheFirstEndOfAUnitTakesEffect)
{
    const UID job = Submit(NewSequenceJob("1"));
    const Unit unit = RunUnit(engine);
    int ends = 0;
    WorkFinishedEvt::AddHandler(&receiver, [&](WorkFinishedEvt&) {
        ++ends;
        engine.Finish(unit, JobStatus::Complete);
        KillZombie(*farm, unit->ID(), JobStatus::PermanentlyCanceled);
    });

    engine.Finish(unit, JobStatus::Unsuccessful);
    EXPECT_EQ(ends, 1);
    EXPECT_EQ(StatusOf(job), JobStatus::Pending);
}

TEST_F(JobLifecycle, HandlersThatThrowOrVetoDoNotKeepAJobOpen)
{
    const auto fail = [](auto&) { throw std::runtime_error("handler"); };
    WorkStartedEvt::AddHandler(&receiver, fail);
    WorkFinishedEvt::AddHandler(&receiver, fail);
    FinishedJobEvt::AddHandler(&receiver, fail);
    DeletingJobEvt::AddHandler(&receiver, fail);
    int calls = 0;
    WorkFinishedParameterEvt::AddHandler(&receiver, [&](WorkFinishedParameterEvt& event) {
        event.allow = false;
        if (++calls == 2)
            fail(event);
    });

    const UID job = Submit(NewSequenceJob("1-2", {{p_FinishDisposition, "1"}}));
    engine.Finish(RunUnit(engine));
    engine.Finish(RunUnit(engine));
    EXPECT_EQ(StatusOf(job), std::nullopt);
    ExpectNothingBooked(engine);
}

TEST_F(JobLifecycle, FailedFirstWorkCommandDoesNotReopenAJob)
{
    bool cancel = false;
    FirstWorkEvt::AddHandler(&receiver, [&](FirstWorkEvt& event) {
        if (cancel)
            SetParameter(event.job->ID(), p_Status, "8");
        event.job->SetStatus(JobStatus::Unsuccessful);
    });
    Submit(NewSingleJob({{p_CPUs, "1"}}));
    EXPECT_THAT(Dispatch(engine), SizeIs(1));

    cancel = true;
    const UID job = Submit(NewSequenceJob("1-3", {{p_CPUs, "1"}}));
    EXPECT_THAT(Dispatch(engine), SizeIs(1));
    EXPECT_EQ(StatusOf(job), JobStatus::PermanentlyCanceled);
}

TEST_F(JobLifecycle, UnitIsNotSentToAnEngineThatReconnectedDuringItsEvents)
{
    Submit(NewSequenceJob("1"));
    WorkAssignedEvt::AddHandler(&receiver, [&](Event&) {
        engine.Disconnect();
        engine.Connect();
    });

    EXPECT_THAT(Dispatch(engine), IsEmpty());
    ExpectNothingBooked(engine);
}

TEST_F(JobLifecycle, UnknownUnitIsStoppedWhenItStartsButNotWhenItEnds)
{
    const Unit unknown = NewUnit(*NewSequenceJob("1"));
    engine.Start(unknown);
    EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::Orphaned));

    engine.Finish(unknown);
    const auto answers = farm.host.Take(engine.client);
    ASSERT_THAT(answers, SizeIs(1));
    EXPECT_EQ(answers[0]->Type(), FinishedWorkMsg::TYPE());
}

TEST_F(JobLifecycle, FailedValidationFailsTheJob)
{
    ValidateJobEvt::AddHandler(&receiver, [](ValidateJobEvt& event) { event.valid = false; });
    const UID job = Submit(NewSequenceJob("1"));
    engine.Finish(RunUnit(engine));
    EXPECT_EQ(StatusOf(job), JobStatus::PermanentlyFailed);
}

TEST_F(JobLifecycle, JobThatGetsMoreFramesDuringValidationContinues)
{
    const UID job = Submit(NewSequenceJob("1"));
    ValidateJobEvt::AddHandler(&receiver,
                               [&](ValidateJobEvt&) { SetParameter(job, p_Range, "5"); });
    engine.Finish(RunUnit(engine));
    EXPECT_NE(StatusOf(job), JobStatus::Complete);

    engine.Finish(RunUnit(engine));
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
}

TEST_F(JobLifecycle, JobThatIsDeletedDuringValidationIsDeletedOnce)
{
    const auto finished = Count<FinishedJobEvt>();
    const auto deleted = Count<DeletingJobEvt>();
    const UID job = Submit(NewSequenceJob("1", {{p_FinishDisposition, "1"}}));
    ValidateJobEvt::AddHandler(&receiver, [&](ValidateJobEvt&) { Delete(job, false); });
    DeletingJobEvt::AddHandler(&receiver, [&](DeletingJobEvt&) { Delete(job, false); });

    engine.Finish(RunUnit(engine));
    EXPECT_EQ(StatusOf(job), std::nullopt);
    EXPECT_EQ(*finished, 1);
    EXPECT_EQ(*deleted, 1);
}

TEST_F(JobLifecycle, CanceledJobCanBeResumedAndFinishesAgain)
{
    for (const auto& submitted : {NewSequenceJob("1"), NewSingleJob()}) {
        const auto finished = Count<FinishedJobEvt>();
        const UID job = Submit(submitted);
        SetParameter(job, p_Status, "8");
        SetParameter(job, p_Status, "0");
        engine.Finish(RunUnit(engine));

        EXPECT_EQ(StatusOf(job), JobStatus::Complete);
        EXPECT_EQ(*finished, 2);
    }
}

TEST_F(JobLifecycle, CanceledJobCanBeResumedWhileItsLastUnitRuns)
{
    for (const auto& submitted : {NewSequenceJob("1"), NewSingleJob()}) {
        const UID job = Submit(submitted);
        const Unit unit = RunUnit(engine);
        SetParameter(job, p_Status, "8");
        SetParameter(job, p_Status, "0");
        engine.Finish(unit, JobStatus::Unsuccessful);
        EXPECT_EQ(StatusOf(job), JobStatus::Pending);
    }
}

TEST_F(JobLifecycle, CompleteJobStaysComplete)
{
    for (const auto& submitted : {NewSequenceJob("1"), NewSingleJob()}) {
        const auto finished = Count<FinishedJobEvt>();
        const UID job = Submit(submitted);
        engine.Finish(RunUnit(engine));
        farm.host.Take(user);

        for (const char* status : {"-1", "0", "8"}) {
            const auto edited = farm->jobs.Find(job);
            edited->Set(p_Status, status);
            for (const bool updatesJob : {false, true}) {
                if (updatesJob)
                    Submit(edited);
                else
                    SetParameter(job, p_Status, status);
                const auto answers = farm.host.Take(user);
                ASSERT_THAT(answers, SizeIs(1));
                ASSERT_EQ(answers[0]->Type(), JobMsg::TYPE());
                EXPECT_EQ(JobMsg::From(answers[0])->m_Job->Status(), JobStatus::Complete);
                EXPECT_EQ(StatusOf(job), JobStatus::Complete);
            }
        }
        EXPECT_EQ(*finished, 1);
    }
}

TEST_F(JobLifecycle, OtherEndedJobsCanOnlyContinueOrEndDifferently)
{
    const std::pair<const char*, Unit> cases[] = {{"7", NewSequenceJob("1")},
                                                  {"8", NewSequenceJob("1")},
                                                  {"9", NewSingleJob()},
                                                  {"14", NewSingleJob()}};
    for (const auto& [end, submitted] : cases) {
        SCOPED_TRACE(end);
        const UID job = Submit(submitted);
        SetParameter(job, p_Status, end);
        SetParameter(job, p_FinishedTime, "5");
        for (const char* late : {"-1", "2", "4"}) {
            SetParameter(job, p_Status, late);
            EXPECT_EQ(StatusOf(job), String(end).Int()) << late;
        }
        SetParameter(job, p_Status, "12");
        EXPECT_EQ(StatusOf(job), JobStatus::Orphaned);

        SetParameter(job, p_Status, "0");
        EXPECT_EQ(farm->jobs.Find(job)->FinishedTime(), Time());
        engine.Finish(RunUnit(engine));
        EXPECT_EQ(StatusOf(job), JobStatus::Complete);
    }
}

TEST_F(JobLifecycle, CanceledJobWithoutWorkLeftCompletesIfItContinues)
{
    const UID job = Submit(NewSequenceJob("1"));
    const Unit unit = RunUnit(engine);
    SetParameter(job, p_Status, "8");
    engine.Finish(unit);
    EXPECT_EQ(StatusOf(job), JobStatus::PermanentlyCanceled);

    farm->watchers.AddWatch(job, user);
    farm.host.Take(user);
    SetParameter(job, p_Status, "0");
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
    EXPECT_EQ(farm.host.Take(user).back()->Type(), FinishedJobMsg::TYPE());
}

TEST_F(JobLifecycle, EditFromAnOldCopyDoesNotFinishAJobAgain)
{
    const auto finished = Count<FinishedJobEvt>();
    const UID job = Submit(NewSequenceJob("1"));
    const Unit unit = RunUnit(engine);
    const auto whileRunning = farm->jobs.Find(job);
    engine.Finish(unit);

    whileRunning->SetName("Renamed");
    Submit(whileRunning);
    EXPECT_EQ(farm->jobs.FindPublished(job)->Name(), "Renamed");
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
    EXPECT_EQ(*finished, 1);
}

TEST_F(JobLifecycle, EditFromAnOldCopyDoesNotReopenAJob)
{
    for (const auto& submitted : {NewSequenceJob("1-2"), NewSingleJob()}) {
        for (const char* end : {"7", "8"}) {
            const auto old = SDuplicateJob(*submitted, /*copyDistributor=*/true);
            old->SetID(UID(true));
            const UID job = Submit(old);
            SetParameter(job, p_Status, end);
            Submit(old);
            EXPECT_EQ(StatusOf(job), String(end).Int());
        }
    }
}

TEST_F(JobLifecycle, JobWithoutAnIDGetsOne)
{
    const auto submitted = NewSequenceJob("1");
    submitted->SetID(UID::Null);
    farm.Receive(user, JobMsg::Create(submitted));
    EXPECT_THAT(farm->jobs.GetAllJobs(), testing::ElementsAre(testing::Ne(UID::Null)));
}

TEST_F(JobLifecycle, EditThatRemovesTheRemainingWorkValidatesAndFinishes)
{
    const auto validated = Count<ValidateJobEvt>();
    const UID job = Submit(NewSequenceJob("1-2"));
    engine.Finish(RunUnit(engine));

    SetParameter(job, p_Range, "1");
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
    EXPECT_EQ(*validated, 1);
}

TEST_F(JobLifecycle, EditsDoNotCompleteASingleJobThatHasNotRun)
{
    const UID job = Submit(NewSingleJob());
    const Unit unit = RunUnit(engine);
    const auto whileRunning = farm->jobs.Find(job);
    Submit(whileRunning);
    EXPECT_EQ(StatusOf(job), JobStatus::InProgress);

    engine.Finish(unit, JobStatus::Unsuccessful);
    Submit(whileRunning);
    EXPECT_EQ(StatusOf(job), JobStatus::Pending);
}

TEST_F(JobLifecycle, ResumingASingleJobDoesNotStartItAgain)
{
    const UID job = Submit(NewSingleJob());
    const Unit unit = RunUnit(engine);
    SetParameter(job, p_Status, "-1");
    SetParameter(job, p_Status, "0");

    RemoteEngine other(farm, "Other");
    other.Connect();
    Dispatch(other);
    EXPECT_THAT(farm->work.GetAll(), SizeIs(1));
    engine.Finish(unit, JobStatus::Unsuccessful);
    EXPECT_EQ(StatusOf(job), JobStatus::Pending);
}

/// Earlier versions did not store that a job has begun.
void SaveAsEarlierVersion(TestFarm& farm, const UID& job)
{
    LockedJob held = farm->jobs.FindAndLock(job);
    held->Clear(p_JobHasBegun);
    held.Save(LockedJob::Relay::Yes);
}

TEST_F(JobLifecycle, OnlyOneUnitIsTheFirstOfItsJobWhateverHappensToTheMaster)
{
    const std::pair<const char*, std::function<void(const UID&, const Unit&)>> cases[] = {
        {"never starts", [&](auto&, auto& unit) { engine.Start(unit, JobStatus::Lost); }},
        {"still runs", [&](auto&, auto& unit) { engine.Start(unit); }},
        {"has failed", [&](auto&, auto& unit) { engine.Finish(unit, JobStatus::Unsuccessful); }},
        {"is complete", [&](auto&, auto& unit) { engine.Finish(unit); }},
        {"runs while an older copy of its job is edited",
         [&](const UID& job, auto&) {
             const auto copy = farm->jobs.Find(job);
             copy->Clear(p_JobHasBegun);
             Submit(copy);
         }},
        {"is complete, in a job of an earlier version",
         [&](const UID& job, auto& unit) {
             engine.Finish(unit);
             SaveAsEarlierVersion(farm, job);
         }},
    };
    for (const auto& [firstUnit, happens] : cases) {
        for (const bool mirrorTakesOver : {false, true}) {
            SCOPED_TRACE(firstUnit + std::string(mirrorTakesOver ? ", takeover" : ", restart"));
            const Client mirror = AddMirror(farm);
            const auto events = Count<FirstWorkEvt>();
            const UID job = Submit(NewSequenceJob("1-5"));
            happens(job, Dispatch(engine).at(0));

            if (mirrorTakesOver)
                BecomeEmptyMirror(farm, TakeRelayed(farm, mirror));
            farm.Restart();
            engine.Connect();
            const Unit next = Dispatch(engine).at(0);
            EXPECT_EQ(*events, 1);
            Delete(job, /*immediately=*/true);
            engine.Finish(next);
        }
    }
}

TEST_F(JobLifecycle, AFileTransferOfAnEarlierVersionBeginsAgainIfItsUnitIsGone)
{
    const auto events = Count<FirstWorkEvt>();
    const UID job = Submit(NewSingleJob());
    RunUnit(engine);
    SaveAsEarlierVersion(farm, job);

    farm.Restart();
    engine.Connect();
    EXPECT_THAT(Dispatch(engine), SizeIs(1));
    EXPECT_EQ(*events, 2);
}

TEST_F(JobLifecycle, AUnitThatStillRunsAfterARestartWasTheFirstOfItsJob)
{
    const auto events = Count<FirstWorkEvt>();
    const UID job = Submit(NewSequenceJob("1-5"));
    const Unit first = RunUnit(engine);
    SetParameter(job, p_Status, "-1");
    SaveAsEarlierVersion(farm, job);

    farm.Restart();
    engine.Connect({first});
    engine.Finish(first);
    SetParameter(job, p_Status, "0");
    EXPECT_THAT(Dispatch(engine), SizeIs(1));
    EXPECT_EQ(*events, 1);
}

TEST_F(JobLifecycle, EventsBeforeTheFirstUnitAreRepeatedIfTheMasterFailsDuringThem)
{
    const Client mirror = AddMirror(farm);
    RecordingHost::Messages relayed;
    int events = 0;
    FirstWorkEvt::AddHandler(&receiver, [&](const FirstWorkEvt& event) {
        if (++events > 1)
            return;
        for (const char* status : {"-1", "0"})
            SetParameter(event.job->ID(), p_Status, status);
        relayed = TakeRelayed(farm, mirror);
    });
    Submit(NewSingleJob());
    Dispatch(engine);

    BecomeEmptyMirror(farm, relayed);
    farm.Restart();
    engine.Connect();
    EXPECT_THAT(Dispatch(engine), SizeIs(1));
    EXPECT_EQ(events, 2);
}

TEST_F(JobLifecycle, AJobThatContinuesAfterItsEndHasAFirstUnitAgain)
{
    SetOption("ArchiveOnDelete", "yes");
    const std::pair<const char*, std::function<void(const UID&)>> cases[] = {
        {"canceled", [&](const UID& job) { SetParameter(job, p_Status, "8"); }},
        {"deleted and revived",
         [&](const UID& job) {
             Delete(job, /*immediately=*/false);
             farm->jobs.Flush();
             farm.Receive(user, ReviveJobMsg::Create(job));
         }},
    };
    for (const auto& [how, end] : cases) {
        for (const bool masterRestarts : {false, true}) {
            SCOPED_TRACE(how + std::string(masterRestarts ? ", restart" : ""));
            const auto events = Count<FirstWorkEvt>();
            const UID job = Submit(NewSequenceJob("1-5"));
            engine.Finish(RunUnit(engine));
            end(job);
            SetParameter(job, p_Status, "0");
            if (masterRestarts) {
                farm.Restart();
                engine.Connect();
            }
            engine.Finish(RunUnit(engine));
            engine.Finish(RunUnit(engine));
            EXPECT_EQ(*events, 2);
            SetParameter(job, p_Status, "8");
        }
    }
}

TEST_F(JobLifecycle, PausedJobStaysPausedAcrossRestartsOfTheMaster)
{
    for (const auto& submitted : {NewSequenceJob("1"), NewSingleJob()}) {
        const UID job = Submit(submitted);
        const Unit unit = RunUnit(engine);
        SetParameter(job, p_Status, "-1");
        farm.Restart();
        engine.Connect({unit});
        EXPECT_EQ(StatusOf(job), JobStatus::Paused);
        engine.Finish(unit);
        EXPECT_EQ(StatusOf(job), JobStatus::Complete);
    }
}

TEST_F(JobLifecycle, CanceledJobEndsWithItsLastUnitAndStaysCanceled)
{
    for (const auto& submitted : {NewSequenceJob("1-5"), NewSingleJob()}) {
        const auto finished = Count<FinishedJobEvt>();
        const UID job = Submit(submitted);
        const Unit unit = RunUnit(engine);
        SetParameter(job, p_Status, "8");
        EXPECT_EQ(*finished, 0);

        engine.Finish(unit, JobStatus::Unsuccessful);
        EXPECT_EQ(StatusOf(job), JobStatus::PermanentlyCanceled);
        EXPECT_EQ(*finished, 1);
    }
}

TEST_F(JobLifecycle, LoadedJobWithoutWorkIsFinished)
{
    const UID id = Submit(NewSequenceJob("1"));
    if (LockedJob job = farm->jobs.FindAndLock(id)) {
        job->SetParameter(p_WorkFinished, "1");
        job.Save(LockedJob::Relay::No);
    }
    farm.Restart();

    EXPECT_EQ(StatusOf(id), JobStatus::Complete);
}

TEST_F(JobLifecycle, DispositionDecidesWhetherAFinishedJobStays)
{
    const struct {
        const char* disposition;
        bool autoDelete;
        int deleteAfter;
        bool stays;
    } cases[] = {{"1", false, 0, false},
                 {"0", true, 0, true},
                 {"-1", true, 0, false},
                 {"-1", true, 24, true},
                 {"-1", false, 0, true}};
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        SetOption("AutoDelete", row.autoDelete);
        SetOption("DeleteAfter", row.deleteAfter);
        const UID job = Submit(NewSequenceJob("1", {{p_FinishDisposition, row.disposition}}));
        engine.Finish(RunUnit(engine));
        EXPECT_EQ(StatusOf(job).has_value(), row.stays);
    }
}

TEST_F(JobLifecycle, DeletedJobWaitsForItsUnitAndCannotBeRevivedByEdits)
{
    const auto submitted = NewSingleJob();
    const UID job = Submit(submitted);
    const Unit unit = RunUnit(engine);
    Delete(job, /*immediately=*/false);
    EXPECT_THAT(engine.TakeStops(), IsEmpty());

    SetParameter(job, p_Status, "0");
    Submit(submitted);
    EXPECT_EQ(StatusOf(job), JobStatus::PermanentlyCanceled);

    Delete(job, /*immediately=*/true);
    EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::PermanentlyCanceled));
    engine.Finish(unit, JobStatus::Unsuccessful);
    EXPECT_EQ(StatusOf(job), std::nullopt);

    Submit(submitted);
    EXPECT_EQ(StatusOf(job), std::nullopt);
    EXPECT_THAT(farm.host.Take<DeleteJobMsg>(user), SizeIs(1));
}

TEST_F(JobLifecycle, DeletedJobWaitsForItsUnitAcrossRestartsOfTheMaster)
{
    for (const auto& submitted : {NewSequenceJob("1-2"), NewSingleJob()}) {
        SCOPED_TRACE(submitted->Name().c_str());
        const auto finished = Count<FinishedJobEvt>();
        const UID job = Submit(submitted);
        const Unit unit = RunUnit(engine);
        Delete(job, /*immediately=*/false);

        for (int restart = 0; restart < 2; ++restart) {
            farm.Restart();
            engine.Connect({unit});
            EndAbandonedJobs(*farm, farm->jobs.GetAllJobs());
        }
        EXPECT_THAT(engine.TakeStops(), IsEmpty());
        Submit(submitted);
        EXPECT_EQ(StatusOf(job), JobStatus::PermanentlyCanceled);

        engine.Finish(unit, JobStatus::Unsuccessful);
        EXPECT_EQ(StatusOf(job), std::nullopt);
        EXPECT_EQ(*finished, 1);
    }
}

TEST_F(JobLifecycle, DeletedJobWaitsAfterARestartUntilEveryEngineCouldReport)
{
    SetOption("ArchiveOnDelete", "yes");
    const auto finished = Count<FinishedJobEvt>();
    RemoteEngine late(farm, "Late");
    late.Connect();
    const UID job = Submit(NewSequenceJob("1-5"));
    const Unit unit = RunUnit(engine);
    const Unit lateUnit = RunUnit(late);
    Delete(job, /*immediately=*/false);

    farm.Restart();
    engine.Connect({unit});
    engine.Finish(unit);
    EXPECT_TRUE(StatusOf(job)) << "the other engine may still return";
    EndAbandonedJobs(*farm, farm->jobs.GetAllJobs());
    EXPECT_FALSE(StatusOf(job));
    EXPECT_EQ(*finished, 1);

    late.Connect({lateUnit});
    EXPECT_THAT(late.TakeStops(), SizeIs(1));

    farm->jobs.Flush();
    farm.Receive(user, ReviveJobMsg::Create(job));
    SetParameter(job, p_Status, "0");
    EXPECT_EQ(Dispatch(engine).at(0)->Name(), lateUnit->Name()) << "the other frame is finished";
}

TEST_F(JobLifecycle, DeletionBeforeTheEnginesReturnLetsTheirUnitsFinish)
{
    const UID job = Submit(NewSequenceJob("1-2"));
    const Unit unit = RunUnit(engine);
    farm.Restart();
    farm->role = Role::WaitingForClients;
    Delete(job, /*immediately=*/false);

    engine.Connect({unit});
    EndAbandonedJobs(*farm, farm->jobs.GetAllJobs());
    EXPECT_THAT(engine.TakeStops(), IsEmpty());
    engine.Finish(unit);
    EXPECT_FALSE(StatusOf(job));
}

TEST_F(JobLifecycle, ImmediateDeletionDoesNotWaitForEnginesAfterARestart)
{
    const UID job = Submit(NewSequenceJob("1"));
    RunUnit(engine);
    Delete(job, /*immediately=*/false);
    farm.Restart();
    Delete(job, /*immediately=*/false);
    EXPECT_TRUE(StatusOf(job));

    Delete(job, /*immediately=*/true);
    EXPECT_FALSE(StatusOf(job));
}

TEST_F(JobLifecycle, ImmediateDeletionDoesNotWaitForAnOfflineEngine)
{
    const UID job = Submit(NewSequenceJob("1-5", {{p_GPUs, "1"}}));
    RunUnit(engine);
    engine.Disconnect();

    Delete(job, /*immediately=*/true);
    EXPECT_EQ(StatusOf(job), std::nullopt);
    ExpectNothingBooked(engine);
}

TEST_F(JobLifecycle, StoppingAUnitOfAnOfflineEngineRequeuesItsFrames)
{
    const UID job = Submit(NewSequenceJob("1", {{p_GPUs, "1"}}));
    const Unit unit = RunUnit(engine);
    engine.Disconnect();
    farm->watchers.AddWatch(job, user);

    farm.Receive(user, StopWorkMsg::Create(unit->ID(), JobStatus::UserAborted, "Test"));
    EXPECT_THAT(farm.host.Take<FinishedWorkMsg>(user), SizeIs(1));
    ExpectNothingBooked(engine);
    engine.Connect();
    EXPECT_THAT(Dispatch(engine), SizeIs(1));
}

TEST_F(JobLifecycle, UsurpingGoesByTheJobsCurrentPriority)
{
    const UID job = Submit(NewSequenceJob("1", {{p_Priority, "10"}}));
    RunUnit(engine);
    const auto usurp = UsurpWorkMsg::Create();
    usurp->m_Priority = 50;

    SetParameter(job, p_Priority, "50");
    farm.Receive(user, usurp);
    EXPECT_THAT(engine.TakeStops(), IsEmpty());

    SetParameter(job, p_Priority, "49");
    farm.Receive(user, usurp);
    EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::UserAborted));
}

TEST_F(JobLifecycle, ParameterIsEchoedButAnnouncedOnlyIfAccepted)
{
    const UID job = Submit(NewSequenceJob("1"));
    const Client watcher = farm.host.AddClient("Watcher");
    for (const Client& client : {watcher, engine.client})
        farm->watchers.AddWatch(job, client);
    JobParameterChangedEvt::AddHandler(
        &receiver, [](JobParameterChangedEvt& event) { event.allow = event.value != "Vetoed"; });

    SetParameter(job, p_Note, "Vetoed");
    SetParameter(job, "NoSuchName", "1");
    SetParameter(job, p_Status, "-1");
    SetParameter(job, p_Priority, "7");
    EXPECT_THAT(farm.host.Take<JobParameterMsg>(user), SizeIs(4));
    EXPECT_THAT(farm.host.Take<JobParameterMsg>(watcher), SizeIs(2));
    const auto toEngine = engine.Take<JobParameterMsg>();
    ASSERT_THAT(toEngine, SizeIs(1)) << "units do not take over their job's status";
    EXPECT_EQ(toEngine[0]->m_Name, p_Priority);

    SetParameter(UID(true), p_Priority, "7");
    EXPECT_THAT(farm.host.Take<DeleteJobMsg>(user), SizeIs(1));
}

TEST_F(JobLifecycle, RangeOfAFinishedJobStaysAsItIs)
{
    const UID job = Submit(NewSequenceJob("1"));
    engine.Finish(RunUnit(engine));
    farm.host.Take(user);

    SetParameter(job, "range", "1-5");
    const auto answers = farm.host.Take(user);
    ASSERT_THAT(answers, SizeIs(2));
    EXPECT_EQ(JobMsg::From(answers[0])->m_Job->Get(p_Range), "1");
    EXPECT_EQ(answers[1]->Type(), RequestFailedMsg::TYPE());
    EXPECT_EQ(farm->jobs.Find(job)->Get(p_Range), "1");

    const auto edited = farm->jobs.Find(job);
    edited->Set(p_Range, "1-5");
    Submit(edited);
    EXPECT_THAT(farm.host.Take<RequestFailedMsg>(user), SizeIs(1));
    EXPECT_EQ(farm->jobs.Find(job)->Get(p_Range), "1");

    SetParameter(job, p_Note, "good");
    EXPECT_EQ(farm->jobs.Find(job)->Note(), "good");
}

TEST_F(JobLifecycle, EverybodyLearnsWhichFrameImagesAreCountedFrom)
{
    const Client watcher = farm.host.AddClient("Watcher");
    for (const bool updatesJob : {false, true}) {
        const auto job = NewSequenceJob("1-8");
        Submit(job);
        const Unit unit = RunUnit(engine);
        farm->watchers.AddWatch(job->ID(), watcher);
        if (updatesJob) {
            job->Set(p_Range, "5-8");
            Submit(job);
        } else {
            SetParameter(job->ID(), p_Range, "5-8");
        }

        const auto reports = farm.host.Take<JobMsg>(watcher);
        ASSERT_THAT(reports, Not(IsEmpty()));
        const Job& reported = *reports.back()->m_Job;
        EXPECT_EQ(reported.Get(p_Range), "5-8");
        const auto& sequence = dynamic_cast<const SequenceDistributor&>(reported.GetDistributor());
        EXPECT_EQ(sequence.FirstFrame(reported), 1);
        SetParameter(job->ID(), p_Status, "-1");
        engine.Finish(unit);
    }
}

TEST_F(JobLifecycle, WorkParameterChangesTheUnitButNotItsIdentityOrAFailure)
{
    const ParameterRow rows[] = {{.name = p_OutputPeer}};
    Submit(NewJob(InstallProduct<JobWith<SingleDistributor>>(rows)));
    const UID id = RunUnit(engine)->ID();
    const Unit live = farm->work.Find(id)->unit;
    engine.client->m_Address = IPAddress("10.1.2.3");

    engine.Send(WorkParameterChangedMsg::Create(id, p_OutputPeer, "localhost:4711"));
    engine.Send(WorkParameterChangedMsg::Create(id, p_ID, UID(true).ToString()));
    EXPECT_EQ(live->Get(p_OutputPeer), "10.1.2.3:4711");
    EXPECT_EQ(live->ID(), id);
    EXPECT_EQ(live->Status(), JobStatus::Changed);

    live->SetStatus(JobStatus::Unsuccessful);
    WorkParameterChanged(*farm, id, p_Note, "The command failed");
    EXPECT_EQ(live->Status(), JobStatus::Unsuccessful);
}

std::shared_ptr<Job> NewRenderJob(const OptionMap& values)
{
    struct Render : RenderJob {
        String CreateCommandLine(Path&) override { return {}; }
    };
    const auto product = NewProduct<Render>();
    RenderJob::FillProduct(*product, RenderJob::SequenceRows::Include);
    JobFactory::InstallProduct(product);
    return NewJob(product->GetType(), values);
}

TEST_F(JobLifecycle, ClientsLearnWhichImageFormatsWereDetected)
{
    const UID job = Submit(NewRenderJob({{p_Range, "1-2"}, {p_ImageFormat, "/o/typed.%04d.exr"}}));
    const Client watcher = farm.host.AddClient("Watcher");
    farm->watchers.AddWatch(job, watcher);

    const Unit unit = RunUnit(engine);
    engine.Send(WorkParameterChangedMsg::Create(unit->ID(), p_ImageFile, "/o/a.0001.exr"));
    const auto reported = farm.host.Take<JobParameterMsg>(watcher);
    ASSERT_THAT(reported, Not(IsEmpty())) << "the image can be viewed before the unit ends";
    const auto copy = farm->jobs.Find(job);
    copy->Clear(p_ReportedFormats);
    EXPECT_TRUE(copy->SetParameter(reported.back()->m_Name, reported.back()->m_Value));
    EXPECT_EQ(copy->Get(p_ReportedFormats), "/o/a.%04d.exr");
    engine.Finish(unit);
    const auto changed = farm.host.Take<JobMsg>(watcher);
    ASSERT_THAT(changed, SizeIs(1));
    EXPECT_EQ(changed[0]->m_Job->Get(p_DetectedFormats), "/o/a.%04d.exr");
}

TEST_F(JobLifecycle, AJobRepeatsAUnitWithFewerImagesBeforeItEnds)
{
    const auto job = NewRenderJob({{p_Range, "1-2"}});
    Submit(job);
    const Client watcher = farm.host.AddClient("Watcher");
    farm->watchers.AddWatch(job->ID(), watcher);
    const auto lastReport = [&] {
        const auto reports = farm.host.Take<JobMsg>(watcher);
        return reports.empty() ? nullptr : reports.back()->m_Job;
    };

    engine.Finish(RunUnit(engine));
    EXPECT_FALSE(lastReport());
    const Unit last = RunUnit(engine);
    engine.Send(WorkParameterChangedMsg::Create(last->ID(), p_ImageFile, "/o/a.exr"));
    engine.Finish(last);
    EXPECT_NE(StatusOf(job->ID()), JobStatus::Complete);
    const auto repeating = lastReport();
    ASSERT_TRUE(repeating);
    EXPECT_EQ(repeating->PercentDone(), 0);

    job->SetPriority(60); // the edited copy knows nothing about the images
    Submit(job);
    engine.Finish(RunUnit(engine));
    EXPECT_EQ(StatusOf(job->ID()), JobStatus::Complete);
}

TEST_F(JobLifecycle, AUnitIsRepeatedThatEndsTogetherWithOneThatHasMoreImages)
{
    const UID job = Submit(NewRenderJob({{p_Range, "1-2"}}));
    RemoteEngine other(farm, "Other");
    other.Connect();
    const Unit first = RunUnit(engine);
    Unit second = RunUnit(other);
    WorkFinishedParameterEvt::AddHandler(&receiver, [&](WorkFinishedParameterEvt&) {
        if (const Unit unit = std::exchange(second, nullptr)) {
            other.Send(WorkParameterChangedMsg::Create(unit->ID(), p_ImageFile, "/o/a.exr"));
            other.Finish(unit);
        }
    });
    engine.Finish(first);
    EXPECT_NE(StatusOf(job), JobStatus::Complete);
    other.Disconnect(); // or it might get the repeated unit
    engine.Finish(RunUnit(engine));
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
}

class JobImages : public LifecycleTest {
protected:
    struct Result {
        const char* frame;
        int images;
        int status = JobStatus::Complete;
    };

    /// Runs the next units, and checks which frames they have.
    void RunUnits(std::initializer_list<Result> results)
    {
        for (const auto& [frame, images, status] : results) {
            const Unit unit = RunUnit(engine);
            EXPECT_EQ(unit->Get(p_SubRange), frame);
            for (const char* image : std::vector{"/o/a.exr", "/o/b.exr"} | std::views::take(images))
                engine.Send(WorkParameterChangedMsg::Create(unit->ID(), p_ImageFile, image));
            engine.Finish(unit, status);
        }
    }
};

TEST_F(JobImages, AreComparedAlthoughUnitsAreGivenUp)
{
    const UID job = Submit(NewRenderJob({{p_Range, "1-5"}, {p_DistributeMode, "1"}}));
    RunUnits({{"1", 0},
              {"2", 2},
              {"1", 0, JobStatus::PermanentlyCanceled},
              {"3", 1},
              {"4", 2},
              {"5", 0, JobStatus::PermanentlyCanceled}});
    EXPECT_NE(StatusOf(job), JobStatus::Complete);
    RunUnits({{"3", 2}});
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
}

TEST_F(JobImages, AreTheReasonWhyAUnitIsRepeated)
{
    const UID job = Submit(NewRenderJob({{p_Range, "1-4"}, {p_DistributeMode, "1"}}));
    RunUnits({{"1", 0}, {"2", 1}, {"1", 1}, {"3", 0}, {"3", 1}, {"4", 1}});
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
    EXPECT_EQ(Failures::JobFailureCount(job), 0u);

    farm->jobs.Histories().SendTo(job, user);
    const JobHistory history = farm.host.Take<JobHistoryMsg>(user).at(0)->m_History;
    for (const auto& [name, unit] : history) {
        const bool isRepeated = name == "0001" || name == "0003";
        ASSERT_EQ(unit.Tries(), isRepeated ? 2 : 1) << name;
        if (isRepeated) {
            EXPECT_THAT(unit[0].LastNote(), testing::StartsWith("LastError: Fewer images"));
        }
    }
}

TEST_F(JobImages, ThatAreMissingAreRememberedAcrossARestart)
{
    const UID job = Submit(NewRenderJob({{p_Range, "1-5"}, {p_DistributeMode, "1"}}));
    RunUnits({{"1", 0}, {"2", 0}, {"3", 0}});
    farm.Restart();
    engine.Connect();
    RunUnits({{"4", 1}, {"1", 1}, {"2", 1}, {"3", 1}, {"5", 1}});
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
}

TEST_F(JobImages, AreAcceptedIfTheirUnitCannotBeRepeated)
{
    const UID job = Submit(NewRenderJob({{p_Range, "1-3"}, {p_DistributeMode, "1"}}));
    RunUnits({{"1", 1}, {"2", 2}, {"3", 2}});
    EXPECT_NE(StatusOf(job), JobStatus::Complete);
    for (int i = 0; i < 3; ++i) {
        farm.Restart();
        engine.Connect();
        RunUnits({{"1", 0, JobStatus::Unsuccessful}});
    }
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
}

TEST_F(JobImages, OfWholePacketsAreNotMissingAfterARestart)
{
    const UID job =
        Submit(NewRenderJob({{p_Range, "1-5"}, {p_PacketSize, "2"}, {p_DistributeMode, "1"}}));
    RunUnits({{"1-2", 1}, {"3-4", 1}});
    farm.Restart();
    engine.Connect();
    RunUnits({{"5", 1}});
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
}

TEST_F(JobLifecycle, UnitWithTooManyImagesSurvivesARestartOfTheMaster)
{
    const UID job = Submit(NewRenderJob({{p_Range, "1-4"}, {p_PacketSize, "2"}}));
    const auto report = [](const RemoteEngine& on, const Unit& unit, const char* image) {
        on.Send(WorkParameterChangedMsg::Create(unit->ID(), p_ImageFile, image));
    };
    const Unit unit = RunUnit(engine);
    unit->Set(p_ImageFileList, String('x', 1'100'000));
    farm.Restart();
    engine.Connect({unit});
    // Without the earlier images, the last number seems to be the frame's.
    report(engine, unit, "/o/a.0002.0001.exr");
    report(engine, unit, "/o/a.0002.0002.exr");

    RemoteEngine other(farm, "Other");
    other.Connect();
    const Unit rest = RunUnit(other);
    report(other, rest, "/o/b.0003.exr");
    report(other, rest, "/o/b.0004.exr");
    other.Finish(rest);

    engine.Finish(unit);
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
    EXPECT_EQ(farm->jobs.Find(job)->Get(p_DetectedFormats), "/o/b.%04d.exr");
}

TEST_F(JobLifecycle, ImagesCountWhoseNamesWereLostWithTheConnection)
{
    RemoteEngine other(farm, "Other");
    other.Connect();
    const auto imageOf = [](const Unit& unit) {
        return "/o/a.000" + unit->Get(p_SubRange) + ".exr";
    };
    for (const char* list : {p_ImageFileList, p_ImagesLeftOut}) {
        const UID job = Submit(NewRenderJob({{p_Range, "1-2"}}));
        const Unit unit = SDuplicateJob(*RunUnit(engine), /*copyDistributor=*/false);
        const Unit rest = RunUnit(other);
        other.Send(WorkParameterChangedMsg::Create(rest->ID(), p_ImageFile, imageOf(rest)));
        other.Finish(rest);

        unit->Set(list, imageOf(unit));
        engine.Disconnect();
        engine.Connect({unit});
        engine.Finish(unit);
        EXPECT_EQ(StatusOf(job), JobStatus::Complete) << list;
    }
}

struct PassJob : RepeatMerge::Job {
    String CreateRenderCommand(Path&) override { return {}; }
    String CreateMergeCommand(Path&) override { return {}; }
    String GetOutputExtension() const override { return {}; }
};

class StoppedPasses : public JobLifecycle {
protected:
    static std::shared_ptr<Job> NewPassJob(OptionMap values)
    {
        static const UID type = [] {
            const auto product = NewProduct<PassJob>();
            RepeatMerge::FillProduct(*product);
            JobFactory::InstallProduct(product);
            return product->GetType();
        }();
        values.insert({p_Repeat, "3"});
        return NewJob(type, values);
    }

    void StopAllAndMerge(const UID& job)
    {
        SetParameter(job, p_Status, String().AppendSigned(int{RepeatMerge::k_Merging}));
        farm.Receive(user, StopAllWorkMsg::Create(job, RepeatMerge::k_Stopped, String()));
    }

    static void EndPass(const RemoteEngine& on, const Unit& pass, int status)
    {
        on.Send(WorkParameterChangedMsg::Create(pass->ID(), p_SharedOutput,
                                                on.ID().ToString() + ":" + UID(true).ToString()));
        on.Finish(pass, status);
    }

    static void EndStoppedPass(const RemoteEngine& on, const Unit& pass)
    {
        EXPECT_THAT(on.TakeStops(), ElementsAre(RepeatMerge::k_Stopped));
        EndPass(on, pass, RepeatMerge::k_Stopped);
    }
};

TEST_F(StoppedPasses, AreMergedAsFarAsTheyHaveImages)
{
    const UID job = Submit(NewPassJob({{p_Range, "1-2"}}));
    const auto validations = Count<ValidateJobEvt>();

    const Unit pass = RunUnit(engine);
    RemoteEngine offline(farm, "Offline");
    offline.Connect();
    RunUnit(offline);
    offline.Disconnect();
    StopAllAndMerge(job);
    EndStoppedPass(engine, pass);
    EXPECT_EQ(StatusOf(job), RepeatMerge::k_Merging);
    // The final images could not take in any more passes.
    SetParameter(job, p_Status, String().AppendSigned(JobStatus::Paused));
    EXPECT_EQ(StatusOf(job), RepeatMerge::k_Merging);
    const auto outdated = SDuplicateJob(*farm->jobs.Find(job), /*copyDistributor=*/false);
    outdated->SetStatus(JobStatus::InProgress);
    farm.Receive(user, JobMsg::Create(outdated));
    EXPECT_EQ(StatusOf(job), RepeatMerge::k_Merging);

    const Unit merge = RunUnit(engine);
    EXPECT_EQ(merge->Get(p_WorkType), "2");
    EXPECT_EQ(StatusOf(job), RepeatMerge::k_Merging);
    StopAllAndMerge(job);
    EXPECT_THAT(engine.TakeStops(), IsEmpty()) << "half a merged image would replace its inputs";
    engine.Finish(merge);
    EXPECT_EQ(StatusOf(job), RepeatMerge::k_Stopped);
    EXPECT_THAT(farm->jobs.Find(job)->Note().c_str(), testing::EndsWith(": 2"));
    EXPECT_EQ(*validations, 0);

    StopAllAndMerge(job);
    EXPECT_EQ(StatusOf(job), RepeatMerge::k_Stopped);
    const UID untouched = Submit(NewPassJob({}));
    SetParameter(untouched, p_Status, String().AppendSigned(int{RepeatMerge::k_Merging}));
    EXPECT_EQ(StatusOf(untouched), RepeatMerge::k_Stopped);
    EXPECT_EQ(*validations, 0);
}

TEST_F(StoppedPasses, AreMergedIfAnEngineRepeatsItsReportWhileTheUnitEnds)
{
    const UID job = Submit(NewPassJob({}));
    const Unit pass = RunUnit(engine);
    StopAllAndMerge(job);
    const String image = engine.ID().ToString() + ":" + UID(true).ToString();
    const auto report = [&] {
        engine.Send(WorkParameterChangedMsg::Create(pass->ID(), p_SharedOutput, image));
    };
    report();

    WorkFinishedParameterEvt::AddHandler(&receiver, [&](auto&) { report(); });
    engine.Finish(pass, RepeatMerge::k_Stopped);
    engine.Finish(RunUnit(engine));
    EXPECT_EQ(StatusOf(job), RepeatMerge::k_Stopped);
}

TEST_F(StoppedPasses, OfAnEngineThatStaysOfflineAreLeftOut)
{
    RemoteEngine other(farm, "Other");
    other.Connect();
    const UID job = Submit(NewPassJob({}));
    const Unit pass = RunUnit(engine);
    const Unit otherPass = RunUnit(other);
    StopAllAndMerge(job);
    EndStoppedPass(engine, pass);
    EndStoppedPass(other, otherPass);

    PeriodicChecks checks(*farm, PeriodicChecks::IdleEngines::KeepAwake);
    Moment now = Moment::Now();
    const auto runChecksFor = [&](Duration duration) {
        for (const TimePoint end = now.steady + duration; now.steady < end;)
            checks.Run(now += 10s);
    };

    other.Disconnect();
    runChecksFor(200s);
    other.Connect();
    runChecksFor(10s);
    other.Disconnect();
    runChecksFor(250s);
    EXPECT_THAT(Dispatch(engine), IsEmpty()) << "the engine may still return";
    runChecksFor(10s);
    const Unit merge = RunUnit(engine);
    EXPECT_FALSE(merge->Has(p_FileR));
    engine.Finish(merge);
    EXPECT_EQ(StatusOf(job), RepeatMerge::k_Stopped);

    const UID lost = Submit(NewPassJob({}));
    const Unit lostPass = RunUnit(engine);
    StopAllAndMerge(lost);
    EndStoppedPass(engine, lostPass);
    engine.Disconnect();
    runChecksFor(250s);
    EXPECT_EQ(StatusOf(lost), RepeatMerge::k_Merging);
    runChecksFor(10s);
    EXPECT_EQ(StatusOf(lost), RepeatMerge::k_Stopped);
}

TEST_F(StoppedPasses, SurviveARestartOfTheMaster)
{
    const UID job = Submit(NewPassJob({}));
    const Unit pass = RunUnit(engine);
    const UID abandoned = Submit(NewPassJob({}));
    // The master ends before the order to stop the units has arrived.
    for (const UID& each : {job, abandoned}) {
        LockedJob held = farm->jobs.FindAndLock(each);
        held->SetStatus(RepeatMerge::k_Merging);
        held.Save(LockedJob::Relay::Yes);
    }
    farm.Restart(Role::WaitingForClients);
    EXPECT_EQ(StatusOf(abandoned), RepeatMerge::k_Merging);

    engine.Connect({pass});
    EndStoppedPass(engine, pass);
    farm->role = Role::Dispatching;
    EndAbandonedJobs(*farm, farm->jobs.GetAllJobs());
    EXPECT_EQ(StatusOf(abandoned), RepeatMerge::k_Stopped);
    EXPECT_EQ(StatusOf(job), RepeatMerge::k_Merging);
    engine.Finish(RunUnit(engine));
    EXPECT_EQ(StatusOf(job), RepeatMerge::k_Stopped);
    EXPECT_EQ(farm->jobs.Find(job)->Note(), "");
}

TEST_F(StoppedPasses, ThatAreStoppedBeforeTheEnginesReturnAreMergedToo)
{
    const UID job = Submit(NewPassJob({}));
    const Unit pass = RunUnit(engine);
    farm.Restart(Role::WaitingForClients);
    StopAllAndMerge(job);
    EXPECT_EQ(StatusOf(job), RepeatMerge::k_Merging);
    engine.Connect({pass});
    EndStoppedPass(engine, pass);
    EXPECT_EQ(StatusOf(job), RepeatMerge::k_Merging);
}

TEST_F(StoppedPasses, AreLostOnceTheirJobHasEnded)
{
    for (const bool hasBegun : {false, true}) {
        const UID job = Submit(NewPassJob({}));
        const Unit pass = RunUnit(engine);
        SetParameter(job, p_Status, "8");
        SetParameter(job, p_Status, "0");
        EXPECT_EQ(StatusOf(job), JobStatus::Pending) << "its images exist as long as a pass runs";

        SetParameter(job, p_Status, "8");
        engine.Finish(pass, hasBegun ? JobStatus::Complete : JobStatus::UserAborted);
        farm.host.Take(user);
        SetParameter(job, p_Status, "0");
        EXPECT_EQ(StatusOf(job), hasBegun ? JobStatus::PermanentlyCanceled : JobStatus::Pending);
        EXPECT_THAT(farm.host.Take<RequestFailedMsg>(user), SizeIs(hasBegun));
        Delete(job, /*immediately=*/true);
    }
}

TEST_F(StoppedPasses, ThatWereAllMergedCompleteTheirJobIfItContinues)
{
    const UID job = Submit(NewPassJob({{p_Repeat, "2"}}));
    for (int pass = 0; pass < 2; ++pass)
        EndPass(engine, RunUnit(engine), JobStatus::Complete);
    const Unit merge = RunUnit(engine);
    SetParameter(job, p_Status, "8");
    engine.Finish(merge);
    EXPECT_EQ(StatusOf(job), JobStatus::PermanentlyCanceled);

    SetParameter(job, p_Status, "0");
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
}

TEST_F(JobLifecycle, ValuesThatAllUnitsShareStayOnceOneHasBegun)
{
    InstallJobClasses();
    InstallDefaultProductsEvt().Trigger();
    const auto passes = NewProduct<PassJob>();
    RepeatMerge::FillProduct(*passes);
    for (const char* name : {p_Scene, "Extra"})
        AddRow(*passes, {.name = name, .flags = Parameter::JobParameter});
    JobFactory::InstallProduct(passes);
    const OptionMap threePasses{{p_Repeat, "3"}, {p_Scene, "old"}};
    const auto slices = NewProduct<SliceJob>();
    SliceDistributor::FillProduct(*slices);
    AddRow(*slices, {.name = "RenderDir", .flags = Parameter::JobParameter});
    JobFactory::InstallProduct(slices);
    const OptionMap fourSlices{{p_Slices, "4"}, {"RenderDir", "/old"}};

    const struct {
        Unit job;
        const char* name;
        const char* edited;
    } cases[] = {
        {NewJobWith<SequenceDistributor>({{p_Range, "1-3"}}), p_RenumberStart, "100"},
        {NewJob(slices->GetType(), fourSlices), p_Slices, "2"},
        {NewJob(slices->GetType(), fourSlices), "RenderDir", "/new"},
        {NewJob(passes->GetType(), threePasses), p_Repeat, "5"},
        {NewJob(passes->GetType(), threePasses), p_Scene, "new"},
        {NewJob(passes->GetType(), threePasses), "Extra", "-r:1920x1080"},
        {NewJob(k_FileTransferType, {{p_Target, "/old"}}), p_Target, "/new"},
    };
    for (const auto& [job, name, value] : cases) {
        SCOPED_TRACE(name);
        const String old = job->Get(name);
        const UID id = Submit(job);
        const auto edited = SDuplicateJob(*job, /*copyDistributor=*/false);
        edited->Set(name, value);
        edited->SetPriority(70);
        const auto expectRefusal = [&] {
            const auto answers = farm.host.Take(user);
            ASSERT_THAT(answers, SizeIs(2));
            EXPECT_EQ(JobMsg::From(answers[0])->m_Job->Get(name), old);
            EXPECT_EQ(answers[1]->SyncID(), id);
            EXPECT_THAT(RequestFailedMsg::From(answers[1])->m_Reason, testing::HasSubstr(name));
            EXPECT_EQ(farm->jobs.FindPublished(id)->Get(name), old);
        };

        const Unit unit = RunUnit(engine);
        farm.host.Take(user);
        Submit(edited);
        expectRefusal();
        EXPECT_EQ(farm->jobs.FindPublished(id)->Priority(), 70);
        SetParameter(id, p_Status, "-1");
        farm.host.Take(user);
        SetParameter(id, name, value);
        expectRefusal();

        engine.Finish(unit, JobStatus::Unsuccessful);
        SetParameter(id, p_Status, "8");
        Submit(edited);
        EXPECT_EQ(farm->jobs.FindPublished(id)->Get(name), value) << "nothing was rendered";
        Delete(id, /*immediately=*/true);
    }
}

TEST_F(JobLifecycle, ValuesThatAllUnitsShareDoNotFollowANewDefault)
{
    const auto passes = NewProduct<PassJob>();
    const auto install = [&](const char* repeat) {
        const auto product = std::make_shared<Product>(*passes);
        RepeatMerge::FillProduct(*product);
        product->GetMutableParam(p_Repeat).SetDefault(repeat);
        JobFactory::InstallProduct(product);
    };
    install("4");
    const UID id = Submit(NewJob(passes->GetType(), {}));
    RunUnit(engine);
    const auto edited = farm->jobs.Find(id);
    edited->SetParameter(p_Repeat, "4"); // clients do not send the default
    Submit(edited);
    SetParameter(id, p_Repeat, "4");

    install("2");
    farm.Restart();
    EXPECT_EQ(farm->jobs.Find(id)->GetParameterString(p_Repeat), "4");
}

TEST_F(StoppedPasses, KeepTheFramesOfTheirSceneIfAnotherOneIsRefused)
{
    const struct {
        OptionMap edited;
        const char *range, *name;
        vector<const char*> refused;
    } cases[] = {
        {{{p_Scene, "b"}, {p_Range, "7-8"}, {p_Name, "b"}}, "1-2", "a", {"Scene", "Range", "Name"}},
        {{{p_Range, "7-8"}, {p_Name, "b"}}, "7-8", "b", {}},
    };
    for (const auto& [values, range, name, refused] : cases) {
        const UID id = Submit(NewPassJob({{p_Scene, "a"}, {p_Range, "1-2"}, {p_Name, "a"}}));
        const Unit pass = RunUnit(engine);
        const auto edited = farm->jobs.Find(id);
        for (const auto& [changed, value] : values)
            edited->Set(changed, value);
        farm.host.Take(user);
        Submit(edited);

        const auto job = farm->jobs.Find(id);
        EXPECT_EQ(job->Get(p_Scene), "a");
        EXPECT_EQ(job->Get(p_Range), range);
        EXPECT_EQ(job->Name(), name);
        const auto refusals = farm.host.Take<RequestFailedMsg>(user);
        ASSERT_THAT(refusals, SizeIs(!refused.empty()));
        for (const char* value : refused)
            EXPECT_THAT(refusals[0]->m_Reason, testing::HasSubstr(value));
        engine.Finish(pass, JobStatus::Unsuccessful);
        Delete(id, /*immediately=*/true);
    }
}

TEST_F(JobLifecycle, FailureResetReachesTheEnginesThatFailed)
{
    const UID job = Submit(NewSequenceJob("1"));
    engine.Finish(RunUnit(engine), JobStatus::Unsuccessful);

    farm.Receive(user, ResetJobFailuresMsg::Create(job));
    EXPECT_EQ(Failures::JobFailureCount(job), 0u);
    EXPECT_THAT(engine.Take<ResetJobFailuresMsg>(), SizeIs(1));
}

TEST_F(JobLifecycle, MirrorNeverFinishesAJobItself)
{
    const auto finished = Count<FinishedJobEvt>();
    farm.Restart(Role::Mirror);
    const auto job = NewSequenceJob("1");
    farm.Receive(nullptr, JobMsg::Create(job));
    farm.Receive(nullptr, JobParameterMsg::Create(job->ID(), p_WorkFinished, "1"));

    EXPECT_EQ(StatusOf(job->ID()), JobStatus::Pending);
    EXPECT_EQ(*finished, 0);
}

class FarmInfo : public LifecycleTest {
protected:
    vector<std::string> AnswersTo(const std::shared_ptr<Message>& request)
    {
        farm.host.Take(user);
        farm.Receive(user, request);
        vector<std::string> types;
        for (const auto& answer : farm.host.Take(user))
            types.emplace_back(answer->TypeName());
        return types;
    }
};

TEST_F(FarmInfo, ListsJobsWithTheirWorkAndHistory)
{
    const auto request = GetJobInfoMsg::Create();
    request->m_IDs = {Submit(NewSequenceJob("1")), UID(true)};
    request->m_Work = request->m_History = true;
    RunUnit(engine);

    EXPECT_THAT(AnswersTo(request),
                ElementsAre("StartJobInfoMsg", "JobMsg", "StartedWorkMsg", "JobHistoryMsg",
                            "DeleteJobMsg", "EndJobInfoMsg"));
}

TEST_F(FarmInfo, ListsAUnitThatIsEndingOnlyForMirrors)
{
    const Client mirror = farm.host.AddClient("Mirror", k_MasterClient);
    const auto request = GetJobInfoMsg::Create();
    request->m_IDs = {Submit(NewSequenceJob("1"))};
    request->m_Work = true;
    const Unit unit = RunUnit(engine);
    WorkFinishedParameterEvt::AddHandler(&receiver, [&](Event&) {
        farm.Receive(user, request);
        farm.Receive(mirror, request);
    });
    engine.Finish(unit);

    EXPECT_THAT(farm.host.Take<StartedWorkMsg>(user), IsEmpty());
    EXPECT_THAT(farm.host.Take<StartedWorkMsg>(mirror), SizeIs(1));
}

TEST_F(FarmInfo, EmptyQueryMatchesEveryJob)
{
    Submit(NewSequenceJob("1", {{p_Name, "Wanted"}}));
    Submit(NewSequenceJob("1"));
    Query query;
    EXPECT_THAT(AnswersTo(QueryJobsMsg::Create(query)), SizeIs(4));

    query.elements.push_back({.name = p_Name, .value = "Wanted"});
    EXPECT_THAT(AnswersTo(QueryJobsMsg::Create(query)),
                ElementsAre("StartJobInfoMsg", "JobMsg", "EndJobInfoMsg"));
}

TEST_F(FarmInfo, ListsEnginesWithTheirOptionsWorkAndHistory)
{
    Submit(NewSequenceJob("1"));
    RunUnit(engine);
    engine.Record()->SetTypeOptions(UID(true), {{"Executable", "/opt/render"}});
    const auto request = GetEngineInfoMsg::Create();
    request->m_IDs = {UID(true), UID::Full};
    request->m_Options = request->m_Work = request->m_History = true;

    EXPECT_THAT(AnswersTo(request),
                ElementsAre("StartEngineInfoMsg", "EngineMsg", "EngineOptionsMsg", "StartedWorkMsg",
                            "EngineHistoryMsg", "EndEngineInfoMsg"));
}

}
}
