#include <gmock/gmock.h>
#include <zelk/filestream.h>
#include <zelk/format.h>

#include <plonix/jobhistory.h>

#include "plonixlib/testjobs.h"
#include "support/application.h"
#include "support/bytes.h"
#include "support/files.h"
#include "support/mutate.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace testing;
using namespace plonix;
using namespace std::chrono_literals;

namespace {

class JobHistoryTest : public Test {
protected:
    using enum JobStatus::Code;

    /// Work and engine IDs are given as small numbers.
    struct Record {
        int second;
        const char* unit;
        int work;
        int status;
        int engine = 1;
        const char* note = "";
    };

    static UID ID(int number) { return UID(SFormat("%08d-0000-0000-0000-000000000000", number)); }
    static Time At(int second) { return Time(2020, 1, 1, 0, 0, second, 0); }

    JobHistory Recorded(std::initializer_list<Record> records) const
    {
        JobHistory history;
        for (const auto& [second, unit, work, status, engine, note] : records)
            history.Append(*m_Job, unit, ID(work), ID(engine), {status, At(second), note});
        return history;
    }

    /// Unit "a" fails once, unit "b" overlaps both of its tries.
    JobHistory Typical() const
    {
        return Recorded(
            {{0, "a", 11, Assigned, 2},
             {1, "a", 11, InProgress, 2, "Log: /logs/a.txt"},
             {2, "b", 12, InProgress},
             {3, "a", 11, Unsuccessful, 2},
             {4, "a", 13, InProgress, 1, "Served Log: 00000099-0000-0000-0000-000000000000"},
             {8, "b", 12, Complete},
             {14, "a", 13, Complete}});
    }

    static std::string Packed(const JobHistory& history)
    {
        return test::Written([&](OutStream& out) { history.PackHistory(out); });
    }

    static JobHistory Unpacked(const std::string& bytes, unsigned int version = k_PlonixVersion)
    {
        test::BytesIn in(bytes);
        JobHistory history;
        history.UnpackHistory(in, version);
        return history;
    }

    /// Returns the file's content after its header.
    std::string SavedRecords(const JobHistory& history) const
    {
        EXPECT_TRUE(history.Save(m_Job->ID(), m_File));
        const std::string header = test::Written([&](OutStream& out) {
            out.Put(k_PlonixVersion);
            out.Put(m_Job->ID());
        });
        const std::string content = test::Content(m_File);
        EXPECT_THAT(content, StartsWith(header));
        return content.substr(header.size());
    }

    JobHistory Loaded(const std::string& records, Time* latest = nullptr) const
    {
        test::BytesIn in(records);
        JobHistory history;
        const Time result = history.Load(*m_Job, in, k_PlonixVersion);
        if (latest)
            *latest = result;
        return history;
    }

    std::string Printed(auto print) const
    {
        std::filesystem::remove(m_File);
        OutFile out(m_File, File::k_Rewrite, /*binaryString=*/false);
        print(out);
        out.Close();
        return test::Content(m_File);
    }

    std::string Dumped(const JobHistory& history) const
    {
        return Printed([&](OutStream& out) { history.Dump(out, ";"); });
    }

    const std::shared_ptr<Job> m_Job = test::NewJob();
    const std::string m_File = test::Folder() + "/job.history";
};

}

TEST_F(JobHistoryTest, ClassifiesTheRecordsOfATry)
{
    const std::pair<int, RunStatus> steps[] = {{Assigned, RunNoChange}, {Lost, RunNoChange},
                                               {InProgress, RunStart},  {TimedOut, RunRequeue},
                                               {InProgress, RunStart},  {Complete, RunFinish},
                                               {Changed, RunNoChange}};
    WorkRun run;
    int second = 0;
    for (const auto& [status, effect] : steps)
        EXPECT_EQ(run.Append(*m_Job, {status, At(++second)}), effect) << "record " << second;

    EXPECT_EQ(run.LastStatus(), Complete);
    EXPECT_EQ(run.AssignedTime(), At(1));
    EXPECT_EQ(run.RunTime(), 1s);
}

