#include <sys/stat.h>

#include <plonix/appevents.h>
#include <support/application.h>
#include <support/files.h>

#include "dispatch/wakeplanner.h"
#include "dispatchfixture.h"

namespace {

using namespace plonix;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class WakePlannerTest : public test::DispatchFixture {
protected:
    WakePlannerTest() { Configure(); }

    static void Configure()
    {
        SetOption("WOLStaggerCount", "-1");
        SetOption("MinOnlineEngines", "0");
    }

    EnginePtr AddSleeper(const String& name, OptionMap values = {})
    {
        values.insert({{p_Status, "-1"}, {p_MinSleepTime, "5"}});
        return AddEngine(name, values);
    }

    /// Returns the engines that the turn woke.
    Names Turn()
    {
        pause = planner.Turn(now).Duration();
        return std::exchange(m_Woken, {});
    }

    WakePlanner planner{*farm, [this](const Engine& engine) { m_Woken.push_back(engine.Name()); }};
    std::chrono::nanoseconds pause{};

private:
    Names m_Woken;
};

TEST_F(WakePlannerTest, WakesAsManyEnginesAsTheRemainingWorkCanUse)
{
    const std::pair<OptionMap, size_t> k_Cases[] = {
        {{{p_Range, "1-100"}}, 5},
        {{{p_Range, "1-25"}, {p_PacketSize, "10"}}, 3},
        {{{p_Range, "1-2"}, {p_PacketSize, "0"}}, 2},
        {{{p_Range, "1-100"}, {p_NthFrame, "50"}}, 2},
        {{{p_Range, "1-8"}, {p_PacketSize, "3"}, {p_NthFrame, "2"}}, 2},
        {{{p_UsageLimit, "-4"}}, 4},
        {{{p_FailureLimit, "0"}}, 5},
        {{{p_Status, "-1"}}, 0},
        {{{p_Pool, UID(true).ToString()}}, 0},
    };
    const UID type = InstallSequenceProduct();
    for (const auto& [values, count] : k_Cases) {
        Reset();
        Configure();
        planner.Reset();
        for (int i = 0; i < 5; ++i)
            AddSleeper("e");
        AddJob("j", values, type);
        EXPECT_THAT(Turn(), SizeIs(count)) << OptionsToString(values).c_str();
    }
}

TEST_F(WakePlannerTest, CountsAvailableEnginesBeforeItWakesEligibleOnes)
{
    SetOption("WOLStaggerCount", "2");
    const UID type = InstallSequenceProduct();
    AddSleeper("never", {{p_MinSleepTime, "0"}});
    AddSleeper("disabled", {{p_Enabled, "no"}});
    AddSleeper("unlicensed", {{p_DisableProducts, type.ToString()}});
    const UID excluded = AddSleeper("excluded")->ID(), excludedPool(true);
    AddSleeper("in excluded pool", {{p_Pools, excludedPool.ToString()}});
    for (const char* name : {"first", "second", "third"})
        AddSleeper(name);
    AddEngine("too small", {{p_MaxCores, "1"}});
    AddEngine("available");
    AddJob("j",
           {{p_Range, "1-3"},
            {p_CPUs, "2"},
            {p_ExcludeEngines, excluded.ToString() + "," + excludedPool.ToString()}},
           type);

    EXPECT_THAT(Turn(), ElementsAre("first"));
    EXPECT_THAT(Turn(), ElementsAre("second"));
    EXPECT_THAT(Turn(), IsEmpty());
}

TEST_F(WakePlannerTest, ARenderDoesNotKeepAnEngineFromATransfer)
{
    AddEngine("rendering");
    AddSleeper("asleep");
    AddJob("render", {{p_Range, "1"}, {p_CPUs, "0"}});
    Dispatch();
    AddJob("copy", {{p_Range, "1"}, {p_CPUs, "0"}},
           InstallSequenceProduct(Product::LargeFileTransfer));
    EXPECT_THAT(Turn(), IsEmpty());
}

TEST_F(WakePlannerTest, WakesOneEngineForAJobThatKeepsFailingAndTheOthersOnceItWorks)
{
    AddEngine("broken", {{p_MaxCores, "1"}});
    const auto first = AddSleeper("first", {{p_MaxCores, "1"}});
    AddSleeper("second");
    AddSleeper("third");
    AddJob("j");
    for (int i = 0; i < 5; ++i) {
        ASSERT_THAT(Dispatch(), ElementsAre("j@broken"));
        Finish(units[0]->ID(), JobStatus::Unsuccessful);
    }
    EXPECT_THAT(Turn(), IsEmpty());
    now += 30s;
    EXPECT_THAT(Turn(), ElementsAre("first"));

    first->SetStatus(Engine::k_Online);
    ASSERT_THAT(Dispatch(), ElementsAre("j@first"));
    Finish(units[0]->ID());
    Names woken;
    for (int turn = 0; turn < 3; ++turn)
        std::ranges::copy(Turn(), std::back_inserter(woken));
    EXPECT_THAT(woken, ElementsAre("second", "third"));
}

TEST_F(WakePlannerTest, WakesAllEnginesOnceAUnitRunsLongerThanTheFailedOnes)
{
    AddEngine("online", {{p_MaxCores, "1"}});
    AddSleeper("first");
    AddSleeper("second");
    AddJob("j");
    for (int i = 0; i < 5; ++i) {
        ASSERT_THAT(Dispatch(), ElementsAre("j@online"));
        Finish(units[0]->ID(), JobStatus::Unsuccessful);
    }
    now += 1min;
    ASSERT_THAT(Dispatch(), ElementsAre("j@online"));
    EXPECT_THAT(Turn(), IsEmpty());
    now += 1min;
    EXPECT_THAT(Turn(), SizeIs(2));
}

TEST_F(WakePlannerTest, WaitsLongerAfterEachPacketAndLetsAnEngineSleepItsMinimum)
{
    SetOption("MinOnlineEngines", "1");
    const auto engine = AddSleeper("e");
    const auto expectWakeAfter = [&](Duration wait) {
        now += wait - 1ms;
        EXPECT_THAT(Turn(), IsEmpty());
        now += 1ms;
        EXPECT_THAT(Turn(), SizeIs(1));
    };

    EXPECT_THAT(Turn(), SizeIs(1));
    expectWakeAfter(1min);
    expectWakeAfter(2min);

    engine->SetStatus(Engine::k_Online);
    Turn();
    engine->SetStatus(Engine::k_Asleep);
    Turn();
    expectWakeAfter(5min);
    expectWakeAfter(1min);

    engine->Set(p_MinSleepTime, "200000000");
    engine->SetStatus(Engine::k_Online);
    Turn();
    engine->SetStatus(Engine::k_Asleep);
    EXPECT_THAT(Turn(), IsEmpty());
}

TEST_F(WakePlannerTest, FindsJobsThatAreLoadedInsertedOrResumedLater)
{
    AddSleeper("a");
    AddSleeper("b");
    AddSleeper("c");
    farm->role = Role::Searching;
    Turn();
    AddJob("loaded", {{p_Range, "1"}});
    const UID paused = AddJob("paused", {{p_Range, "1"}, {p_Status, "-1"}});
    farm->role = Role::WaitingForClients;
    EXPECT_THAT(Turn(), ElementsAre("a"));

    const auto submitted = test::NewSequenceJob("1");
    planner.AddJob(submitted->ID(), now.steady);
    EXPECT_THAT(Turn(), IsEmpty());
    ASSERT_TRUE(farm->jobs.InsertNew(submitted));
    EXPECT_THAT(Turn(), ElementsAre("b"));

    Edit(paused, p_Status, "0");
    EXPECT_THAT(Turn(), ElementsAre("c"));
}

TEST_F(WakePlannerTest, WakesEnginesForAJobThatMayStartLaterOnceItMay)
{
    const struct {
        const char* name;
        OptionMap job;
        OptionMap options;
        bool wakesAtOnce = false;
    } k_Cases[] = {
        {"scheduled", {{p_StartAfter, std::to_string((now.date + 1h).TotalMilliseconds())}}, {}},
        {"priority 0", {{p_Priority, "0"}}, {{"PriorityZeroIsPaused", "yes"}}},
        {"no pool", {}, {{"UseWholeSystem", "no"}}},
        {"included engine",
         {{p_IncludeEngines, UID(true).ToString()}},
         {{"UseWholeSystem", "no"}, {"IgnorePoolPriority", "yes"}},
         /*wakesAtOnce=*/true},
    };
    for (const auto& test : k_Cases) {
        SCOPED_TRACE(test.name);
        Reset();
        Configure();
        planner.Reset();
        for (const auto& [name, value] : test.options)
            SetOption(name, value);
        AddSleeper("e");
        AddJob("j", test.job);
        EXPECT_THAT(Turn(), SizeIs(test.wakesAtOnce ? 1 : 0));

        now += 1h;
        for (const auto& [name, value] : test.options)
            SetOption(name, "");
        EXPECT_THAT(Turn(), SizeIs(test.wakesAtOnce ? 0 : 1));
    }
}

TEST_F(WakePlannerTest, NeverSpinsAndIsOffByDefault)
{
    SetOption("MinOnlineEngines", "1");
    AddEngine("idle");
    Turn();
    EXPECT_EQ(pause, 1s);

    SetOption("WOLStaggerCount", "0");
    AddSleeper("e");
    planner.AddJob(AddJob("j"), now.steady);
    EXPECT_THAT(Turn(), IsEmpty());
    EXPECT_EQ(pause, 60s);

    SetOption("WOLStaggerCount", "2");
    EXPECT_THAT(Turn(), ElementsAre("e"));
    EXPECT_EQ(pause, 0s);
}

TEST_F(WakePlannerTest, DoesNotWakeARemovedEngine)
{
    SetOption("WOLStaggerCount", "1");
    AddSleeper("a");
    const UID removed = AddSleeper("b")->ID();
    AddSleeper("c");
    AddJob("j");

    EXPECT_THAT(Turn(), ElementsAre("a"));
    ASSERT_TRUE(farm->engines.Erase(removed));
    EXPECT_THAT(Turn(), ElementsAre("c"));
}

TEST_F(WakePlannerTest, TheThreadKeepsTurningAfterAnEarlierStop)
{
    std::filesystem::current_path(test::Folder()); // this program has no log directory
    const std::string fifo = test::Folder() + "/woken";
    ASSERT_EQ(mkfifo(fifo.c_str(), 0600), 0);
    Platform::TempEnvMap environment;
    environment.Set("PLONIX_WAKE_COMMAND", "sh -c \"echo yes > '" + fifo + "'\"");
    SetOption("WOLStaggerCount", "1");
    SetOption("MinOnlineEngines", "2");
    AddEngine("counted in the first turn");
    AddSleeper("woken in the second");

    PrimaryMasterCleanupEvt().Trigger();
    PrimaryMasterStartupEvt().Trigger();
    EXPECT_EQ(test::Content(fifo), "yes\n");
    PrimaryMasterCleanupEvt().Trigger();
}

}
