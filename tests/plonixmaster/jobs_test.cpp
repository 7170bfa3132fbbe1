#include <langinfo.h>

#include <clocale>
#include <fstream>
#include <thread>

#include <plonix/genericdistributor.h>
#include <plonix/singledistributor.h>
#include <support/mutate.h>
#include <wx/stringtotime.h>

#include "jobstorefixture.h"
#include "store/jobfiles.h"

using namespace std::chrono_literals;
using namespace test;
using namespace testing;
namespace fs = std::filesystem;

namespace {

class JobsTest : public JobStoreTest {
protected:
    vector<UID> Listed(const UID& pool, int queue = Product::GeneralPurpose)
    {
        vector<UID> ids;
        for (const auto& entry : farm->jobs.GetJobsForPool(pool, queue))
            ids.push_back(entry->ID());
        return ids;
    }

    void Complete(const UID& job, Job& unit)
    {
        unit.SetStatus(JobStatus::Complete);
        farm->jobs.FindAndLock(job).ChildJobFinished(unit);
    }
};

TEST_F(JobsTest, WritesANewJobBeforeItIsHeld)
{
    const auto job = NewSequenceJob("1-3");
    fs::create_directory(FileOf(job->ID(), ".job"));
    EXPECT_FALSE(farm->jobs.InsertNew(job));
    EXPECT_THAT(farm->jobs.GetAllJobs(), IsEmpty());

    fs::remove(FileOf(job->ID(), ".job"));
    const UID id = Insert(job);
    EXPECT_EQ(ReadJobFile(FileOf(id, ".job").c_str())->Name(), "Job");
    EXPECT_FALSE(farm->jobs.InsertNew(farm->jobs.Find(id)));
}

TEST_F(JobsTest, ARestartKeepsValuesAndFinishedFramesButRequeuesRunningOnes)
{
    const UID id = Insert(NewSequenceJob("1-3"));
    const auto finished = TakeUnit(id);
    TakeUnit(id);
    Complete(id, *finished);
    EXPECT_TRUE(Modify(id, p_Priority, "77"));

    farm.Restart();
    EXPECT_EQ(ValueOf(id, p_Priority), "77");
    EXPECT_EQ(TakeUnit(id)->Get(p_SubRange), "2");
}

TEST_F(JobsTest, ListsJobsByTheirCurrentPoolQueueAndStatus)
{
    const UID pool(true);
    const UID id = Insert(NewSequenceJob("1"));
    const UID other = Insert(NewSequenceJob("1"));

    const uint64 before = farm->jobs.ChangeCount();
    EXPECT_TRUE(Modify(id, "pool", pool.ToString()));
    EXPECT_GT(farm->jobs.ChangeCount(), before);
    EXPECT_THAT(Listed(pool), ElementsAre(id));
    EXPECT_THAT(Listed(UID::Null), ElementsAre(other));
    EXPECT_THAT(Listed(UID::Full), UnorderedElementsAre(id, other));
    EXPECT_THAT(Listed(UID::Full, Product::Maintenance), IsEmpty());

    for (const int status : {JobStatus::Paused, JobStatus::Complete}) {
        EXPECT_TRUE(Modify(id, p_Status, std::to_string(status)));
        EXPECT_THAT(Listed(pool), IsEmpty()) << status;
        EXPECT_TRUE(Modify(id, p_Status, "0"));
        EXPECT_THAT(Listed(pool), ElementsAre(id)) << status;
    }
}

TEST_F(JobsTest, ListsPerEngineJobsUntilTheyFinish)
{
    const UID id = Insert(NewJob(InstallProduct<JobWith<GenericDistributor>>()));
    Insert(NewSequenceJob("1"));
    EXPECT_TRUE(Modify(id, p_Status, "-1"));
    EXPECT_THAT(farm->jobs.GetPerEngineJobs(), ElementsAre(id));
    EXPECT_TRUE(Modify(id, p_Status, "7"));
    EXPECT_THAT(farm->jobs.GetPerEngineJobs(), IsEmpty());
}

TEST_F(JobsTest, AnEditKeepsTheIdentityCreationTimeAndProgress)
{
    const UID id = Insert(NewSequenceJob("1-3"));
    const auto edit = farm->jobs.Find(id);
    const auto before = farm->jobs.FindPublished(id);
    Complete(id, *TakeUnit(id));

    EXPECT_FALSE(Modify(id, "id", UID(true).ToString()));
    EXPECT_FALSE(Modify(id, p_Parent, UID(true).ToString()));
    edit->SetName("Edited");
    edit->SetParent(UID(true));
    edit->SetCreated(before->Created() + 1h);
    farm->jobs.FindAndLock(id).Replace(*edit, /*withDistributor=*/false);

    const auto after = farm->jobs.FindPublished(id);
    EXPECT_EQ(after->Name(), "Edited");
    EXPECT_EQ(before->Name(), "Job") << "a published copy changed";
    EXPECT_EQ(after->ID(), id);
    EXPECT_EQ(after->Parent(), UID::Null);
    EXPECT_EQ(after->Created(), before->Created());
    EXPECT_EQ(TakeUnit(id)->Get(p_SubRange), "2");
}

TEST_F(JobsTest, AJobThatIsEditedIntoAnotherClassSurvivesARestart)
{
    const UID id = Insert(NewJob());
    const auto edit = NewSequenceJob("5");
    edit->SetID(id);
    farm->jobs.FindAndLock(id).Replace(*edit, /*withDistributor=*/false);

    farm.Restart();
    EXPECT_EQ(ValueOf(id, p_Range), "5");
}

TEST_F(JobsTest, StoresDatesAsNumbers)
{
    const UID id = Insert(NewSequenceJob("1", {{p_StartAfter, "2031-01-31 12:00"}}));
    EXPECT_EQ(farm->jobs.Find(id)->StartAfter(), StringToTime("2031-01-31 12:00"));

    String value = "2032-02-01";
    EXPECT_TRUE(farm->jobs.FindAndLock(id).ModifyParameter(p_StartAfter, value));
    EXPECT_EQ(Time(value.Int64()), StringToTime("2032-02-01"));

    EXPECT_TRUE(Modify(id, p_StartAfter, "0"));
    EXPECT_EQ(farm->jobs.Find(id)->StartAfter(), Time());

    EXPECT_TRUE(Modify(id, p_Name, "2032-02-01"));
    EXPECT_EQ(ValueOf(id, p_Name), "2032-02-01");
}

TEST_F(JobsTest, TracksOwnersAndTheOneFinish)
{
    const UID id = Insert(NewSequenceJob("1-2"));
    const auto unit = TakeUnit(id);
    EXPECT_EQ(farm->jobs.GetWorkParentID(unit->ID()), id);

    farm.Restart();
    LockedJob job = farm->jobs.FindAndLock(id);
    EXPECT_TRUE(job.ClaimFinish());
    EXPECT_FALSE(job.ClaimFinish());

    EXPECT_TRUE(job.ChildJobStarted(*unit, engine));
    EXPECT_TRUE(job.ChildJobStarted(*unit, engine)) << "an owner continues";
    EXPECT_EQ(job.OwnerCount(), 1u);
    EXPECT_TRUE(job.ClaimFinish()) << "after a new owner";

    job->SetFinished();
    job.Publish();
    EXPECT_FALSE(job.ClaimFinish());
    job->SetStatus(JobStatus::Pending);
    job.Publish();
    EXPECT_TRUE(job.ClaimFinish()) << "after being reopened";
}

TEST_F(JobsTest, ErasingRemovesEveryTraceAndIsRememberedFor90Seconds)
{
    const UID id = Insert(NewSequenceJob("1-2"));
    const auto unit = TakeUnit(id);
    Record(*unit, JobStatus::Assigned);
    Failures::Add(*unit, engine.ID());

    const TimePoint before = SteadyClock::now();
    LockedJob job = farm->jobs.FindAndLock(id);
    job.Erase();
    job.Save(LockedJob::Relay::Yes);
    EXPECT_THAT(Listed(UID::Full), IsEmpty());
    job.Unlock();
    EXPECT_FALSE(farm->jobs.FindAndLock(id));

    farm->jobs.Flush();
    Record(*unit, JobStatus::Complete);
    farm->jobs.Flush();
    EXPECT_FALSE(fs::exists(FileOf(id, ".job")));
    EXPECT_FALSE(fs::exists(FileOf(id, ".history")));
    EXPECT_EQ(farm->jobs.FindJobName(id), "{" + id.ToString() + "}");
    EXPECT_EQ(farm->jobs.GetWorkParentID(unit->ID()), UID::Null);
    EXPECT_THAT(Failures::EnginesFailedOnJob(id), IsEmpty());

    farm->jobs.Cull(before + 90s);
    EXPECT_TRUE(farm->jobs.WasDeletedRecently(id));
    farm->jobs.Cull(SteadyClock::now() + 91s);
    EXPECT_FALSE(farm->jobs.WasDeletedRecently(id));
}

TEST_F(JobsTest, AJobThatIsSubmittedAgainRightAfterItsErasureKeepsItsFile)
{
    const UID id = Insert(NewSequenceJob("1"));
    for (int round = 0; round < 20; round++) {
        const auto again = farm->jobs.Find(id);
        farm->jobs.FindAndLock(id).Erase();
        Insert(again);
    }
    EXPECT_FALSE(farm->jobs.WasDeletedRecently(id));

    farm.Restart();
    EXPECT_THAT(farm->jobs.GetAllJobs(), ElementsAre(id));
}

TEST_F(JobsTest, ADamagedFileCostsOnlyItsJobAndIsLoadedByARescanOnceItIsReadable)
{
    const UID intact = Insert(NewSequenceJob("1"));
    const UID damaged = Insert(NewSequenceJob("1"));
    farm.Stop();
    const std::string contents = Content(FileOf(damaged, ".job"));
    Fill(FileOf(damaged, ".job"), contents.substr(0, 40));
    Fill(FileOf(UID(true), ".job"), contents);

    farm.Start();
    EXPECT_THAT(farm->jobs.GetAllJobs(), ElementsAre(intact));
    EXPECT_EQ(Content(FileOf(damaged, ".job")).size(), 40u);

    Fill(FileOf(damaged, ".job"), contents);
    EXPECT_THAT(farm->jobs.Rescan(), ElementsAre(damaged));
}

TEST_F(JobsTest, TheReaderSurvivesCorruptFiles)
{
    const UID id = Insert(NewSequenceJob("1-10"));
    Complete(id, *TakeUnit(id));
    farm->jobs.Flush();

    const fs::path file = FileOf(id, ".job", "corrupt");
    const auto read = [&](const std::string& bytes) {
        Fill(file, bytes);
        ReadJobFile(file.c_str());
    };
    Mutate(Content(FileOf(id, ".job")), read, /*edits=*/200);
}

TEST_F(JobsTest, LoadingFinishesAJobWithoutWorkButRequeuesAStartedSingleJob)
{
    const UID done = Insert(NewSequenceJob("1"));
    Complete(done, *TakeUnit(done));
    EXPECT_TRUE(Modify(done, p_Status, "2"));

    const UID single = InstallProduct<JobWith<SingleDistributor>>();
    const UID started = Insert(NewJob(single, {{p_Status, "2"}}));
    const UID paused = Insert(NewJob(single, {{p_Status, "-1"}}));

    farm.Restart();
    farm->jobs.Flush();
    EXPECT_EQ(ReadJobFile(FileOf(done, ".job").c_str())->Status(), JobStatus::Complete);
    EXPECT_EQ(farm->jobs.Find(started)->Status(), JobStatus::Pending);
    EXPECT_EQ(farm->jobs.Find(paused)->Status(), JobStatus::Paused);
}

TEST_F(JobsTest, AFileWithASecretIsPrivate)
{
    const UID id = Insert(NewJob({{.name = "Password"}}, {{"Password", "hunter2"}}));
    EXPECT_EQ(fs::status(FileOf(id, ".job")).permissions(), fs::perms(0600));
}

TEST_F(JobsTest, ConcurrentChangesAllReachTheFiles)
{
    const UID id = Insert(NewSequenceJob("1-201"));
    {
        vector<std::jthread> threads;
        for (int i = 0; i < 4; i++) {
            threads.emplace_back([&] {
                for (int frame = 0; frame < 50; frame++) {
                    const auto unit = TakeUnit(id);
                    farm->jobs.Histories().PushHistoryElement(
                        *unit, engine.ID(), {JobStatus::Complete, Time::CurrentTime()});
                    Complete(id, *unit);
                    farm->jobs.Histories().Prune(SteadyClock::now() + 1h * frame,
                                                 [](const UID&) { return false; });
                }
            });
        }
    }
    EXPECT_THAT(RecordsOf(id), SizeIs(200));

    farm.Restart();
    EXPECT_THAT(RecordsOf(id), SizeIs(200));
    EXPECT_EQ(TakeUnit(id)->Get(p_SubRange), "201");
}

TEST(StringToTimeTest, ReadsNumbersAndLocalDates)
{
    // Central European time, so that winter and summer differ whatever today's date is.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", /*overwrite=*/1);
    tzset();

    const Time january5(2027, 1, 4, 23, 0, 0, 0);
    const std::pair<const char*, std::optional<Time>> cases[] = {
        {"63842299200123", Time(63842299200123)},
        {"2024-01-31 12:00", Time(2024, 1, 31, 11, 0, 0, 0)},
        {" 2024-07-31 12:00:30 ", Time(2024, 7, 31, 10, 0, 30, 0)},
        {"2027/01/05 08:30:00.250", Time(2027, 1, 5, 7, 30, 0, 250)},
        {"2027-01-05 08:30:00.250999", Time(2027, 1, 5, 7, 30, 0, 250)},
        {"2040-07-05T08:30", Time(2040, 7, 5, 6, 30, 0, 0)},
        {"2027/1/5", january5},
        {"1/5/2027", january5},
        {"05.01.2027", january5},
        {"5.1.2027 8:30", january5 + 8h + 30min},
        {"5. 1. 2027", january5},
        {"31.01.2027", january5 + 24h * 26},
        {"January 5 2027", january5},
        {"Tue, 05 Jan 2027 08:30:00 +0100", january5 + 8h + 30min},
        {"", Time()},
        {"0", Time()},
        {"0.0", Time()},
        {"-1", Time()},
        {"now", Time()},
        {"Never", Time()},
        {"None", Time()},
        {"1/5/27", {}},
        {"5.1.27", {}},
        {"2027/1/5 8:30 PM", january5 + 20h + 30min},
        {"5.1.2027 8.30pm", january5 + 20h + 30min},
        {"2027/01/05 8.30", january5 + 8h + 30min},
        {"2027-02-30", {}},
        {"2027/13/01", {}},
        {"2027/13/01 08:30", {}},
        {"next wek", {}},
        {"1798761600", {}},
        {"63842299200123x", {}},
        {"not a date \xFF", {}},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(StringToTime(text), expected) << text;

    for (const auto offset : {-2h, 2h}) {
        const Time now = Time::CurrentTime();
        const Time next = StringToTime((now + offset).Format("%H:%M")).value();
        EXPECT_GT(next, now) << "a time of day is never in the past";
        EXPECT_LT(next, now + 25h);
    }
    for (const char* day : {"yesterday", "Monday", "Sunday", "January 1"}) {
        const Time time = StringToTime(day).value_or(Time::CurrentTime());
        EXPECT_GT(time + 25h, Time::CurrentTime()) << day << " may mean the next one";
    }
}

TEST(StringToTimeTest, ReadsNumbersWithADotAsATimeIfTheyCanBeOne)
{
    const std::pair<const char*, const char*> cases[] = {
        {"7.30", "07:30"},        {"19.30", "19:30"},   {"0.30", "00:30"},
        {"1.12", "01:12"},        {"7.30 pm", "19:30"}, {"9pm", "21:00"},
        {"24.12", "December 24"}, {"1.31", "01:31"},    {"7,30", "07:30"},
    };
    for (const auto& [text, same] : cases)
        EXPECT_EQ(StringToTime(text), StringToTime(same)) << text;
    EXPECT_EQ(StringToTime("12.10", TimeOfDay::Today),
              StringToTime("December 10", TimeOfDay::Today))
        << "in a filter, it is a day";
}

TEST(StringToTimeTest, ReadsEnglishTimesOnADesktopOfAnotherLanguage)
{
    // A minimal compiled locale in which every word is "?", because the machine may have no suitable one
    // installed.
    constexpr uint32_t k_Words = _NL_ITEM_INDEX(_NL_NUM_LC_TIME);
    vector<uint32_t> locale(k_Words + 3, (k_Words + 2) * sizeof(uint32_t));
    locale[0] = 0x20031115 ^ LC_TIME;
    locale[1] = k_Words;
    locale.back() = '?';
    const fs::path folder = fs::path(test::Folder()) / "unknown";
    fs::create_directory(folder);
    std::ofstream(folder / "LC_TIME")
        .write(reinterpret_cast<const char*>(locale.data()), locale.size() * sizeof locale[0]);
    setenv("LOCPATH", test::Folder().c_str(), /*overwrite=*/1);
    ASSERT_STREQ(setlocale(LC_TIME, "unknown"), "unknown");

    EXPECT_EQ(StringToTime("2027/1/5 8:30 PM"), StringToTime("2027/01/05 20:30"));
    EXPECT_STREQ(nl_langinfo(PM_STR), "?") << "the desktop's language must be restored";
    setlocale(LC_TIME, "C");
}

}