TEST_F(JobHistoryTest, KeepsStatistics)
{
    const JobHistory history = Typical();

    EXPECT_EQ(history.ActiveWork(), 0);
    EXPECT_EQ(history.FinishedWork(), 2);
    EXPECT_EQ(history.FirstWorkStartTime(), At(1));
    EXPECT_EQ(history.LatestWorkFinishTime(), At(14));
    EXPECT_EQ(history.ElapsedRealTime(), 13s);
    EXPECT_EQ(history.TotalEngineTime(), 18s);
    EXPECT_EQ(history.FinishedEngineTime(), 16s);
    EXPECT_EQ(history.AverageWorkTime(), 8s);
    EXPECT_EQ(history.ShortestWorkTime(), 2s);
    EXPECT_EQ(history.ShortestFinished(), "b");
    EXPECT_EQ(history.LongestFinishedRun(), 1);
    EXPECT_EQ(history.MostTries(), "a");
    EXPECT_THAT(history.EngineStatistics(ID(2)), FieldsAre(1, 0, Time(2s), Time(), Time()));

    EXPECT_EQ(history.FindEngine(ID(11)), ID(2));
    EXPECT_EQ(history.FindWork(ID(13)).LogID(), ID(99));
    EXPECT_EQ(history["a"]->second.WorkOutputPath(ID(11)), "/logs/a.txt");
    EXPECT_EQ(history.FindWork(ID(77)).ElementCount(), 0);
}

TEST_F(JobHistoryTest, LeavesTriesThatHaveNotEndedOutOfTheAverage)
{
    const JobHistory history = Recorded({{1, "a", 11, InProgress, 1},
                                         {5, "a", 11, Complete, 1},
                                         {6, "b", 12, InProgress, 1},
                                         {7, "c", 13, Lost, 1},
                                         {7, "d", 14, InProgress, 2}});
    EXPECT_EQ(history.AverageWork(ID(1)), 4s);
    EXPECT_EQ(history.AverageWork(ID(2)), 0s);
    EXPECT_EQ(Unpacked(Packed(history)).AverageWork(ID(1)), 4s);
}

TEST_F(JobHistoryTest, CountsEachTryOnceWhateverIsReported)
{
    const struct {
        const char* what;
        JobHistory history;
        unsigned int finished;
        Time engineTime;
    } cases[] = {
        {"two final statuses",
         Recorded({{1, "a", 11, InProgress}, {3, "a", 11, Complete}, {3, "a", 11, Complete}}), 1,
         2s},
        {"complete after lost",
         Recorded({{1, "a", 11, InProgress}, {3, "a", 11, Lost}, {3, "a", 11, Complete}}), 1, 2s},
        {"two starts",
         Recorded({{1, "a", 11, InProgress}, {1, "a", 11, InProgress}, {3, "a", 11, Lost}}), 0, 2s},
        {"no final status",
         Recorded({{1, "a", 11, InProgress},
                   {2, "a", 11, Changed},
                   {5, "a", 12, InProgress},
                   {9, "a", 12, Complete}}),
         1, 5s},
        {"superseded after other work ended",
         Recorded({{1, "a", 11, InProgress},
                   {1, "b", 12, InProgress},
                   {5, "b", 12, Complete},
                   {7, "a", 13, Assigned}}),
         1, 4s},
    };
    for (const auto& [what, history, finished, engineTime] : cases) {
        SCOPED_TRACE(what);
        EXPECT_EQ(history.ActiveWork(), 0);
        EXPECT_EQ(history.FinishedWork(), finished);
        EXPECT_EQ(history.TotalEngineTime(), engineTime);
        EXPECT_EQ(history.ElapsedRealTime(), engineTime);
        EXPECT_EQ(history.EngineStatistics(ID(1)).workTime, engineTime);
    }
}

TEST_F(JobHistoryTest, CreditsALateResultToItsOwnTry)
{
    const JobHistory history =
        Recorded({{1, "a", 11, InProgress}, {5, "a", 12, InProgress}, {7, "a", 11, Complete}});

    const WorkRun& first = history.FindWork(ID(11));
    ASSERT_EQ(first.ElementCount(), 3);
    EXPECT_EQ(first[1],
              WorkHistoryElement(Lost, At(1),
                                 "No record of run termination: considering this work lost"));
    EXPECT_EQ(history.ActiveWork(), 1);
    EXPECT_EQ(history.AverageWorkTime(), 6s);
}

TEST_F(JobHistoryTest, ATryThatEndsBeforeItsStartCountsForNoAverage)
{
    const JobHistory history = Recorded({{1, "a", 11, InProgress},
                                         {5, "a", 11, Complete},
                                         {50, "b", 12, InProgress},
                                         {2, "b", 12, Complete}});
    EXPECT_EQ(history.FinishedWork(), 2);
    EXPECT_EQ(history.AverageWorkTime(), 4s);
    EXPECT_EQ(history.EngineStatistics(ID(1)).workTime, 4s);
}

TEST_F(JobHistoryTest, TheAverageDoesNotDriftOverManyUnits)
{
    JobHistory history;
    for (int i = 1; i <= 2000; ++i) {
        const String unit = SFormat("%d", i);
        history.Append(*m_Job, unit, ID(i), ID(1), {InProgress, At(0), ""});
        history.Append(*m_Job, unit, ID(i), ID(1), {Complete, At(1 + i % 2), ""});
    }
    EXPECT_EQ(history.AverageWorkTime(), 1500ms);
}

