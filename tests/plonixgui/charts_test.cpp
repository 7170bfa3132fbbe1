#include <gmock/gmock.h>

#include <plonix/jobhistory.h>
#include <plonixlib/testjobs.h>
#include <support/application.h>
#include <support/print.h>
#include <zelk/format.h>

#include "charts/chartcolors.h"
#include "charts/unitframes.h"
#include "charts/worktimeline.h"

using namespace plonix;
using namespace testing;

namespace {

constexpr ParameterRow k_Rows[] = {{.name = "Range"}};

TEST(UnitFrames, ComeFromTheNameOfTheUnit)
{
    const auto job = test::NewJob(test::InstallProduct(k_Rows), {{"Range", "1-4,9"}});
    const std::pair<const char*, const char*> cases[] = {{"0007", "7"},
                                                         {"0001-0010", "1-10"},
                                                         {"-5--3", "-5--3"},
                                                         {"Frame 0007 (Rep 0001 of 0003)", "7"},
                                                         {"Whole Sequence", "1-4,9"},
                                                         {"Slice 03", ""},
                                                         {"Run 2", ""},
                                                         {"node-07", ""},
                                                         {"", ""}};
    for (const auto& [unit, frames] : cases)
        EXPECT_EQ(GetUnitFrames(*job, unit).as_string(), frames) << unit;
}

class WorkTimelines : public Test {
protected:
    using enum JobStatus::Code;

    static UID ID(int number) { return UID(SFormat("%08d-0000-0000-0000-000000000000", number)); }
    static Time At(int second) { return Time(2020, 1, 1, 0, 0, second, 0); }

    void Run(int run, int engine, int start, int end, int status = Complete)
    {
        const String unit = std::to_string(run);
        m_History.Append(*m_Job, unit, ID(run), ID(engine), {InProgress, At(start), ""});
        if (end > 0)
            m_History.Append(*m_Job, unit, ID(run), ID(engine), {status, At(end), ""});
    }

    WorkTimeline Get(int now) const
    {
        return GetWorkTimeline(*m_Job, m_History, At(now),
                               [](const UID& id) { return id.ToString().Left(8); });
    }

    const std::shared_ptr<Job> m_Job = test::NewJob();
    JobHistory m_History;
};

TEST_F(WorkTimelines, HaveOneLaneForEachRunAtATime)
{
    Run(11, 2, 1, 5);
    Run(12, 2, 3, 8, Unsuccessful); // overlaps
    Run(13, 2, 6, 9);
    Run(14, 1, 2, 0); // still running

    const WorkTimeline timeline = Get(/*now=*/20);
    EXPECT_EQ(timeline.start, At(1));
    EXPECT_EQ(timeline.end, At(20));
    ASSERT_EQ(timeline.engines.size(), 2);
    const auto& [first, second] = std::tie(timeline.engines[0], timeline.engines[1]);
    EXPECT_EQ(first.id, ID(1));
    EXPECT_EQ(first.lanes.size(), 1);
    EXPECT_EQ(first.lanes[0][0].finish, At(20));
    ASSERT_EQ(second.lanes.size(), 2);
    EXPECT_EQ(second.lanes[0].size(), 2);
    EXPECT_EQ(second.times.at(RunState::Failed), Time(5000));
    EXPECT_EQ(timeline.laneCount, 3);
    EXPECT_EQ(timeline.mostActive, 3);
    EXPECT_EQ(timeline.activity.back().active, 0);
}

TEST_F(WorkTimelines, LeaveOutRunsThatNeverStarted)
{
    Run(11, 2, 1, 5);
    for (const int run : {12, 13})
        m_History.Append(*m_Job, "1", ID(run), ID(run), {Lost, At(7), ""});
    const WorkTimeline timeline = Get(/*now=*/20);
    EXPECT_EQ(timeline.laneCount, 1);
    EXPECT_EQ(timeline.engines.size(), 1);
    EXPECT_EQ(timeline.mostActive, 1);
}

TEST_F(WorkTimelines, AreEmptyBeforeTheFirstStart)
{
    EXPECT_TRUE(Get(20).engines.empty());
}

TEST(ChartColors, TreatMissingAndEqualValuesSafely)
{
    EXPECT_EQ(GetValueColor(0, {1, 2, 3}, RunState::Finished), k_GraphEmpty);
    EXPECT_EQ(GetValueColor(5, {1, 2, 3}, RunState::None), k_GraphEmpty);
    EXPECT_EQ(GetValueColor(3.5, {3, 3, 3}, RunState::Active), wxColour(237, 225, 127));
    EXPECT_EQ(GetTriesColor(1, 1, RunState::Finished), k_GraphBlue);
}

}
