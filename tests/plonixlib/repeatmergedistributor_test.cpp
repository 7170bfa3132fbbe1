#include <random>

#include <plonix/mergenames.h>
#include <plonix/plonixapp.h>
#include <support/mutate.h>

#include "distributedjobs.h"

namespace test {
namespace {

std::shared_ptr<Job> NewRepeated(const String& range, const String& repeat)
{
    return NewJobWith<RepeatMerge::Distributor>({{p_Range, range}, {p_Repeat, repeat}});
}

UID ShareOutput(Job& job, const Job& unit, const Engine& engine)
{
    const UID file(true);
    EXPECT_EQ(
        job.OnChildChange(unit, p_SharedOutput, engine.ID().ToString() + ":" + file.ToString()),
        p_SharedOutput);
    return file;
}

UID RenderAndShare(Job& job, const Engine& engine)
{
    const auto unit = TakeUnit(job, engine);
    const UID file = ShareOutput(job, *unit, engine);
    EndUnit(job, *unit);
    return file;
}

/// The engines as the master knows them.
struct KnownEngines : AppQueries {
    Engine& Add()
    {
        Engine engine = NewEngine();
        engine.SetStatus(Engine::k_Online);
        engine.SetMaxCores(4);
        engine.SetEnabled(true);
        return engines[engine.ID()] = engine;
    }

    Engine GetEngineByID(const UID& id) const override { return engines.at(id); }