TEST_F(JobHistoryTest, RecordsTheLongestTotalOnRequest)
{
    JobHistory history = Typical();
    for (const char* name : {"b", "a", "b"})
        history[name]->second.TotalTime(history, name);

    EXPECT_EQ(history.LongestTotal(), "a");
    EXPECT_EQ(history.LongestTotalTime(), 12s);
}

TEST_F(JobHistoryTest, SwapMovesTheRecordsAndTheStatistics)
{
    JobHistory source = Typical(), taken;
    taken.Swap(source);

    EXPECT_EQ(Packed(source), Packed(JobHistory()));
    EXPECT_EQ(Packed(taken), Packed(Typical()));
}

TEST_F(JobHistoryTest, MergeReplaysEveryRecord)
{
    JobHistory merged = Recorded({{20, "c", 14, InProgress}, {28, "c", 14, Complete}});
    merged.Merge(Typical(), *m_Job);

    EXPECT_EQ(merged.FinishedWork(), 3);
    EXPECT_EQ(merged.TotalEngineTime(), 26s);
    EXPECT_THAT(Dumped(merged), StartsWith(Dumped(Typical())));
}

TEST_F(JobHistoryTest, HasAFixedMessageLayout)
{
    const auto put = [](OutStream& out, const auto&... fields) { (out.Put(fields), ...); };
    const Time none, twoSeconds = 2s;
    const auto layout = [&](signed char revision) {
        return test::Written([&](OutStream& out) {
            put(out, 1U, "a", 1U, ID(11), ID(1), UID(), Path(), At(1), At(3), 7);
            put(out, 2U, 2, At(1), "", 7, At(3), "", twoSeconds);
            put(out, 0U, none, twoSeconds, twoSeconds, 1U, twoSeconds, twoSeconds, none);
            put(out, "a", 0U, "a", 0U, "a", 0U, "a", 0U, "", none, "a", 1U);
            const OutStream::Marker block(out, revision);
            put(out, 1U, ID(1), 1U, 1U, twoSeconds, twoSeconds, none);
            if (revision >= 1)
                put(out, At(1), At(3));
            if (revision >= 2)
                put(out, "a later field");
        });
    };

    EXPECT_EQ(Packed(Recorded({{1, "a", 11, InProgress}, {3, "a", 11, Complete}})), layout(1));
    for (const signed char revision : {0, 1, 2})
        EXPECT_EQ(Packed(Unpacked(layout(revision))), layout(1)) << "revision " << +revision;

    const JobHistory from2014 = Unpacked(layout(1), 0x400E0000);
    EXPECT_EQ(from2014.FinishedWork(), 0);
    EXPECT_EQ(from2014.FindEngine(ID(11)), ID(1));
}

TEST_F(JobHistoryTest, SendsTheStatisticsOfManyEngines)
{
    JobHistory history;
    for (int i = 1; i <= 1500; ++i)
        history.Append(*m_Job, SFormat("%d", i), ID(i), ID(i), {InProgress, At(i)});

    EXPECT_TRUE(Packed(Unpacked(Packed(history))) == Packed(history));
}

TEST_F(JobHistoryTest, LoadsWhatWasSaved)
{
    Time latest;
    const JobHistory loaded = Loaded(SavedRecords(Typical()), &latest);

    EXPECT_EQ(Dumped(loaded), Dumped(Typical()));
    EXPECT_EQ(loaded.TotalEngineTime(), 18s);
    EXPECT_EQ(loaded.ElapsedRealTime(), 13s);
    EXPECT_EQ(latest, At(14));
    EXPECT_TRUE(Loaded("").Empty());
    EXPECT_FALSE(loaded.Save(m_Job->ID(), test::Folder() + "/missing/job.history"));
}

TEST_F(JobHistoryTest, LoadsATryDuringWhichTheClockWasSetBack)
{
    const JobHistory loaded = Loaded(SavedRecords(Recorded({{50, "a", 11, InProgress},
                                                            {5, "a", 11, Complete},
                                                            {10, "b", 12, InProgress},
                                                            {14, "b", 12, Complete}})));
    EXPECT_EQ(loaded.ActiveWork(), 0);
    EXPECT_EQ(loaded.ElapsedRealTime(), 4s);
}

TEST_F(JobHistoryTest, DropsATruncatedLastRecord)
{
    const JobHistory started = Recorded({{1, "a", 11, InProgress}});
    const std::string records =
        SavedRecords(Recorded({{1, "a", 11, InProgress}, {3, "a", 11, Complete, 1, "done"}}));

    const std::string expected = Packed(started);
    for (size_t length = SavedRecords(started).size(); length < records.size(); ++length)
        EXPECT_EQ(Packed(Loaded(records.substr(0, length))), expected) << length << " bytes";
}

