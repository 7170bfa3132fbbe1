#include <plonix/rangecheck.h>

#include "distributedjobs.h"

namespace test {
namespace {

/// Returns an empty string for a range that is accepted.
template <class Distributor>
String ErrorIn(const String& range)
{
    try {
        CheckRange(
            *NewDistributedJob<JobWith<Distributor>, SequenceDistributor>({{p_Range, range}}));
        return {};
    } catch (const Exception& e) {
        return e.Message();
    }
}

TEST(RangeCheck, NamesThePartThatWouldReadAsOtherFrames)
{
    const std::pair<const char*, const char*> cases[] = {
        {"1,2;4", "\"2;4\""},   {"1..4", "\"1..4\""},
        {"abc", "\"abc\""},     {"1-10x2", "\"1-10x2\""},
        {"1-4-9", "\"1-4-9\""}, {"1,5-,9", "\"5-\""},
        {"1-2.5", "\"1-2.5\""}, {"1 5", "\"1 5\""},
        {"1,,3", "\"\""},       {"1-30000000000", "\"1-30000000000\""},
    };
    for (const auto& [range, part] : cases) {
        EXPECT_THAT(ErrorIn<SequenceDistributor>(range), testing::StartsWith(part)) << range;
        EXPECT_THAT(ErrorIn<RepeatMerge::Distributor>(range), testing::StartsWith(part)) << range;
    }
}

TEST(RangeCheck, AcceptsWhatDistributorsReadAsItWasTyped)
{
    for (const char* range : {"", "7", "1001-1100,1200,", " 1 - 5 , 7 ", "10-1", "-5--2,-1-3, -9",
                              "0001-0024", "1.0-100.00,-2.0", "$(First)-$(Last)"})
        EXPECT_EQ(ErrorIn<SequenceDistributor>(range), "") << range;
    EXPECT_EQ(ErrorIn<SingleDistributor>("any words"), "") << "not split by frames";
}

TEST(RangeCheck, RefusesAJobWithoutSlices)
{
    for (const char* slices : {"", "0", "-4"}) {
        const auto job = NewDistributedJob<SliceJob, SliceDistributor>({{p_Slices, slices}});
        EXPECT_THROW(CheckFrames(*job), Exception) << slices;
    }
    CheckFrames(*NewDistributedJob<SliceJob, SliceDistributor>({{p_Slices, "1"}}));
}

}
}