    map<UID, Engine> engines;
    Registration registration{*this};
};

TEST(RepeatMerge, HandsOutRendersInTheOrderOfItsMode)
{
    EXPECT_EQ(TakeNames(*NewRepeated("", "")), "Single Frame");
    EXPECT_EQ(TakeNames(*NewRepeated("12", "0")), "0012");
    EXPECT_EQ(TakeNames(*NewRepeated("", "2")), "Rep 0001 of 0002 Rep 0002 of 0002");
    EXPECT_EQ(TakeNames(*NewRepeated("1,5", "2")),
              "Frame 0001 (Rep 0001 of 0002) Frame 0005 (Rep 0001 of 0002) "
              "Frame 0001 (Rep 0002 of 0002) Frame 0005 (Rep 0002 of 0002)");

    const auto job = NewRepeated("1,5", "2");
    EXPECT_EQ(job->GetParameterString(p_JobSummary), "1,5 x 2 reps");
    TakeUnit(*job);
    job->SetParameter(p_Mode, "0");
    EXPECT_EQ(TakeNames(*job, 2), "Frame 0001 (Rep 0002 of 0002) Frame 0005 (Rep 0001 of 0002)");
}

/// Returns the frames of the next renders, if all fail that are of a bad frame.
String RenderWithBadFrames(Job& job, const FrameSet& bad, int count,
                           int status = JobStatus::Unsuccessful)
{
    String frames;
    while (count-- > 0) {
        const auto unit = TakeUnit(job);
        frames += unit->Get(p_Frame) + " ";
        const bool fails = bad.has(unit->Get(p_Frame).Int());
        EndUnit(job, *unit, fails ? status : JobStatus::Complete);
    }
    return frames.Trim();
}

TEST(RepeatMerge, AfterThreeFailuresInARowRendersComeFromElsewhere)
{
    const struct {
        const char *mode, *usageLimit;
        FrameSet bad;
        const char* expected;
    } cases[] = {
        {"1", "0", FrameSet({1, 20}), "1 1 2 20 8 8 16 3 2 11 19 20 6"},
        {"1", "0", FrameSet({3, 3}), "1 2 3 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17"},
        {"0", "0", FrameSet({3, 3}), "1 1 2 2 3 3 3 20 20 3 4 4 5 5 6 6 7 7"},
        {"1", "1", FrameSet({3, 3}), "1 2 3 3 3 3 3 3"},
    };
    for (const auto& c : cases) {
        const auto job = NewRepeated("1-20", "2");
        job->Set(p_Mode, c.mode);
        job->Set(p_UsageLimit, c.usageLimit);
        const int count = ParseRanges(String(c.expected).Replace(" ", ",")).size();
        EXPECT_EQ(RenderWithBadFrames(*job, c.bad, count), c.expected) << "in mode " << c.mode;
    }

    const auto stopped = NewRepeated("1-20", "2");
    EXPECT_EQ(RenderWithBadFrames(*stopped, FrameSet({1, 1}), 4, JobStatus::UserAborted), "1 1 1 1")
        << "units that a user has stopped are no failures";
}

TEST(RepeatMerge, AUsageLimitOfOneBringsBackTheFramesThatHaveFailed)
{
    const struct {
        const char* mode;
        int badFrame;
        const char *before, *after;
    } cases[] = {
        {"0", 1, "1 1 1 5 5 1 2", "1 1 2 3 3 4 4"},
        {"1", 1, "1 1 2 3", "1 2 3 4 5 1 4 5"}, // once: then pass by pass
        {"1", 4, "1 2 3 4 4 5 1", "2 3 4 5 4"},
    };
    for (const auto& c : cases) {
        const auto job = NewRepeated("1-5", "2");
        job->Set(p_Mode, c.mode);
        const auto render = [&](const FrameSet& bad, const char* expected) {
            const int count = ParseRanges(String(expected).Replace(" ", ",")).size();
            EXPECT_EQ(RenderWithBadFrames(*job, bad, count), expected) << "in mode " << c.mode;
        };
        render(FrameSet({c.badFrame, c.badFrame}), c.before);
        job->Set(p_UsageLimit, "1");
        render({}, c.after);
    }
}

TEST(RepeatMerge, ThePassesOfAStillGetAThirdTryBeforeTheyComeLast)
{
    const auto job = NewRepeated("7", "3");
    map<String, int> failures{{"1", 5}, {"2", 2}, {"3", 2}};
    String passes;
    for (int i = 0; i < 12; ++i) {
        const auto unit = TakeUnit(*job);
        const String pass = unit->Get(p_Repeat);
        passes += pass;
        EndUnit(*job, *unit, failures[pass]-- > 0 ? JobStatus::Unsuccessful : JobStatus::Complete);
    }
    EXPECT_EQ(passes, "111222333111");
}

TEST(RepeatMerge, ACopiedAndEditedJobKeepsItsFailuresInARow)
{
    const auto job = NewRepeated("1-20", "2");
    EXPECT_EQ(RenderWithBadFrames(*job, FrameSet({1, 2}), 3), "1 1 2");
    const auto copy = SDuplicateJob(*job, /*copyDistributor=*/true);
    copy->Set(p_Range, "1-10");
    EXPECT_EQ(RenderWithBadFrames(*copy, FrameSet({1, 1}), 1), "10");
}

TEST(RepeatMerge, StepsThatHaveFailedTwiceComeLastAndTakeTurns)
{
    const struct {
        const char* usageLimit;
        map<String, int> failures; // of the renders and the merge of a frame
        const char* expected;
    } cases[] = {
        {"0", {{"M1", 9}}, "R1 R1 M1 M1 R2 R2 M2 R3 R3 M3 M1 M1 M1 M1"},
        {"0", {{"M1", 9}, {"R2", 9}}, "R1 R1 M1 M1 R2 R3 R3 M3 R2 R2 R2 M1 R2 R2 M1"},
        {"0", {{"M1", 9}, {"R2", 4}}, "R1 R1 M1 M1 R2 R3 R3 M3 R2 R2 R2 M1 R2 R2 M2 M1 M1"},
        {"1", {{"M1", 4}}, "R1 R1 M1 M1 M1 M1 M1 R2 R2 M2 R3 R3 M3"},
    };
    for (const auto& c : cases) {
        KnownEngines known;
        const Engine& engine = known.Add();
        const auto job = NewRepeated("1-3", "2");
        job->Set(p_Mode, "0");
        job->Set(p_UsageLimit, c.usageLimit);
        map<String, int> failures = c.failures;
        std::string steps;
        while (steps.size() < strlen(c.expected)) {
            const auto unit = TakeUnit(*job, engine);
            ASSERT_TRUE(unit) << steps;
            const bool merge = unit->Name().Contains("Merge");
            const String step = (merge ? "M" : "R") + unit->Get(p_Frame);
            steps += (steps.empty() ? "" : " ") + step;
            const bool fails = failures[step]-- > 0;
            if (!fails && !merge)
                ShareOutput(*job, *unit, engine);
            EndUnit(*job, *unit, fails ? JobStatus::Unsuccessful : JobStatus::Complete);
        }
        EXPECT_EQ(steps, c.expected);
    }
}

TEST(RepeatMerge, AMergeThatFailsTwiceOnAnEngineIsTriedByAnotherHolder)
{
    KnownEngines known;
    const Engine& a = known.Add();
    const Engine& b = known.Add();
    const auto job = NewRepeated("1-3", "2");
    job->Set(p_Mode, "0");
    RenderAndShare(*job, a);
    RenderAndShare(*job, b);
    for (int failure = 0; failure < 2; ++failure) {
        const auto merge = TakeUnit(*job, a);
        ASSERT_EQ(merge->Get(p_WorkType), "2");
        EndUnit(*job, *merge, JobStatus::Unsuccessful);
    }
    EXPECT_EQ(TakeUnit(*job, a)->Get(p_WorkType), "1");
    EXPECT_EQ(TakeUnit(*job, b)->Get(p_WorkType), "2");
}

TEST(RepeatMerge, SeedsCountUpAndWrap)
{
    const auto job = NewRepeated("1-20", "1");
    const String section = job->Type().ToString();
    const auto seeds = [&](const char* maximum) {
        PlonixApp::GetOptions().ClearSection(section);
        PlonixApp::GetOptions().SetValue(section, p_MaxSeed, maximum);
        PlonixApp::GetOptions().SetValue(section, p_SeedInc, 2);
        String taken;
        for (int i = 0; i < 4; ++i)
            taken += TakeUnit(*job)->Get(p_Seed);
        return taken;
    };
    EXPECT_EQ(seeds("4"), "0240");
    EXPECT_EQ(seeds("0"), "0246");
}

TEST(RepeatMerge, MergesWhereAnInputLiesAndRedoesFailedMerges)
{
    KnownEngines known;
    Engine& a = known.Add();
    const Engine& b = known.Add();
    const auto job = NewRepeated("12", "2");
    const UID onA = RenderAndShare(*job, a);
    const UID onB = RenderAndShare(*job, b);
    EXPECT_EQ(TakeUnit(*job), nullptr);

    a.SetStatus(Engine::k_Offline);
    EXPECT_EQ(TakeUnit(*job, b), nullptr) << "the merge would fail";
    a.SetStatus(Engine::k_Online);
    const auto merge = TakeUnit(*job, b);
    EXPECT_EQ(merge->Name(), "Frame 0012 (Merge 0001 of 0001)");
    EXPECT_EQ(merge->Get(p_FileL), onB.ToString());
    EXPECT_EQ(merge->Get(p_FileR), onA.ToString());
    EXPECT_EQ(merge->Get(p_ClientR), a.ID().ToString());
    EXPECT_EQ(TakeUnit(*job, a), nullptr);
    EXPECT_NE(TakeUnit(*Reloaded(*job), a), nullptr);

    EndUnit(*job, *merge, JobStatus::Unsuccessful);
    EXPECT_EQ(EndUnit(*job, *TakeUnit(*job, a)), "M8000000C:1");
    EXPECT_EQ(ReportOf(*Reloaded(*job)), "Finished 3 of 3 workers\n");
}

TEST(RepeatMerge, MergesAnImageOnceItsUnitHasEndedWell)
{
    const Engine engine = NewEngine();
    const auto job = NewRepeated("", "2");
    const auto failed = TakeUnit(*job, engine);
    ShareOutput(*job, *failed, engine);
    const UID second = RenderAndShare(*job, engine);
    EXPECT_EQ(TakeUnit(*job, engine), nullptr) << "the event command of the first may still fail";

    EndUnit(*job, *failed, JobStatus::Unsuccessful);
    const UID repeated = RenderAndShare(*job, engine);
    const auto merge = TakeUnit(*job, engine);
    ASSERT_TRUE(merge);
    EXPECT_EQ(merge->Get(p_FileL), second.ToString());
    EXPECT_EQ(merge->Get(p_FileR), repeated.ToString());
}

TEST(RepeatMerge, RedoesWhatIsStoppedPermanentlyUnlessThereIsNothingToMerge)
{
    const Engine engine = NewEngine();
    const auto job = NewRepeated("", "2");
    for (const char* name : {"Rep 0001 of 0002", "Rep 0002 of 0002", "Merge 0001 of 0001"}) {
        EndUnit(*job, *TakeUnit(*job, engine), JobStatus::PermanentlyCanceled);
        const auto unit = TakeUnit(*job, engine);
        ASSERT_TRUE(unit) << name;
        EXPECT_EQ(unit->Name(), name);
        ShareOutput(*job, *unit, engine);
        EndUnit(*job, *unit);
    }
    EXPECT_FALSE(job->WorkAvailable());

    const auto single = NewRepeated("", "1");
    EndUnit(*single, *TakeUnit(*single), JobStatus::PermanentlyCanceled);
    EXPECT_FALSE(single->WorkAvailable());
}

TEST(RepeatMerge, AnImageThatIsReportedAgainAfterARestartIsMergedOnce)
{
    const Engine engine = NewEngine();
    auto job = NewRepeated("", "3");
    const auto unit = TakeUnit(*job, engine);
    const String report = engine.ID().ToString() + ":" + UID(true).ToString();
    job->OnChildChange(*unit, p_SharedOutput, report);
    RenderAndShare(*job, engine);

    job = Reloaded(*job);
    ASSERT_TRUE(Resume(*job, *unit));
    job->OnChildChange(*unit, p_SharedOutput, report);
    const auto last = TakeUnit(*job, engine);
    EXPECT_EQ(last->Get(p_WorkType), "1") << "the unit still runs";
    EndUnit(*job, *unit);
    EXPECT_EQ(TakeUnit(*job, engine)->Get(p_WorkType), "2");
    EXPECT_EQ(TakeUnit(*job, engine), nullptr);
}

TEST(RepeatMerge, TheImageOfAUnitThatIsRedoneAfterACrashIsNotMergedToo)
{
    const Engine engine = NewEngine();
    auto job = NewRepeated("", "3");
    ShareOutput(*job, *TakeUnit(*job, engine), engine);

    job = Reloaded(*job);
    RenderAndShare(*job, engine);
    EXPECT_EQ(TakeUnit(*job, engine)->Get(p_WorkType), "1");
}

TEST(RepeatMerge, AMirrorDoesNotMergeTheImagesOfAFinishedMergeAgain)
{
    const Engine engine = NewEngine();
    const auto job = NewRepeated("", "3");
    RenderAndShare(*job, engine);
    RenderAndShare(*job, engine);
    const auto merge = TakeUnit(*job, engine);
    ASSERT_EQ(merge->Get(p_WorkType), "2");
    ShareOutput(*job, *merge, engine);
    merge->SetStatus(JobStatus::Complete);

    // The mirror receives the job first, and then the value of "WorkFinished".
    const String finished = job->GetDistributor().ChildJobFinished(*job, *merge);
    const auto mirrored = Reloaded(*job);
    mirrored->SetParameter(p_WorkFinished, finished);
    EXPECT_EQ(TakeNames(*mirrored, 2, engine), "Rep 0003 of 0003");
}

TEST(RepeatMerge, CountsAResultOnceAndIgnoresMalformedReports)
{
    const auto job = NewRepeated("1", "2");
    for (const char* value : {"R80000001:2", "R80000001:2", "R80000002:1", "M80000001:2", "R", ""})
        job->SetParameter(p_WorkFinished, value);
    EXPECT_EQ(job->OnChildChange(*job, p_SharedOutput, "nonsense"), "");
    EXPECT_EQ(ReportOf(*job),
              "Finished 1 of 3 workers\n1 Renders remaining (active frame: 1)\nRepeats: 1\n"
              "Frame 1...\n\trenders: 2\n\tmerges: \nMerges: 0\n");
}

TEST(RepeatMerge, APlanThatIsTooLargeBlocksTheJobUntilCorrected)
{
    for (const auto& [range, repeat] :
         {std::pair("1-2000000000", "1"), {"1-1048577", "1"}, {"1-100", "4294967295"}}) {
        const auto job = NewRepeated(range, repeat);
        EXPECT_TRUE(job->WorkAvailable());
        EXPECT_TRUE(Reloaded(*job)->WorkAvailable());
        EXPECT_EQ(TakeUnit(*job), nullptr);
        job->Set(p_Range, "7");
        job->Set(p_Repeat, "1");
        EXPECT_EQ(TakeNames(*job), "0007");
    }
}

TEST(RepeatMerge, SurvivesDamagedStatusBlocks)
{
    const Engine engine = NewEngine();
    const auto job = NewRepeated("1-2", "3");
    for (int i = 0; i < 3; ++i)
        RenderAndShare(*job, engine);
    Mutate(
        StatusOf(*job),
        [&](const std::string& status) {
            ReadStatus(*job, status);
            TakeUnit(*job, engine);
        },
        500);
}

/// Follows which renders each partial image contains.
struct MergeModel {
    static constexpr int k_Repeat = 4;

