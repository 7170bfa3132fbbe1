#include "expectedframes.h"

#include "plonixlib/distributedjobs.h"

namespace plonix {
namespace {

std::shared_ptr<Job> NewSequence(const OptionMap& values)
{
    return test::NewJobWith<SequenceDistributor>(values);
}

/// Returns the files as "NUMBER:SCENE", and "..." if the list is incomplete.
String Listed(const Job& job)
{
    const ExpectedFrames list = ListExpectedFrames(job);
    String text;
    for (const ExpectedFrame& frame : list.frames) {
        AppendSeparated(text, " ", String().AppendSigned(frame.number) + ":");
        text += frame.scene ? String().AppendSigned(*frame.scene) : "none";
    }
    return list.isComplete ? text : text + " ...";
}

TEST(ExpectedFrames, ListsTheFilesThatAJobWrites)
{
    const struct {
        OptionMap values;
        const char* expected;
    } cases[] = {
        {{{p_Range, "1-4"}}, "1:1 2:2 3:3 4:4"},
        {{{p_Range, "1-2,5"}, {p_PacketSize, "9"}}, "1:1 2:2 5:5"},
        {{{p_Range, "1-4"}, {p_RenumberStart, "101"}}, "101:1 102:2 103:3 104:4"},
        {{{p_Range, "5-7"}, {p_RenumberBy, "10"}}, "5:5 15:6 25:7"},
        {{{p_Range, "1-4"}, {p_SequenceBy, "0.5"}, {p_PacketSize, "2"}, {p_RenumberStart, "0"}},
         "0:1 1:1 2:2 3:2 4:3 5:3 6:4 7:4"},
        {{{p_Range, "1-4,6-8"}, {p_SequenceBy, "1.5"}, {p_PacketSize, "3"}},
         "1:1 2:2 3:4 4:6 5:7 6:8"},
        {{{p_Range, "1-9"}, {p_SequenceBy, "3"}, {p_PacketSize, "9"}}, "1:1 2:4 3:7"},
        {{{p_Range, "1-9"}, {p_SequenceBy, "2"}, {p_PacketSize, "3"}}, "1:1 2:3 3:5 4:7 5:9"},
        {{{p_Range, "1-9"}, {p_NthFrame, "4"}}, "1:1 5:5 9:9"},
        {{{p_Range, "1-3"}, {p_RenumberStart, "9"}, {p_RenumberBy, "-1"}}, "7:3 8:2 9:1"},
        {{{p_Range, "1-2"}, {p_SequenceBy, "0.2"}}, "1:1 2:1 3:1 4:1 5:1 6:2 7:2 8:2 9:2 10:2"},
        {{{p_Range, "1-3"}, {p_SequenceBy, "-1"}, {p_RenumberBy, "0"}, {p_PacketSize, "0"}},
         "1:1 2:2 3:3"},
        {{{p_Range, "20000001-20000003"}}, "20000001:20000001 20000002:20000002 20000003:20000003"},
        {{{p_Range, "2147483646-2147483647"}, {p_RenumberBy, "2"}}, "2147483646:2147483646 ..."},
        {{{p_Range, ""}}, ""},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Listed(*NewSequence(c.values)), c.expected);
}

TEST(ExpectedFrames, FindsTheSceneFramesOfACustomRange)
{
    const struct {
        OptionMap values;
        const char* expected;
    } cases[] = {
        {{{p_Range, "1-20"}, {p_CustomRange, "10-12,30"}}, "10:10 11:11 12:12 30:30"},
        {{{p_Range, "1-20"}, {p_CustomRange, "101,130"}, {p_RenumberStart, "101"}}, "101:1 130:30"},
        {{{p_Range, "1-4"}, {p_CustomRange, "3,4,99"}, {p_SequenceBy, "0.5"}}, "3:2 4:2 99:none"},
        {{{p_CustomRange, "7"}}, "7:7"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Listed(*NewSequence(c.values)), c.expected);
}

TEST(ExpectedFrames, StopsAtAMillionFiles)
{
    for (const OptionMap& values :
         {OptionMap{{p_Range, "1-90000000"}}, OptionMap{{p_Range, "1-9"}, {p_SequenceBy, "1e-300"}},
          OptionMap{{p_Range, "1"}, {p_CustomRange, "1-90000000"}}}) {
        const ExpectedFrames list = ListExpectedFrames(*NewSequence(values));
        EXPECT_EQ(list.frames.size(), k_MaxExpectedFrames);
        EXPECT_FALSE(list.isComplete);
    }
    EXPECT_FALSE(ListExpectedFrames(*NewSequence({{p_Range, "1,2000000000"}})).isComplete);
}

TEST(ExpectedFrames, KeepTheirNumbersWhenTheRangeOfARunningJobChanges)
{
    const auto job = NewSequence({{p_Range, "1-8"}, {p_RenumberStart, "1001"}});
    test::EndUnit(*job, *test::TakeUnit(*job));
    job->SetParameter(p_Range, "5-6");
    EXPECT_EQ(Listed(*test::Reloaded(*job)), "1005:5 1006:6");
}

TEST(UnfinishedFiles, AreThoseThatAJobMayStillWrite)
{
    const struct {
        OptionMap values;
        const char* expected;
    } cases[] = {
        {{}, "000111000000"},
        {{{p_RenumberStart, "6"}}, "000000001110"},
        {{{p_SequenceBy, "2"}}, "001100000000"},
        {{{p_NthFrame, "2"}}, "000101000000"},
        {{{p_RenumberStart, "0"}, {p_SequenceBy, "0.5"}}, "000011111110"}, // and one more
    };
    for (const auto& c : cases) {
        const auto job = NewSequence(c.values);
        job->SetParameter(p_Range, "1-5");
        job->SetParameter(p_WorkFinished, "1-2");
        ASSERT_TRUE(test::TakeUnit(*job));

        UnfinishedFiles unfinished;
        unfinished.Add(*job);
        String files;
        for (int number = 0; number < 12; ++number)
            files += unfinished.Has(number) ? '1' : '0';
        EXPECT_EQ(files, c.expected);

        UnfinishedFiles none;
        job->SetStatus(JobStatus::Complete);
        none.Add(*job);
        EXPECT_FALSE(none.Has(4));
    }

    UnfinishedFiles all;
    all.Add(*test::NewJob());
    EXPECT_TRUE(all.Has(99));
}

}
}
