#include <plonix/commonvalues.h>
#include <plonix/framenumbering.h>
#include <plonix/newjob.h>
#include <plonix/rendernames.h>

#include "distributedjobs.h"

namespace test {
namespace {

std::shared_ptr<Job> NewSequence(const OptionMap& values)
{
    return NewJobWith<SequenceDistributor>(values);
}

TEST(RepeatedJob, RendersFramesIntoTheSameImages)
{
    const struct {
        OptionMap values;
        FrameSet frames;
        const char *range, *start;
    } cases[] = {
        {{}, FrameSet({4, 4}), "4", ""}, // must not begin to renumber
        {{{p_RenumberStart, "101"}, {p_RenumberBy, "10"}},
         FrameSet({{3, 5}, {9, 9}}),
         "3-5,9",
         "121"},
        {{{p_RenumberStart, "101"}}, FrameSet({1, 2}), "1-2", "101"},
        {{{p_SequenceBy, "0.5"}}, FrameSet({3, 3}), "3", "5"},
        // A unit's name also covers the frames that it has left out.
        {{{p_SequenceBy, "2"}}, FrameSet({{4, 7}, {11, 11}}), "5,7,11", "3"},
        {{{p_NthFrame, "3"}}, FrameSet({2, 9}), "4,7", ""},
        // Only whole packets give the same images.
        {{{p_SequenceBy, "1.5"}, {p_PacketSize, "3"}},
         FrameSet({{5, 5}, {20, 20}}),
         "4-6,19-20",
         "3"},
        {{{p_SequenceBy, "1.5"}, {p_PacketSize, "3"}}, FrameSet({{4, 4}, {6, 7}}), "4-9", "3"},
    };
    for (const auto& c : cases) {
        const auto job = NewSequence(c.values);
        job->SetParameter(p_Range, "1-20");
        job->SetParameter(p_WorkFinished, "4");
        job->SetStatus(JobStatus::Complete);
        for (const char* range : {"1-20", "4-20"}) { // a new range changes no image
            job->SetParameter(p_Range, range);
            const auto repeated = CreateRepeatedJob(*job, c.frames);
            ASSERT_TRUE(repeated);
            EXPECT_EQ(repeated->Get(p_Range), c.range);
            EXPECT_EQ(repeated->Get(p_RenumberStart), c.start) << c.range << " of " << range;
            EXPECT_EQ(repeated->Status(), JobStatus::Pending);
            EXPECT_NE(repeated->ID(), job->ID());
            EXPECT_TRUE(repeated->WorkAvailable());
            EXPECT_EQ(job->Get(p_Range), range);
        }
    }

    const auto job = NewSequence({{p_Range, "1-9"}, {p_SequenceBy, "2"}});
    EXPECT_FALSE(CreateRepeatedJob(*job, FrameSet({4, 4}))) << "The job does not render frame 4";
}

TEST(RepeatedJob, AddsAPacketOnceHoweverManyOfItsFramesAreRepeated)
{
    const auto job = NewSequence({{p_SequenceBy, "1.5"}, {p_PacketSize, "100000000"}});
    job->SetParameter(p_Range, "1-100000000");
    FrameSet frames({1, 1'000'000});
    frames.KeepSteps(1, 2);
    // It would take an hour to add the packet for each of them.
    const auto repeated = CreateRepeatedJob(*job, frames);
    ASSERT_TRUE(repeated);
    EXPECT_EQ(repeated->Get(p_Range), "1-100000000");
}

TEST(OwnFrames, OfAUnitContinueTheNumbersOfTheUnitBefore)
{
    const struct {
        OptionMap values;
        const char *first, *second; // the numbers of the images of the first two units
    } cases[] = {
        {{}, "1-4", "5-8"},
        {{{p_RenumberStart, "101"}}, "101-104", "105-108"},
        {{{p_SequenceBy, "2"}}, "1-2", "3-4"},
        {{{p_SequenceBy, "3"}, {p_RenumberStart, "10"}, {p_RenumberBy, "10"}}, "10,20", "30,40"},
        {{{p_SequenceBy, "0.5"}}, "1-8", "9-16"},
        {{{p_NthFrame, "2"}}, "1,3", "5,7"},
    };
    for (const auto& c : cases) {
        const auto job = NewSequence(c.values);
        job->SetParameter(p_Range, "1-16");
        job->SetParameter(p_PacketSize, "4");
        job->SetParameter(p_DistributeMode, "1");
        for (const char* numbers : {c.first, c.second})
            EXPECT_EQ(ListOwnFrames(*TakeUnit(*job)).Numbers().as_string(), numbers);
    }
}

TEST(CopiedJob, KeepsTheNumbersThatItsFramesHad)
{
    const struct {
        const char *step, *newRange, *newStart; // null if they are copied too
        const char *range, *start;
        const char* newScene = nullptr;
    } cases[] = {
        {"", nullptr, nullptr, "4-8", "1004"},
        {"2", nullptr, nullptr, "5-8", "1003"},
        {"2", "7-9", nullptr, "7-9", "1004"},
        {"", "1-9", nullptr, "1-9", "1001"},
        {"", "5-6", "1", "5-6", "1"},
        // Whoever submits the frames between the steps wants them.
        {"2", "4-9", nullptr, "4-9", "1001"},
        {"", "6-7", nullptr, "6-7", "1001", "another scene"},
    };
    for (const auto& c : cases) {
        const auto job = NewSequence({{p_Range, "1-8"}, {p_RenumberStart, "1001"}});
        job->SetParameter(p_SequenceBy, c.step);
        EndUnit(*job, *TakeUnit(*job));
        job->SetParameter(p_Range, "4-8");

        const auto copy = SDuplicateJob(*job, /*copyDistributor=*/false);
        if (c.newRange)
            copy->SetParameter(p_Range, c.newRange);
        if (c.newStart)
            copy->SetParameter(p_RenumberStart, c.newStart);
        if (c.newScene)
            copy->Set(p_Scene, c.newScene);
        BeginAnew(*copy, *job);
        EXPECT_EQ(copy->Get(p_Range), c.range);
        EXPECT_EQ(copy->Get(p_RenumberStart), c.start) << c.range << " by " << c.step;
    }
}

TEST(CopiedJob, KeepsItsFramesIfTheirStepIsADefault)
{
    const auto job = NewSequence({{p_Range, "1-8"}});
    const auto product = std::make_shared<Product>(*JobFactory::GetProduct(job->Type()));
    product->GetMutableParam(p_SequenceBy).SetDefault("2");
    JobFactory::InstallProduct(product);
    StoreCommonValues(*job);
    EndUnit(*job, *TakeUnit(*job));
    job->SetParameter(p_Range, "4-8");

    const auto copy = SDuplicateJob(*job, /*copyDistributor=*/false);
    copy->SetParameter(p_SequenceBy, "2"); // removes it, as in a job window
    BeginAnew(*copy, *job);
    EXPECT_EQ(copy->Get(p_Range), "5-8");
}

}
}
