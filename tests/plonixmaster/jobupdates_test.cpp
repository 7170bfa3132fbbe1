#include <plonix/archivemessages.h>

#include "base/mastermessages.h"
#include "jobstorefixture.h"
#include "lifecycle/answers.h"

using namespace plonix::JobStatus;
using namespace test;
using namespace testing;
namespace fs = std::filesystem;

namespace {

/// Records what a primary sends to a mirror, and then replays it in the same farm as that mirror.
class JobUpdatesTest : public JobStoreTest {
protected:
    void Join() { farm.Receive(mirror, MasterUpdateMsg::Create()); }

    RecordingHost::Messages StopPrimary()
    {
        farm.Stop();
        return farm.host.Take(mirror);
    }

    void StartMirror(const RecordingHost::Messages& messages)
    {
        farm.Start(Role::Mirror);
        for (const auto& message : messages) {
            farm.Receive(nullptr, message);
            farm->jobs.Flush(); // received histories stay in memory only until they are written
        }
    }

    /// Lets a mirror with an empty database take over.
    void FailOver()
    {
        const auto messages = StopPrimary();
        fs::remove_all(farm.directory.c_str());
        fs::create_directory(farm.directory.c_str());
        StartMirror(messages);
        farm.Restart();
    }

    std::shared_ptr<Job> StartUnit(const UID& job)
    {
        const auto unit = TakeUnit(job);
        farm->work.InsertWork(unit, "Job", engine.ID(), UID::Null);
        Record(*unit, Assigned);
        return unit;
    }

