#include <random>

#include <plonix/plonixapp.h>
#include <support/mutate.h>
#include <zelk/format.h>

#include "distributedjobs.h"

namespace test {
namespace {

std::shared_ptr<Job> NewSequence(const String& range, int mode = 1, int packetSize = 1)
{
    return NewJobWith<SequenceDistributor>({{p_Range, range},
                                            {p_DistributeMode, String().AppendSigned(mode)},
                                            {p_PacketSize, String().AppendSigned(packetSize)}});
}

String TakeSubRanges(Job& job, int limit = 100, const Engine& engine = NewEngine())
{
    String ranges;
    for (std::shared_ptr<Job> unit; limit-- > 0 && (unit = TakeUnit(job, engine));)
        ranges += unit->Get(p_SubRange) + " ";
    return ranges.Trim();
}

TEST(Sequence, HandsOutPacketsInTheOrderOfItsMode)
{
    const struct {
        const char* range;
        int mode, packetSize, count;
        const char* expected;
    } cases[] = {
        {"1-10", 1, 3, 9, "1-3 4-6 7-9 10"},
        {"1-10", 2, 3, 9, "8-10 5-7 2-4 1"},
        {"1-3,6-10", 1, 5, 9, "1-3 6-10"},
        {"-3-1", 1, 2, 9, "-3--2 -1-0 1"},
        {"1-10", 2, 2'000'000'000, 9, "1-10"},
        {"1-16", 3, 1, 20, "1 2 3 4 5 6 7 8 16 9 10 11 12 13 14 15"},
        {"1-100", 0, 1, 10, "1 13 26 38 51 63 76 88 100 2"},
        {"1-100", 3, 4, 10, "1-4 17-20 33-36 49-52 65-68 81-84 97-100 93-96 89-92 5-8"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(TakeSubRanges(*NewSequence(c.range, c.mode, c.packetSize), c.count), c.expected)
            << c.range << " in mode " << c.mode;
    }
}

TEST(Sequence, ScalesPacketsByEnginePriorityWhenAllowed)
{
    PlonixApp::GetOptions().SetValue("Distribution", "AllowDynamicPackSize", true);
    for (const auto& [priority, expected] : {std::pair(25, "1-2"), {100, "1-10"}, {0, "1"}}) {
        Engine engine = NewEngine();
        engine.SetPriority(priority);
        EXPECT_EQ(TakeSubRanges(*NewSequence("1-20", 1, 10), 1, engine), expected);
    }
    PlonixApp::GetOptions().ClearSection("Distribution");
}

TEST(Sequence, NamesAndRenumbersUnits)
{
    EXPECT_EQ(TakeNames(*NewSequence("1-1200", 1, 10), 1), "0001-0010");
    EXPECT_EQ(TakeNames(*NewSequence("1-123456"), 1), "000001");

    const auto job = NewSequence("11-20", 2, 2);
    job->Set(p_RenumberStart, "100");
    job->Set(p_RenumberBy, "3");
    const auto unit = TakeUnit(*job);
    EXPECT_EQ(unit->Get(p_RenumberStart), "124");
    EXPECT_EQ(unit->GetParameterString(p_ActualPacketSize), "2");
    EXPECT_EQ(unit->GetParameterString(p_RangeCount), "10");
    EXPECT_EQ(unit->Parent(), job->ID());

    job->Set(p_SequenceBy, "1e-300"); // the number would be too large
    EXPECT_EQ(TakeUnit(*job)->Get(p_RenumberStart), "100");
}

TEST(Sequence, UnitsCountTheFramesOfTheirJob)
{
    const auto job = NewSequence("1001-1020", 1, 2);
    for (const auto& [step, count] : {std::pair("", "20"), {"3", "7"}}) {
        job->Set(p_NthFrame, step);
        const auto received = SDuplicateJob(*TakeUnit(*job), /*copyDistributor=*/false);
        EXPECT_EQ(received->GetParameterString(p_RangeCount), count);
    }
}

/// The images of a job: the frames that were rendered into each number, in their order.
using Images = map<int, vector<double>>;

/// Does what command-line renderers do, which count steps and images from a unit's first frame.
void Render(const Job& unit, Images& images)
{
    const auto orOne = [&](const char* name) {
        return unit.Get(name).Empty() ? 1 : unit.Get(name).Float64();
    };
    const FrameRange frames = FrameRange::Parse(unit.Get(p_SubRange));
    const double step = orOne(p_SequenceBy) * orOne(p_NthFrame);
    int number = unit.Get(p_RenumberStart).Int();
    for (double frame = frames.first; frame < frames.last + 1; frame += step) {
        const bool renumbers = !unit.Get(p_RenumberStart).Empty();
        images[renumbers ? number : static_cast<int>(frame)].push_back(frame);
        number += orOne(p_RenumberBy);
    }
}

/// What happens to a job after its second unit was handed out.
enum class Incident { None, StopAndDivide, Restart, ShorterRange, LongerRange };

/// Returns the images of a job whose first unit ends last.
Images RenderWith(Incident incident, std::shared_ptr<Job> job)
{
    Images images;
    const auto first = TakeUnit(*job);
    if (const auto second = TakeUnit(*job)) {
        if (incident == Incident::StopAndDivide)
            job->SetParameter(p_PacketSize, "1");
        if (incident == Incident::Restart) {
            job = Reloaded(*job);
            EXPECT_TRUE(Resume(*job, *first));
        } else {
            EndUnit(*job, *second, JobStatus::Lost);
        }
    }
    if (incident == Incident::ShorterRange)
        job->SetParameter(p_Range, "6-9");
    if (incident == Incident::LongerRange)
        job->SetParameter(p_Range, "-4-16");

    while (const auto unit = TakeUnit(*job)) {
        Render(*unit, images);
        EndUnit(*job, *unit);
    }
    Render(*first, images);
    EndUnit(*job, *first);
    EXPECT_FALSE(job->WorkAvailable());
    return images;
}

TEST(Sequence, RendersEachImageOnceFromItsOwnFrame)
{
    const OptionMap numberings[] = {
        {},
        {{p_RenumberBy, "10"}},
        {{p_RenumberStart, "0"}, {p_RenumberBy, "3"}},
    };
    const auto check = [](const OptionMap& values, const char* stepName, int step,
                          Incident incident) {
        const auto job = test::NewJobWith<SequenceDistributor>(values);
        job->SetParameter(stepName, step > 1 ? String().AppendSigned(step) : String());
        SCOPED_TRACE(job->ToString() + " incident " + std::to_string(int(incident)));

        FrameSet frames;
        frames.InsertRanges(values.at(p_Range));
        const int origin = frames.head();
        const bool renumbers = values.contains(p_RenumberStart) || values.contains(p_RenumberBy)
            || (step > 1 && stepName == String(p_SequenceBy));
        const int start =
            values.contains(p_RenumberStart) ? job->Get(p_RenumberStart).Int() : origin;
        const int increment = std::max(1, job->Get(p_RenumberBy).Int());

        const Images images = RenderWith(incident, job);
        if (incident == Incident::ShorterRange)
            frames = FrameSet({6, 9});
        if (incident == Incident::LongerRange)
            frames = FrameSet({-4, 16});
        for (const int frame : frames) {
            if ((frame - origin) % step != 0)
                continue;
            const int number = renumbers ? start + (frame - origin) / step * increment : frame;
            const auto image = images.find(number);
            ASSERT_NE(image, images.end()) << "Image " << number << " is missing";
            ASSERT_EQ(image->second, vector<double>{double(frame)}) << "in image " << number;
        }
        for (const auto& [number, rendered] : images)
            ASSERT_EQ(rendered.size(), 1u) << "Image " << number << " was written again";
    };

    for (const char* range : {"0-11", "2-5,8,10-13", "12-14,3-7"}) {
        for (int packetSize = 1; packetSize <= 5; ++packetSize) {
            for (const char* mode : {"1", "2", "3"}) {
                for (const Incident incident :
                     {Incident::None, Incident::StopAndDivide, Incident::Restart,
                      Incident::ShorterRange, Incident::LongerRange}) {
                    for (int step = 1; step <= 4; ++step) {
                        OptionMap values{{p_Range, range},
                                         {p_DistributeMode, mode},
                                         {p_PacketSize, std::to_string(packetSize)}};
                        ASSERT_NO_FATAL_FAILURE(check(values, p_NthFrame, step, incident));
                        for (const OptionMap& numbering : numberings) {
                            OptionMap renumbered = values;
                            renumbered.insert(numbering.begin(), numbering.end());
                            ASSERT_NO_FATAL_FAILURE(
                                check(renumbered, p_SequenceBy, step, incident));
                        }
                    }
                }
            }
        }
    }
}

TEST(Sequence, PacketsOfAFractionalStepAreCountedFromTheFirstFrame)
{
    for (const auto& [mode, expected] : {std::pair(1, "1-3 4-6 7-9 10"), {2, "10 7-9 4-6 1-3"}}) {
        const auto job = NewSequence("1-10", mode, 3);
        job->Set(p_SequenceBy, "1.5");
        EXPECT_EQ(TakeSubRanges(*job), expected);
    }
}

TEST(Sequence, UnitsWithAFractionalStepAgreeOnTheImages)
{
    PlonixApp::GetOptions().SetValue("Distribution", "AllowDynamicPackSize", true);
    Engine slow = NewEngine();
    slow.SetPriority(50);
    Engine fast = NewEngine();
    fast.SetPriority(100);

    const std::pair<const char*, int> steps[] = {{"1.5", 3}, {"1.5", 6}, {"2.5", 5}, {"0.75", 3}};
    for (const auto& [step, packetSize] : steps) {
        for (const int mode : {1, 2, 3}) {
            SCOPED_TRACE(SFormat("by %s in mode %d with packets of %d", step, mode, packetSize));
            const auto job = NewSequence("11-42", mode, packetSize);
            job->Set(p_SequenceBy, step);
            Images images;
            const std::shared_ptr<Job> slowest[] = {TakeUnit(*job, fast), TakeUnit(*job, fast)};
            for (int i = 0; const auto unit = TakeUnit(*job, i % 2 ? slow : fast); ++i) {
                if (i % 3 == 1 && i < 20) {
                    EndUnit(*job, *unit, JobStatus::Lost);
                    continue;
                }
                Render(*unit, images);
                EndUnit(*job, *unit);
                if (i == 5)
                    job->Set(p_Range, "11-60");
            }
            for (const auto& unit : slowest) {
                Render(*unit, images);
                EndUnit(*job, *unit);
            }

            int number = 11;
            for (double frame = 11; frame < 61; frame += String(step).Float64())
                EXPECT_THAT(images[number++],
                            testing::AllOf(testing::Not(testing::IsEmpty()), testing::Each(frame)))
                    << "in image " << number - 1;
        }
    }
    PlonixApp::GetOptions().ClearSection("Distribution");
}

TEST(Sequence, PacketsWithStepsLieWithinThePacketSize)
{
    const struct {
        const char *range, *step;
        int mode, packetSize;
        const char* expected;
    } cases[] = {
        {"1-49", "2", 1, 4, "1-3 5-7 9-11 13-15"},
        {"1-49", "2", 1, 5, "1-5 7-11 13-17 19-23"},
        {"1-9", "2", 2, 4, "7-9 3-5 1"},
        {"1-9", "3", 1, 1, "1 4 7"},
        {"1-9", "3", 1, 3, "1 4 7"},
        {"1-9", "3", 1, 2'000'000'000, "1-7"},
        {"1-4,8-20", "3", 1, 9, "1-4 10-16 19"},
        {"1-200", "2", 3, 1, "1 25 51 75"},
        {"1-4", "0.5", 1, 1, "1 2 3 4"},
        {"1-4", "1.5", 1, 2, "1-2 3-4"},
        {"20000001-20000009", "4", 1, 1, "20000001 20000005 20000009"},
    };
    for (const auto& c : cases) {
        const auto job = NewSequence(c.range, c.mode, c.packetSize);
        job->Set(p_SequenceBy, c.step);
        EXPECT_EQ(TakeSubRanges(*job, 4), c.expected) << c.range << " by " << c.step;
    }
}

TEST(Sequence, AChangedStepDoesNotFinishFramesThatAUnitHasLeftOut)
{
    const auto job = NewSequence("1-6", 1, 6);
    job->Set(p_NthFrame, "2");
    const auto unit = TakeUnit(*job);
    const auto follower = Reloaded(*job);
    job->Set(p_NthFrame, "");
    follower->Set(p_NthFrame, "");
    follower->SetParameter(p_WorkFinished, EndUnit(*job, *unit));
    for (const auto& each : {job, follower})
        EXPECT_EQ(TakeSubRanges(*each), "2 4 6");
}

/// Returns the status block that earlier versions have written.
std::string OldStatus(const char* finished, int popCount)
{
    DynamicBuffer buffer;
    DynamicBufferStream out(&buffer);
    {
        const OutStream::Marker block(out, 4);
        out.Put(finished);
        out.Put(popCount);
    }
    out.Close();
    return {reinterpret_cast<char*>(buffer.Address()), size_t(buffer.Position())};
}

TEST(Sequence, ContinuesJobsOfEarlierVersions)
{
    // Their units could contain, begin with and consist of frames between the steps.
    const auto job = NewSequence("1-12", 1, 4);
    job->Set(p_SequenceBy, "2");
    EXPECT_TRUE(ReadStatus(*job, OldStatus("1-4", 3)));
    EXPECT_FLOAT_EQ(job->PercentDone(), 100.f / 3);
    const auto unit = test::NewJobWith<SequenceDistributor>({{p_SequenceBy, "2"}});
    unit->Set(p_SubRange, "6-7");
    EXPECT_FALSE(Resume(*job, *unit)) << "It renders frame 6 into the image of frame 5";
    unit->Set(p_SubRange, "5-8");
    EXPECT_TRUE(Resume(*job, *unit));
    EXPECT_EQ(TakeSubRanges(*job), "9-11");
    EndUnit(*job, *unit, JobStatus::Lost);
    EXPECT_EQ(TakeSubRanges(*job), "5-7");

    // They counted from the first number in the range.
    const struct {
        std::string status;
        int firstFrame;
    } cases[] = {
        {OldStatus("", 0), 1},
        {OldStatus("", 1), 7},
        {OldStatus("8", 1), 7},
        {std::string("\4\1\0\0", 4), 7},
    };
    for (const auto& c : cases) {
        const auto other = NewSequence("7-9,1-3");
        EXPECT_TRUE(ReadStatus(*other, c.status));
        const auto& sequence = static_cast<const SequenceDistributor&>(other->GetDistributor());
        EXPECT_EQ(sequence.FirstFrame(*other), c.firstFrame);
        other->Set(p_Range, "2-5");
        EXPECT_EQ(static_cast<const SequenceDistributor&>(Reloaded(*other)->GetDistributor())
                      .FirstFrame(*other),
                  c.firstFrame == 1 ? 2 : c.firstFrame);
    }
}

TEST(Sequence, ComputesItsParameters)
{
    const auto job = NewSequence("1-10,20-30");
    EXPECT_EQ(job->GetParameterString(p_SubRange), "1-10,20-30");
    EXPECT_EQ(job->GetParameterString(p_JobSummary), "1-10,20-30");
    EXPECT_EQ(job->GetParameterString(p_UserRange), "1-10,20-30");
    EXPECT_EQ(job->GetParameterString(p_UserRangeCount), "21");
    job->SetParameter(p_CustomRange, "1-10,20");
    EXPECT_EQ(job->GetParameterString(p_UserRangeCount), "11");
    EXPECT_EQ(job->GetParameterString(p_CustomRangeCount), "11");
    EXPECT_EQ(job->GetParameterString(p_UserRange), "1-10,20");
    EXPECT_EQ(job->GetParameterString(p_SubRange), "1-10,20-30");
    job->Set(p_UserRange, "7");
    EXPECT_EQ(job->GetParameterString(p_UserRange), "7");
    job->SetParameter(p_PacketSize, "-3");
    EXPECT_EQ(job->GetParameterString(p_PacketSize), "1");
}

TEST(Sequence, ARangeThatIsTooWideBlocksTheJobUntilCorrected)
{
    auto job = NewSequence("1,2-2000000000");
    EXPECT_TRUE(job->WorkAvailable());
    EXPECT_FALSE(job->IsReadyToSendWork(NewEngine()));

    job = Reloaded(*job);
    EXPECT_TRUE(job->WorkAvailable());
    job->Set(p_Range, "1-2");
    EXPECT_EQ(TakeSubRanges(*job), "1 2");
}

TEST(Sequence, OnlyAnEmptiedRangeMakesAWholeSequenceUnit)
{
    const auto job = NewSequence("1-5");
    const auto first = TakeUnit(*job);
    job->Set(p_Range, "1");
    EXPECT_FALSE(job->WorkAvailable());

    job->Set(p_Range, "");
    EndUnit(*job, *first);
    auto whole = TakeUnit(*job);
    EXPECT_EQ(whole->Name(), "Whole Sequence");
    EndUnit(*job, *whole, JobStatus::Lost);
    whole = TakeUnit(*job);
    EndUnit(*job, *whole);
    EXPECT_THAT(ReportOf(*job).c_str(), testing::EndsWith("All finished"));
}

TEST(Sequence, FramesAddedToAFinishedJobSurviveARestart)
{
    const auto job = NewSequence("1");
    EndUnit(*job, *TakeUnit(*job));
    EXPECT_EQ(StatusOf(*job), std::string("\7\1\x12\0\1\1", 6) + std::string(16, '\0'));
    EXPECT_EQ(Reloaded(*job)->PercentDone(), 100);

    const auto follower = Reloaded(*job);
    job->Set(p_Range, "2-3");
    EXPECT_EQ(TakeSubRanges(*Reloaded(*job)), "2 3");
    follower->Set(p_Range, "2-3");
    ReadStatus(*follower, StatusOf(*job));
    EXPECT_EQ(TakeSubRanges(*follower), "2 3");
}

TEST(Sequence, AReturningUnitContinuesOnlyIfAllItsFramesArePending)
{
    const auto job = NewSequence("1-6", 1, 3);
    const auto unit = TakeUnit(*job);
    EXPECT_FALSE(Resume(*job, *unit));
    EXPECT_TRUE(Resume(*Reloaded(*job), *unit));

    const auto restarted = Reloaded(*job);
    restarted->SetParameter(p_WorkFinished, "2");
    EXPECT_FALSE(Resume(*restarted, *unit));
    EXPECT_EQ(TakeSubRanges(*restarted), "1 3-5 6");

    EXPECT_EQ(EndUnit(*job, *unit, JobStatus::Restarted), "");
    EXPECT_THAT(ReportOf(*job).c_str(),
                testing::EndsWith("    Pending: 4-6\nOutstanding: 1-3\n   Finished: "));
}

TEST(Sequence, WaitsForTheMatchingFramesOfEveryDependency)
{
    FakeProgram program(FakeProgram::k_Master);
    const auto left = NewSequence("1-2");
    const auto right = NewSequence("1-2");
    program.Add(left);
    program.Add(right);
    const auto job = NewSequence("1-2");
    job->Set(p_WaitForJobID, left->ID().ToString() + ";" + right->ID().ToString());
    job->Set(p_WaitForWholeJob, "0;0");
    ASSERT_EQ(job->GetDependencies().size(), 2u);
    EXPECT_TRUE(job->GetDistributor().MustWaitForJob(*job, *left));

    left->SetParameter(p_WorkFinished, "1");
    right->SetParameter(p_WorkFinished, "2");
    EXPECT_EQ(job->MustWaitForJob(), "");
    EXPECT_EQ(TakeUnit(*job), nullptr);

    left->SetParameter(p_WorkFinished, "2");
    EXPECT_EQ(TakeSubRanges(*job), "2");
}

TEST(Sequence, PacketsOfAFractionalStepWaitForAllTheirFrames)
{
    FakeProgram program(FakeProgram::k_Master);
    const struct {
        const char* step;
        int mode;
        const char* finished; // by the other job
        const char* ownFinished;
        const char* expected;
    } cases[] = {
        {"1.5", 1, "2-5", "", ""},
        {"1.5", 1, "2-6,8-10", "", "4-6 10"},
        {"1.5", 2, "2-6,8-10", "", "10 4-6"},
        {"1.5", 1, "2-5", "1", "1-3"}, // this job no longer needs frame 1
        {"1", 1, "2-5", "", "2-4 5"},
        {"2", 1, "2-5", "", "3-5"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(SFormat("by %s after %s in mode %d", c.step, c.finished, c.mode));
        const auto other = NewSequence("1-12");
        program.Add(other);
        const auto job = NewSequence("1-10", c.mode, 3);
        job->Set(p_SequenceBy, c.step);
        job->Set(p_WaitForJobID, other->ID().ToString());
        job->Set(p_WaitForWholeJob, "0");
        other->SetParameter(p_WorkFinished, c.finished);
        if (*c.ownFinished)
            job->SetParameter(p_WorkFinished, c.ownFinished);

        EXPECT_EQ(job->MustWaitForJob().Empty(), *c.expected != 0);
        EXPECT_EQ(TakeSubRanges(*job), c.expected);
        other->SetParameter(p_WorkFinished, "1-12");
        EXPECT_EQ(job->MustWaitForJob(), "");
    }
}

/// Returns the next units that a single engine gets, if all fail that contain one of these frames.
String RunWithBadFrames(Job& job, const FrameSet& bad, int count, int status = JobStatus::Lost)
{
    String names;
    for (std::shared_ptr<Job> unit; count-- > 0 && (unit = TakeUnit(job));) {
        names += unit->Get(p_SubRange) + " ";
        const bool fails = !bad.Runs(FrameRange::Parse(unit->Get(p_SubRange))).empty();
        EndUnit(job, *unit, fails ? status : JobStatus::Complete);
    }
    return names.Trim();
}

TEST(Sequence, FramesThatHaveFailedTwiceComeLastAndTakeTurns)
{
    const struct {
        const char* range;
        int mode, packetSize;
        const char* usageLimit;
        FrameSet bad;
        const char* expected;
    } cases[] = {
        {"1-5", 1, 1, "0", FrameSet({2, 2}), "1 2 2 3 4 5 2 2"},
        {"1-5", 1, 1, "0", FrameSet({2, 3}), "1 2 2 3 5 3 4 2 3 2"},
        {"1-5", 2, 1, "0", FrameSet({2, 3}), "5 4 3 3 2 1 2 2 3 3"},
        {"1-16", 3, 1, "0", FrameSet({1, 1}), "1 1 2 3 4 5 6 7 8 9 16"},
        {"1001-1012", 1, 4, "0", FrameSet({1002, 1007}),
         "1001-1004 1001-1004 1005-1008 1009-1012 1005-1008 1001-1004 1005-1008 1005-1008"},
        {"1-5", 1, 1, "1", FrameSet({2, 2}), "1 2 2 2 2"}, // possibly a simulation
        {"1-5", 1, 1, "-1", FrameSet({2, 2}), "1 2 2 3 4 5 2 2"}, // one unit on each engine
    };
    for (const auto& c : cases) {
        const auto job = NewSequence(c.range, c.mode, c.packetSize);
        job->SetParameter(p_UsageLimit, c.usageLimit);
        const int count = ParseRanges(String(c.expected).Replace(" ", ",")).size();
        EXPECT_EQ(RunWithBadFrames(*job, c.bad, count), c.expected)
            << c.range << " in mode " << c.mode << " with limit " << c.usageLimit;
    }
}

TEST(Sequence, AfterThreeFailuresInARowPacketsComeFromElsewhere)
{
    const FrameSet gaps[] = {FrameSet({1046, 1055}), FrameSet({{1001, 1008}, {1093, 1100}})};
    for (const FrameSet& gap : gaps) {
        for (const int mode : {1, 2, 3}) {
            for (const int packetSize : {1, 3, 5}) {
                const auto job = NewSequence("1001-1100", mode, packetSize);
                int failures = 0;
                int mostFailures = 0; // before a complete unit
                for (int i = 0; i < 200; ++i) {
                    const auto unit = TakeUnit(*job);
                    const bool fails = !gap.Runs(FrameRange::Parse(unit->Get(p_SubRange))).empty();
                    EndUnit(*job, *unit, fails ? JobStatus::Unsuccessful : JobStatus::Complete);
                    if (!fails)
                        mostFailures = std::max(mostFailures, failures);
                    failures = fails ? failures + 1 : 0;
                }
                EXPECT_LE(mostFailures, 4) << gap.as_string() << " fail in mode " << mode
                                           << " with packets of " << packetSize;
            }
        }
    }
}

TEST(Sequence, AfterThreeFailuresInARowEveryThirdPacketRepeatsAFailedOne)
{
    const struct {
        const char* range;
        int mode, packetSize;
        FrameSet good;
        const char* expected;
    } cases[] = {
        {"1-100", 1, 1, {}, "1 1 2 100 39 39 77 16 2 55 92 100 31 68 16"},
        {"1-100", 2, 1, {}, "100 100 99 1 62 62 24 85 1 47 10 99 70 33 10"},
        {"1-100", 1, 1, FrameSet({39, 39}), "1 1 2 100 39 2 3 3 100 41 41 77 17"},
        {"1-100", 1, 5, {}, "1-5 1-5 6-10 96-100 41-45 41-45 76-80 16-20 6-10 56-60 91-95 96-100"},
        {"1-4",
         1,
         1,
         {},
         "1 1 2 4 3 3 4 2 3 2 4 1 2 4 1 3"}, // from the ninth on, all have failed twice
    };
    for (const auto& c : cases) {
        FrameSet bad({1, 100});
        bad.erase(c.good);
        const int count = ParseRanges(String(c.expected).Replace(" ", ",")).size();
        EXPECT_EQ(RunWithBadFrames(*NewSequence(c.range, c.mode, c.packetSize), bad, count),
                  c.expected);
    }
}

TEST(Sequence, AfterThreeFailuresInARowPacketsThatAreHandedOutTogetherAreFarApart)
{
    const auto job = NewSequence("1-100");
    EXPECT_EQ(RunWithBadFrames(*job, FrameSet({1, 100}), 3), "1 1 2");
    EXPECT_EQ(TakeNames(*job, 4), "0100 0039 0002 0077");
}

TEST(Sequence, AnOutageNeitherSplitsPacketsNorDeniesAFrameItsTurn)
{
    for (const int mode : {1, 2, 3}) {
        SCOPED_TRACE(mode);
        const auto job = NewSequence("1-500", mode, 7); // 72 packets
        std::mt19937 random(mode);
        vector<std::shared_ptr<Job>> units;
        const auto endAny = [&](int status) {
            while (units.size() < 20 && job->WorkAvailable())
                units.push_back(TakeUnit(*job));
            std::swap(units[random() % units.size()], units.back());
            const std::shared_ptr<Job> unit = units.back();
            units.pop_back();
            EndUnit(*job, *unit, status);
            return FrameRange::Parse(unit->Get(p_SubRange));
        };

        map<int, int> tries;
        for (int i = 0; i < 720; ++i) {
            for (const int frame : FrameSet(endAny(JobStatus::Unsuccessful)))
                ++tries[frame];
        }
        for (int frame = 1; frame <= 500; ++frame)
            EXPECT_GE(tries[frame], 5) << frame;

        int packets = 0;
        for (; job->WorkAvailable() || !units.empty(); ++packets)
            endAny(JobStatus::Complete);
        EXPECT_LE(packets, 74);
    }
}

TEST(Sequence, ABadFrameStaysLastIfAGoodOneIsRepeated)
{
    const auto job = NewSequence("1-4");
    EXPECT_EQ(RunWithBadFrames(*job, FrameSet({1, 1}), 3), "1 1 2");
    AsSequence(*job)->Repeat(FrameSet({2, 2}));
    EXPECT_EQ(RunWithBadFrames(*job, FrameSet({1, 1}), 2), "2 3");
}

TEST(Sequence, OnlyFailuresDeferAFrame)
{
    using namespace JobStatus;
    for (const int status : {Unsuccessful, Lost, TimedOut})
        EXPECT_EQ(RunWithBadFrames(*NewSequence("1-2"), FrameSet({1, 1}), 3, status), "1 1 2");
    for (const int status : {UserAborted, AdministratorAbort})
        EXPECT_EQ(RunWithBadFrames(*NewSequence("1-2"), FrameSet({1, 1}), 3, status), "1 1 1");
}

TEST(Sequence, ADeferredFrameIsTriedWhileTheOthersWaitForAnotherJob)
{
    FakeProgram program(FakeProgram::k_Master);
    const auto other = NewSequence("1-3");
    program.Add(other);
    const auto job = NewSequence("1-3");
    job->Set(p_WaitForJobID, other->ID().ToString());
    job->Set(p_WaitForWholeJob, "0");

    other->SetParameter(p_WorkFinished, "1");
    EXPECT_EQ(RunWithBadFrames(*job, FrameSet({1, 1}), 4), "1 1 1 1");
    other->SetParameter(p_WorkFinished, "2");
    EXPECT_EQ(RunWithBadFrames(*job, FrameSet({1, 1}), 2), "2 1");
}

TEST(Sequence, AUnitCanBecomeAJob)
{
    const auto job = NewSequence("1-10", 2, 2);
    const auto converted = JobFactory::CreateJob(job->Type());
    ASSERT_TRUE(converted->ConvertWorkToParent(*TakeUnit(*job)));
    EXPECT_EQ(TakeSubRanges(*converted), "9-10");
}

TEST(Sequence, AStatusLargerThanItsSizeFieldReadsBack)
{
    String odd;
    for (int frame = 1; frame < 60'000; frame += 2)
        AppendRange(odd, {frame, frame});
    const auto job = NewSequence("1-60000");

    DynamicBuffer buffer;
    DynamicBufferStream out(&buffer);
    {
        const OutStream::Marker block(out, 4);
        out.Put(odd);
        out.Put(0);
    }
    out.Close();
    EXPECT_TRUE(
        ReadStatus(*job, {reinterpret_cast<char*>(buffer.Address()), size_t(buffer.Position())}));
    EXPECT_EQ(Reloaded(*job)->PercentDone(), 50);
}

TEST(Sequence, SurvivesDamagedStatusBlocks)
{
    const auto job = NewSequence("1-100", 3, 4);
    for (int i = 0; i < 5; ++i)
        EndUnit(*job, *TakeUnit(*job));
    Mutate(
        StatusOf(*job),
        [](const std::string& status) {
            const auto reader = NewSequence("1-100", 3, 4);
            ReadStatus(*reader, status);
            TakeUnit(*reader);
        },
        500);
}

/// Follows which frames of a job are running and rendered, and checks each unit against that.
struct SequenceModel {
    void SetRange(int first, int last)
    {
        // Once everything has finished, a new range starts afresh.
        if (!job->WorkAvailable() && units.empty() && FrameRange{first, last} != range)
            rendered.clear();
        range = {first, last};
        job->Set(p_Range, range.ToString());
        if (!job->WorkAvailable() && units.empty())
            rendered = FrameSet(range);
    }

    void Start(const std::shared_ptr<Job>& unit)
    {
        const FrameRange frames = FrameRange::Parse(unit->Get(p_SubRange));
        EXPECT_TRUE(running.Runs(frames).empty()) << unit->Name() << " is running twice";
        EXPECT_TRUE(rendered.Runs(frames).empty()) << unit->Name() << " is rendered again";
        running.insert(frames.first, frames.last);
        units.push_back(unit);
    }

    void End(size_t index, int status)
    {
        const FrameRange frames = FrameRange::Parse(units[index]->Get(p_SubRange));
        EndUnit(*job, *units[index], status);
        running.erase(frames.first, frames.last);
        if (status == JobStatus::Complete)
            rendered.insert(frames.first, frames.last);
        units.erase(units.begin() + index);
    }

    void Restart(std::mt19937& random)
    {
        job = Reloaded(*job);
        running.clear();
        for (const auto& unit : std::exchange(units, {})) {
            if (random() % 2 && Resume(*job, *unit))
                Start(unit);
        }
    }

    std::shared_ptr<Job> job;
    FrameRange range{1, 40};
    vector<std::shared_ptr<Job>> units{};
    FrameSet running{};
    FrameSet rendered{};
};

TEST(Sequence, RendersEveryFrameOnceInRandomHistories)
{
    for (int seed = 0; seed < 60; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        SequenceModel model{NewSequence("1-40", seed % 3 + 1, seed % 4 + 1)};

        for (int step = 0; model.job->WorkAvailable() || !model.units.empty(); ++step) {
            ASSERT_LT(step, 5'000) << "The job does not end";
            const int action = random() % 20;
            if (action == 0 && step < 150)
                model.SetRange(random() % 20 - 5, random() % 30 + 20);
            else if (action == 1)
                model.Restart(random);
            else if (action == 2)
                model.job = SDuplicateJob(*model.job, /*copyDistributor=*/true);
            else if (action < 11 && !model.units.empty())
                model.End(random() % model.units.size(),
                          action < 5 ? JobStatus::Lost : JobStatus::Complete);
            else if (const auto unit = TakeUnit(*model.job))
                model.Start(unit);
        }
        EXPECT_EQ(model.rendered.Runs(model.range), vector<FrameRange>{model.range});
        EXPECT_EQ(model.job->PercentDone(), 100);
    }
}

}
}