TEST_F(JobHistoryTest, CancelsTheOpenTriesOfAFinishedJob)
{
    m_Job->SetFinished();
    const JobHistory loaded = Loaded(SavedRecords(
        Recorded({{1, "a", 11, InProgress}, {2, "b", 12, InProgress}, {5, "b", 12, Complete}})));

    EXPECT_EQ(loaded.ActiveWork(), 0);
    EXPECT_EQ(loaded.FindWork(ID(11)).LastStatus(), AdministratorCancel);
    EXPECT_EQ(loaded.FindWork(ID(11)).FinishTime(), At(5));
    EXPECT_EQ(loaded.FindWork(ID(12)).LastStatus(), Complete);
}

TEST_F(JobHistoryTest, KeepsTheEndOfATryWhoseStartIsMissing)
{
    m_Job->SetFinished();
    const JobHistory loaded = Loaded(SavedRecords(Recorded({{1, "a", 11, Complete},
                                                            {2, "b", 12, Assigned},
                                                            {3, "b", 12, Complete},
                                                            {4, "c", 13, Assigned},
                                                            {5, "d", 14, Assigned},
                                                            {6, "d", 14, Unsuccessful},
                                                            {7, "e", 15, UserAborted}})));
    EXPECT_EQ(loaded.FindWork(ID(11)).LastStatus(), Complete);
    EXPECT_EQ(loaded.FindWork(ID(12)).LastStatus(), Complete);
    EXPECT_EQ(loaded.FindWork(ID(13)).LastStatus(), AdministratorCancel);
    EXPECT_EQ(loaded.FindWork(ID(14)).LastStatus(), Unsuccessful);
    EXPECT_EQ(loaded.FindWork(ID(15)).LastStatus(), UserAborted);
}

TEST_F(JobHistoryTest, SurvivesDamage)
{
    const JobHistory small = Recorded({{1, "a", 11, InProgress}, {2, "a", 12, InProgress}});
    const auto use = [&](JobHistory history) {
        history.Append(*m_Job, "a", ID(12), ID(1), {Complete, At(9)});
        test::Written([&](OutStream& out) { history.Display(out, /*groupByEngine=*/true); });
    };
    test::Mutate(Packed(small), [&](auto& bytes) { use(Unpacked(bytes)); }, 500);
    test::Mutate(SavedRecords(small), [&](auto& bytes) { use(Loaded(bytes)); }, 500);
}

TEST_F(JobHistoryTest, WritesReports)
{
    const auto displayed = [&](const JobHistory& history, bool byEngine) {
        return Printed([&](OutStream& out) { history.Display(out, byEngine); });
    };

    EXPECT_THAT(displayed({}, false),
                AllOf(HasSubstr("First Work Started:   Never\r\n"),
                      EndsWith("Most Tries:           \r\n\r\nAll Work:\r\n\r\n")));
    EXPECT_THAT(
        displayed(Typical(), false),
        AllOf(HasSubstr("Shortest Finished:    b: 000: 0: 0: 6.  0\r\n"),
              HasSubstr("Most Tries:           a: 2 tries\r\n"),
              HasSubstr("Work:     a\r\nStatus:   7\r\nTries:    2\r\n"
                        "Finished: 000: 0: 0:10.  0\r\n\t-- Try 1 --\r\nWork ID:   00000011"),
              HasSubstr("  2  Log: /logs/a.txt\r\n")));
    EXPECT_THAT(
        displayed(Typical(), true),
        AllOf(HasSubstr("All Engines:\r\nEngine ID:      00000001-"),
              HasSubstr("Avg. Finish:    000: 0: 0: 8.  0\r\n\r\n        -- b:  try 0 --")));

    const String line = "a;" + ID(11).ToString() + ";" + At(1).Format() + ";2;" + ID(1).ToString();
    EXPECT_EQ(String(Dumped(Recorded({{1, "a", 11, InProgress, 1, "x;y"}}))), line + ";x;y\r\n");
}

TEST_F(JobHistoryTest, AppearsInTheStatisticsReport)
{
    CommandLine commandLine;
    ASSERT_TRUE(Application::GetApplication()->Startup(commandLine));
    const JobHistory history = Typical(), copy = history, empty;
    Typical();

    const Path report = Application::GetApplication()->ReportStatistics(m_File + ".report");
    EXPECT_THAT(test::Content(report.c_str()),
                HasSubstr("JobHistory objects existing: 3, Items: 4\r\n"));
}
