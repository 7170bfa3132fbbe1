#include <plonix/workevents.h>
#include <plonix/workmessages.h>

#include "base/mastermessages.h"
#include "jobstorefixture.h"

using namespace plonix::JobStatus;
using namespace std::chrono_literals;
using namespace test;
using namespace testing;
namespace fs = std::filesystem;

namespace {

constexpr size_t k_HistoryHeaderSize = 20;

class HistoryMapTest : public JobStoreTest {
protected:
    HistoryMap& Histories() { return farm->jobs.Histories(); }

    void PruneIn(std::chrono::minutes delay, bool hasWorkOut = false)
    {
        Histories().Prune(SteadyClock::now() + delay, [&](const UID&) { return hasWorkOut; });
    }

    const UID job = Insert(NewSequenceJob("1-3"));
    const std::shared_ptr<Job> unit = TakeUnit(job);
};

TEST_F(HistoryMapTest, ANewJobCountsItsWorkAtOnce)
{
    Histories().Flush();
    EXPECT_EQ(fs::file_size(FileOf(job, ".history")), k_HistoryHeaderSize);

    farm->watchers.AddWatch(WorkHistoryAddedEvt::TYPE(), client);
    Record(*unit, InProgress);
    Record(*unit, Complete);
    EXPECT_EQ(Histories().GetFinishedWorkCount(job), 1u);
    EXPECT_EQ(Histories().GetAverageWorkTime(job), Time(1s));

    const auto notices = farm.host.Take<WorkHistoryElementMsg>(client);
    ASSERT_THAT(notices, SizeIs(2));
    EXPECT_EQ(notices[1]->Status(), Complete);
    EXPECT_EQ(notices[1]->m_WorkID, unit->ID());
    EXPECT_EQ(notices[1]->m_Name, unit->Name());
    EXPECT_EQ(notices[1]->m_JobID, job);
}

TEST_F(HistoryMapTest, RunTimesDoNotDependOnCorrectionsOfTheClock)
{
    Record(*unit, InProgress);
    PruneIn(10min);
    Histories().PushHistoryElement(*unit, engine.ID(), {Complete, recordTime + 24h}, Time(99s));
    Histories().Flush();
    EXPECT_EQ(Histories().GetAverageWorkTime(job), Time(99s));

    PruneIn(20min);
    EXPECT_THAT(RecordsOf(job), ElementsAre(InProgress, Complete));
    EXPECT_EQ(Histories().GetAverageWorkTime(job), Time(99s)) << "after it was loaded again";

    farm.Restart();
    EXPECT_THAT(RecordsOf(job), ElementsAre(InProgress, Complete));
    EXPECT_EQ(Histories().GetAverageWorkTime(job), Time(24h)) << "only the records are left";
}

TEST_F(HistoryMapTest, PrunesOnlyIdleHistoriesAndReloadsThemOnDemand)
{
    Record(*unit, InProgress);
    Record(*unit, Complete);

    PruneIn(1min);
    PruneIn(10min, /*hasWorkOut=*/true);
    EXPECT_EQ(Histories().GetFinishedWorkCount(job), 1u);

    PruneIn(20min);
    EXPECT_EQ(Histories().GetAverageWorkTime(job), Time(1s));
    EXPECT_EQ(Histories().GetFinishedWorkCount(job), 0u);
    Histories().Flush();
    EXPECT_EQ(Histories().GetFinishedWorkCount(job), 1u);
}

TEST_F(HistoryMapTest, UnloadsAHistoryThatOnlyAMirrorNeededButNotOneThatIsCounted)
{
    Record(*unit, Complete);
    EXPECT_TRUE(Modify(job, p_Status, "7"));
    farm.Restart();

    const Client mirror = farm.host.AddClient("Mirror", k_MasterClient);
    const auto send = [&] {
        Histories().SendTo(job, mirror);
        Histories().Flush();
        EXPECT_THAT(farm.host.Take<MasterJobHistoryMsg>(mirror), SizeIs(1));
    };
    send();
    EXPECT_EQ(Histories().GetFinishedWorkCount(job), 0u);
    Histories().Flush();
    send();
    PruneIn(1min);
    EXPECT_EQ(Histories().GetFinishedWorkCount(job), 1u);
}

TEST_F(HistoryMapTest, ARecordThatArrivesDuringALoadCountsOnce)
{
    Record(*unit, Assigned);
    PruneIn(10min);
    Record(*unit, InProgress);
    Record(*unit, Complete);
    EXPECT_THAT(RecordsOf(job), ElementsAre(Assigned, InProgress, Complete));

    farm.Restart();
    EXPECT_THAT(RecordsOf(job), ElementsAre(Assigned, InProgress, Complete));
}

TEST_F(HistoryMapTest, KeepsTheCompleteRecordsOfADamagedFileAndAppendsAfterThem)
{
    Record(*unit, Assigned);
    Record(*unit, InProgress);
    farm.Stop();
    const std::string whole = Content(FileOf(job, ".history"));
    std::string foreign = whole;
    foreign[5] ^= 1;

    const struct {
        const char* damage;
        std::optional<std::string> contents;
        vector<int> kept;
    } cases[] = {
        {"missing", std::nullopt, {}},
        {"empty", "", {}},
        {"cut in the header", whole.substr(0, 10), {}},
        {"another job's", foreign, {}},
        {"cut in a record", whole.substr(0, whole.size() - 3), {Assigned}},
        {"zeros at the end", whole + std::string(200, '\0'), {Assigned, InProgress}},
        {"garbage at the end", whole + std::string(200, '\xFF'), {Assigned, InProgress}},
    };
    for (auto [damage, contents, expected] : cases) {
        SCOPED_TRACE(damage);
        fs::remove(FileOf(job, ".history"));
        if (contents)
            Fill(FileOf(job, ".history"), *contents);

        farm.Start();
        EXPECT_EQ(RecordsOf(job), expected);
        Record(*unit, Complete);
        expected.push_back(Complete);
        farm.Restart();
        EXPECT_EQ(RecordsOf(job), expected);
        EXPECT_EQ(Content(FileOf(job, ".history", "invalid")), contents.value_or(""));
        farm.Stop();
    }
}

TEST_F(HistoryMapTest, AnswersAlthoughTheFileCannotBeRead)
{
    farm.Stop();
    fs::remove(FileOf(job, ".history"));
    fs::create_directory(FileOf(job, ".history"));
    farm.Start();

    Record(*unit, Assigned);
    EXPECT_THAT(RecordsOf(job), ElementsAre(Assigned));
}

TEST_F(HistoryMapTest, WithoutADatabaseNothingIsWrittenOrPruned)
{
    const Path directory = farm.directory / "unused";
    directory.MakeDir();
    const Database database(directory, Database::Persistence::Off);
    Jobs jobs(database, farm.host, farm->masters, farm->watchers);

    EXPECT_TRUE(jobs.InsertNew(farm->jobs.Find(job)));
    jobs.FindAndLock(job).Save(LockedJob::Relay::No);
    jobs.Histories().PushHistoryElement(*unit, engine.ID(), {Assigned, recordTime});
    jobs.Histories().Prune(SteadyClock::now() + 1h, [](const UID&) { return false; });
    jobs.Flush();

    EXPECT_EQ(jobs.Histories().GetFinishedWorkCount(job), 1u);
    EXPECT_TRUE(fs::is_empty(directory.c_str()));
}

TEST_F(HistoryMapTest, LoadingGivesAFinishedJobItsMissingFinishTimeAndInformsItsWatchers)
{
    Record(*unit, InProgress);
    Record(*unit, Complete);
    EXPECT_TRUE(Modify(job, p_Status, "7"));
    farm.Restart();

    const Client watcher = farm.host.AddClient("Watcher");
    farm->watchers.AddWatch(job, watcher);
    EXPECT_THAT(RecordsOf(job), ElementsAre(InProgress, Complete));
    const auto notices = farm.host.Take(watcher);
    ASSERT_THAT(notices, SizeIs(2));
    EXPECT_EQ(notices[0]->Type(), JobHistoryMsg::TYPE());
    EXPECT_EQ(notices[1]->Type(), JobParameterMsg::TYPE());
    EXPECT_EQ(farm->jobs.Find(job)->FinishedTime(), recordTime);
}

}