    void Complete(Job& unit, const Engine& engine)
    {
        const int frame = unit.Get(p_Frame).Int();
        const int number = unit.Get(p_Repeat).Int();
        std::multiset<int> renders{number};
        const bool merge = unit.Get(p_WorkType) == "2";
        if (merge) {
            renders = contents.at(UID(unit.Get(p_FileL)));
            if (unit.Has(p_FileR))
                renders.merge(std::multiset(contents.at(UID(unit.Get(p_FileR)))));
        } else {
            rendered[frame].insert(number);
        }
        if (merge && number == k_Repeat - 1)
            EXPECT_TRUE(finalImages.emplace(frame, renders).second) << "Frame " << frame;
        else
            contents[ShareOutput(*job, unit, engine)] = renders;
        EndUnit(*job, unit);
    }

    std::shared_ptr<Job> job = NewRepeated("2-4", "4");
    map<UID, std::multiset<int>> contents;
    map<int, std::multiset<int>> rendered;
    map<int, std::multiset<int>> finalImages;
};

TEST(RepeatMerge, EachFinalImageHoldsEveryRenderOnceInRandomHistories)
{
    KnownEngines known;
    const Engine engines[] = {known.Add(), known.Add(), known.Add()};
    for (int seed = 0; seed < 30; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        MergeModel model;
        model.job->Set(p_Mode, seed % 2 ? "0" : "1");
        vector<std::pair<std::shared_ptr<Job>, const Engine*>> running;

        for (int step = 0; model.job->WorkAvailable(); ++step) {
            ASSERT_LT(step, 5'000) << "The job does not end: " << ReportOf(*model.job);
            const int action = random() % 10;
            const Engine& engine = engines[random() % 3];
            if (step == 30) {
                model.job->Set(p_Range, "1-5");
            } else if (action == 0) {
                model.job = Reloaded(*model.job);
                std::erase_if(running, [&](auto& r) {
                    return random() % 2 || !Resume(*model.job, *r.first);
                });
            } else if (action < 5 && !running.empty()) {
                const auto ended = running.begin() + random() % running.size();
                if (action == 1)
                    EndUnit(*model.job, *ended->first, JobStatus::Lost);
                else
                    model.Complete(*ended->first, *ended->second);
                running.erase(ended);
            } else if (const auto unit = TakeUnit(*model.job, engine)) {
                running.emplace_back(unit, &engine);
            }
        }

        EXPECT_TRUE(running.empty());
        for (int frame = 1; frame <= 5; ++frame)
            EXPECT_THAT(model.finalImages[frame], testing::ElementsAre(1, 2, 3, 4)) << frame;
    }
}

TEST(RepeatMerge, AStoppedJobMergesTheImagesThatExist)
{
    KnownEngines known;
    Engine* const engines[] = {&known.Add(), &known.Add(), &known.Add()};
    for (int seed = 0; seed < 30; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        MergeModel model;
        vector<std::pair<std::shared_ptr<Job>, const Engine*>> running;
        const int stop = seed;
        for (int step = 0; step < stop || !running.empty() || model.job->WorkAvailable(); ++step) {
            ASSERT_LT(step, 5'000) << "The job does not end: " << ReportOf(*model.job);
            if (step == stop)
                model.job->SetStatus(RepeatMerge::k_Merging);
            Engine& engine = *engines[random() % 3];
            if (random() % 8 == 0) {
                engine.SetStatus(engine.Online() ? Engine::k_Offline : Engine::k_Online);
            } else if (random() % 2 && !running.empty()) {
                const auto ended = running.begin() + random() % running.size();
                if (random() % 4 == 0)
                    EndUnit(*model.job, *ended->first, JobStatus::Lost);
                else
                    model.Complete(*ended->first, *ended->second);
                running.erase(ended);
            } else if (const auto unit = engine.Online() ? TakeUnit(*model.job, engine) : nullptr) {
                EXPECT_TRUE(step < stop || unit->Get(p_WorkType) == "2") << unit->Name();
                running.emplace_back(unit, &engine);
            }
        }

        EXPECT_EQ(model.finalImages, model.rendered);
        const auto& distributor =
            static_cast<const RepeatMerge::Distributor&>(model.job->GetDistributor());
        for (int frame = 2; frame <= 4; ++frame)
            EXPECT_NE(distributor.FramesWithoutImage(*model.job).has(frame),
                      model.finalImages.contains(frame));
    }
}

TEST(RepeatMerge, AStoppedJobWaitsForOfflineEnginesUntilTheirImagesAreGivenUp)
{
    KnownEngines known;
    Engine& a = known.Add();
    Engine& b = known.Add();
    const auto job = NewRepeated("", "4");
    const UID onA = RenderAndShare(*job, a);
    const UID onB = RenderAndShare(*job, b);
    job->SetStatus(RepeatMerge::k_Merging);

    a.SetStatus(Engine::k_Offline);
    EXPECT_EQ(TakeUnit(*job, b), nullptr);
    a.SetStatus(Engine::k_Online);
    const auto merge = TakeUnit(*job, b);
    ASSERT_TRUE(merge);
    EXPECT_EQ(merge->Get(p_FileR), onA.ToString());

    a.SetStatus(Engine::k_Offline);
    auto& distributor = static_cast<RepeatMerge::Distributor&>(job->GetDistributor());
    const auto isGone = [&](const UID& id) { return id == a.ID(); };
    EXPECT_FALSE(distributor.RemoveImagesOf(isGone)) << "the merge may have fetched it already";
    EndUnit(*job, *merge, JobStatus::Unsuccessful);
    EXPECT_TRUE(distributor.RemoveImagesOf(isGone));
    EXPECT_FALSE(distributor.RemoveImagesOf(isGone));

    const auto last = TakeUnit(*job, b);
    ASSERT_TRUE(last);
    EXPECT_EQ(last->Get(p_FileL), onB.ToString());
    EXPECT_FALSE(last->Has(p_FileR));
    EndUnit(*job, *last);
    EXPECT_FALSE(job->WorkAvailable());
}

TEST(RepeatMerge, ImagesAreMergedElsewhereIfTheirHoldersCannot)
{
    KnownEngines known;
    Engine& holder = known.Add();
    Engine& other = known.Add();
    const std::function<void(Job&)> obstacles[] = {
        [&](Job&) { holder.SetEnabled(false); },
        [&](Job& job) { job.SetPool(other.ID()); },
        [&](Job& job) {
            holder.SetPools({UID(true)});
            job.SetParameter(p_ExcludeEngines, holder.GetAllPools()[0].ToString());
        },
    };
    for (const auto& obstruct : obstacles) {
        for (const int units : {1, 2, 6}) { // the last merge is the seventh unit
            const auto job = NewRepeated("", "4");
            for (int i = 0; i < units; ++i)
                RenderAndShare(*job, holder);
            if (units < 6)
                job->SetStatus(RepeatMerge::k_Merging);

            holder.SetEnabled(true);
            EXPECT_EQ(TakeUnit(*job, other), nullptr);
            obstruct(*job);
            const auto merge = TakeUnit(*job, other);
            ASSERT_TRUE(merge);
            EXPECT_EQ(merge->Get(p_ClientL), holder.ID().ToString());
            EXPECT_EQ(merge->Has(p_FileR), units > 1);
        }
    }
}

}
}