    const Client mirror = farm.host.AddClient("Mirror", k_MasterClient);
};

TEST_F(JobUpdatesTest, AMirrorTakesOverWithTheSameJobsAndHistories)
{
    const UID finished = Insert(NewSequenceJob("1"));
    Record(*TakeUnit(finished), Assigned);
    EXPECT_TRUE(Modify(finished, p_Status, "7"));
    const UID running = Insert(NewSequenceJob("1-2"));
    const UID erased = Insert(NewSequenceJob("1"));
    farm.Restart(); // The finished job's history is no longer in memory.

    Join();
    const auto unit = StartUnit(running);
    unit->SetStatus(Complete);
    Record(*unit, Complete);
    farm->jobs.FindAndLock(running).ChildJobFinished(*unit);
    EXPECT_TRUE(Modify(running, p_Priority, "9"));
    Erase(erased);

    FailOver();
    EXPECT_THAT(farm->jobs.GetAllJobs(), UnorderedElementsAre(finished, running));
    EXPECT_THAT(RecordsOf(finished), ElementsAre(Assigned, AdministratorCancel))
        << "the open try is closed once, although both masters have loaded it";
    EXPECT_THAT(RecordsOf(running), ElementsAre(Assigned, Complete));
    EXPECT_EQ(ValueOf(running, p_Priority), "9");
    EXPECT_EQ(TakeUnit(running)->Get(p_SubRange), "2");
}

TEST_F(JobUpdatesTest, AMirrorTakesOverWithTheJobsThatItCouldNotWrite)
{
    const UID job = Insert(NewSequenceJob("1-2"));
    Join();
    const auto unit = StartUnit(job);
    unit->SetStatus(Complete);
    Record(*unit, Complete);
    farm->jobs.FindAndLock(job).ChildJobFinished(*unit);
    const auto messages = StopPrimary();

    // Directories in place of the files make every write fail.
    fs::remove_all(farm.directory.c_str());
    for (const char* extension : {".job", ".history"})
        fs::create_directories(FileOf(job, extension) / "obstacle");
    StartMirror(messages);
    farm->ClearData();
    farm->role = Role::Dispatching;
    farm->LoadData();
    EXPECT_THAT(farm->jobs.GetAllJobs(), ElementsAre(job));
    EXPECT_THAT(RecordsOf(job), ElementsAre(Assigned, Complete));

    for (const char* extension : {".job", ".history"})
        fs::remove_all(FileOf(job, extension));
    farm.Restart();
    EXPECT_THAT(RecordsOf(job), ElementsAre(Assigned, Complete));
    EXPECT_EQ(TakeUnit(job)->Get(p_SubRange), "2");
}

TEST_F(JobUpdatesTest, ARecordThatIsMadeDuringTheFullUpdateCountsOnce)
{
    const UID job = Insert(NewSequenceJob("1"));
    farm->masters.Join(mirror, [&] {
        StartUnit(job);
        SendJobTo(*farm, job, mirror, {.work = true, .history = true});
    });

    FailOver();
    EXPECT_THAT(RecordsOf(job), ElementsAre(Assigned));
}

TEST_F(JobUpdatesTest, ARevivedJobReachesTheMirrorWithItsHistory)
{
    SetOption("ArchiveOnDelete", "yes");
    const UID job = Insert(NewSequenceJob("1"));
    Record(*TakeUnit(job), Assigned);
    Join();
    Erase(job);
    farm.Receive(client, ReviveJobMsg::Create(job));

    FailOver();
    EXPECT_THAT(RecordsOf(job), ElementsAre(Assigned));
}

TEST_F(JobUpdatesTest, AFullUpdateLeavesOnlyTheJobsThatWereNotSentInTheStash)
{
    const UID sent = Insert(NewSequenceJob("1"));
    Join();
    const auto update = farm.host.Take(mirror);
    const UID stale = Insert(NewSequenceJob("1"));
    Record(*TakeUnit(stale), Assigned);
    farm.Stop();
    Fill(FileOf(stale, ".job", "invalid"), "from an earlier update");

    StartMirror(update);
    EXPECT_FALSE(fs::exists(FileOf(sent, ".job", "invalid")));
    EXPECT_FALSE(fs::exists(FileOf(sent, ".history", "invalid")));
    EXPECT_THAT(Content(FileOf(stale, ".job", "invalid")), HasSubstr("Range"));
    EXPECT_TRUE(fs::exists(FileOf(stale, ".history", "invalid")));

    farm.Restart();
    EXPECT_THAT(farm->jobs.GetAllJobs(), ElementsAre(sent));
}

TEST_F(JobUpdatesTest, AnEmptyHistoryLeavesTheOldOneInTheStash)
{
    const UID job = Insert(NewSequenceJob("1"));
    const UID unused = Insert(NewSequenceJob("1"));
    Join();
    const auto update = farm.host.Take(mirror);
    Record(*TakeUnit(job), Assigned);
    farm.Stop();
    const std::string history = Content(FileOf(job, ".history"));

    for (int joins = 1; joins <= 2; ++joins) {
        StartMirror(update);
        farm.Stop();
        EXPECT_EQ(Content(FileOf(job, ".history", "invalid")), history) << joins;
        EXPECT_FALSE(fs::exists(FileOf(unused, ".history", "invalid"))) << joins;
    }
}

TEST_F(JobUpdatesTest, AnUnfinishedUpdateFallsBackOnTheOldFilesOfWhatWasNotReceived)
{
    const UID received = Insert(NewSequenceJob("1"));
    const UID missed = Insert(NewSequenceJob("1"));
    Record(*TakeUnit(received), Assigned);
    const auto newer = farm->jobs.Find(received);
    newer->SetName("Newer");
    farm.Stop();

    StartMirror({MasterFlushCacheMsg::Create(), MasterJobMsg::Create(newer)});
    EXPECT_FALSE(fs::exists(FileOf(missed, ".job")));
    farm->jobs.AbandonFullUpdate();

    farm.Restart();
    EXPECT_EQ(ValueOf(received, p_Name), "Newer");
    EXPECT_EQ(ValueOf(missed, p_Name), "Job");
    EXPECT_THAT(RecordsOf(received), ElementsAre(Assigned)) << "only its job was received";
}

}
