#include <random>

#include <plonix/workevents.h>
#include <zelk/format.h>

#include "dispatchfixture.h"

namespace {

using namespace plonix;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

using DispatchPass = test::DispatchFixture;

TEST_F(DispatchPass, SpreadsUnitsOverEnginesUnlessPacking)
{
    AddEngine("a", {{p_MaxCores, "3"}});
    AddEngine("b", {{p_MaxCores, "3"}});
    AddJob("j", {{p_Range, "1-4"}});
    EXPECT_THAT(Dispatch(), ElementsAre("j@a", "j@a", "j@b", "j@b"));

    FinishAll();
    SetOption("PackEngine", "yes");
    AddJob("k", {{p_Range, "1-4"}});
    EXPECT_THAT(Dispatch(), ElementsAre("k@a", "k@a", "k@a", "k@b"));
}

TEST_F(DispatchPass, PrefersOwnJobsThenPoolsThenPriorityThenAge)
{
    const String first = UID(true).ToString(), second = UID(true).ToString();
    const auto engine = AddEngine("e");
    engine->SetPools({UID(first), UID(second)});
    const auto add = [&](const char* name, const char* priority, const String& pool) {
        AddJob(name, {{p_Range, "1"}, {p_Priority, priority}, {p_Pool, pool}});
    };
    add("old", "60", "");
    add("young", "60", "");
    add("urgent", "90", "");
    add("foreign", "99", UID(true).ToString());
    add("second", "30", second);
    add("first", "20", first);
    add("own", "10", engine->ID().ToString());

    EXPECT_THAT(Dispatch(),
                ElementsAre("own@e", "first@e", "second@e", "urgent@e", "old@e", "young@e"));
}

TEST_F(DispatchPass, IgnoringPoolPriorityStillRequiresAPoolOrAnInclusion)
{
    const UID pool(true), foreign(true);
    SetOption("IgnorePoolPriority", "yes");
    SetOption("UseWholeSystem", "no");
    AddEngine("e")->SetPools({pool});
    AddJob("pooled", {{p_Range, "1"}, {p_Pool, pool.ToString()}});
    AddJob("included",
           {{p_Range, "1"},
            {p_Priority, "70"},
            {p_Pool, foreign.ToString()},
            {p_IncludeEngines, pool.ToString()}});
    AddJob("foreign", {{p_Pool, foreign.ToString()}});
    AddJob("poolless");

    EXPECT_THAT(Dispatch(), ElementsAre("included@e", "pooled@e"));
    EXPECT_EQ(farm->work.OutstandingOfPool(pool), 2);
}

TEST_F(DispatchPass, ExcludedEnginesAndPoolsGetNothingEvenIfTheyAreIncluded)
{
    const UID pool(true), excludedPool(true);
    SetOption("IgnorePoolPriority", "yes");
    SetOption("UseWholeSystem", "no");
    AddEngine("e")->SetPools({pool});
    const auto excluded = AddEngine("excluded");
    excluded->SetPools({pool, excludedPool});
    const UID job = AddJob("j", {{p_CPUs, "8"}, {p_IncludeEngines, pool.ToString()}});

    const String id = excluded->ID().ToString();
    for (const String& value : {excludedPool.ToString(), UID(true).ToString() + ", " + id,
                                "{" + String(id).MakeUpper() + "}"}) {
        Edit(job, p_ExcludeEngines, value);
        EXPECT_THAT(Dispatch(), ElementsAre("j@e")) << value;
        FinishAll();
    }
}

TEST_F(DispatchPass, WithoutFifoEqualJobsTakeTurns)
{
    SetOption("FIFO", "no");
    AddEngine("e", {{p_MaxCores, "1"}});
    AddJob("a");
    AddJob("b");
    AddJob("low", {{p_Priority, "49"}});

    for (const char* expected : {"a@e", "b@e", "a@e"}) {
        now += 1s;
        EXPECT_THAT(Dispatch(), ElementsAre(expected));
        FinishAll();
    }
    AddEngine("f", {{p_MaxCores, "3"}});
    EXPECT_THAT(Dispatch(), ElementsAre("b@e", "a@f", "a@f", "b@f"));
}

TEST_F(DispatchPass, ABoostEndsWithinThePass)
{
    const UID boosted = InstallSequenceProduct();
    SetOption(p_PriorityBoost, "1", boosted.ToString());
    AddEngine("e", {{p_MaxCores, "3"}});
    AddJob("high", {{p_Priority, "90"}});
    AddJob("boosted", {{p_Priority, "10"}}, boosted);
    EXPECT_THAT(Dispatch(), ElementsAre("boosted@e", "high@e", "high@e"));

    FinishAll();
    SetOption("GlobalPriorityBoost", "1");
    AddJob("new", {{p_Priority, "10"}});
    EXPECT_THAT(Dispatch(), ElementsAre("new@e", "high@e", "high@e"));
}

TEST_F(DispatchPass, ABoostIsTheNumberOfUnitsThatStartFirst)
{
    const UID type = InstallSequenceProduct();
    const struct {
        const char* name;
        const char* ofJob;
        const char* ofProduct;
        const char* ofMaster;
        size_t units;
    } k_Cases[] = {
        {"job", "4", "1", "2", 4},        {"product", "", "4", "2", 4},
        {"master", "", "", "4", 4},       {"job without", "0", "", "4", 0},
        {"job defers", "-1", "", "4", 4},
    };
    for (const auto& test : k_Cases) {
        SCOPED_TRACE(test.name);
        Reset();
        SetOption(p_PriorityBoost, test.ofProduct, type.ToString());
        SetOption("GlobalPriorityBoost", test.ofMaster);
        AddEngine("e");
        AddJob("low", {{p_Priority, "10"}, {p_PriorityBoost, test.ofJob}}, type);
        AddJob("high", {{p_Priority, "90"}, {p_PriorityBoost, "0"}});

        EXPECT_EQ(std::ranges::count(Dispatch(), "low@e"), test.units);
        FinishAll();
        EXPECT_EQ(std::ranges::count(Dispatch(), "low@e"), 0);
    }
}

TEST_F(DispatchPass, JobsWithPriorityZeroArePausedWhateverTheirBoost)
{
    SetOption("PriorityZeroIsPaused", "yes");
    SetOption("GlobalPriorityBoost", "5");
    AddEngine("e");
    const UID paused[] = {AddJob("a", {{p_Priority, "0"}}), AddJob("b", {{p_Priority, "0"}})};
    AddJob("j", {{p_Range, "1"}});

    EXPECT_THAT(Dispatch(), ElementsAre("j@e"));
    for (const UID& job : paused)
        EXPECT_THAT(Explain(job), HasSubstr("Job is Paused"));
}

TEST_F(DispatchPass, PriorityZeroEndsTheWalkEvenIfThatJobCouldNotStart)
{
    AddEngine("e");
    AddJob("zero", {{p_Priority, "0"}, {p_CPUs, "99"}});
    AddJob("behind", {{p_Priority, "-1"}, {p_Range, "1"}});

    SetOption("PriorityZeroIsPaused", "yes");
    EXPECT_THAT(Dispatch(), IsEmpty());
    SetOption("PriorityZeroIsPaused", "no");
    EXPECT_THAT(Dispatch(), ElementsAre("behind@e"));
}

TEST_F(DispatchPass, MaintenanceNeedsAnIdleEngineAndKeepsOtherWorkAway)
{
    AddEngine("e");
    AddJob("before", {{p_Range, "1"}});
    Dispatch();
    AddJob("upgrade", {{p_Range, "1"}}, InstallSequenceProduct(Product::Maintenance));
    EXPECT_THAT(Dispatch(), IsEmpty());

    FinishAll();
    AddJob("after", {{p_Range, "1"}});
    EXPECT_THAT(Dispatch(), ElementsAre("upgrade@e"));
    FinishAll();
    EXPECT_THAT(Dispatch(), ElementsAre("after@e"));
}

TEST_F(DispatchPass, AFullEngineStillTakesATransferThatNeedsNoCores)
{
    const auto engine = AddEngine("e", {{p_MaxCores, "1"}});
    AddJob("render");
    Dispatch();
    AddJob("copy", {{p_Range, "1"}, {p_CPUs, "-1"}, {p_RAM, "100"}, {p_GPUs, "0"}},
           InstallSequenceProduct(Product::LargeFileTransfer));

    EXPECT_THAT(Dispatch(), ElementsAre("copy@e"));
    EXPECT_EQ(engine->GetLoad().cpus, 1);
    EXPECT_EQ(engine->GetLoad().ram, 0);
    EXPECT_THAT(engine->ReadyGPUs(), SizeIs(1));
}

TEST_F(DispatchPass, ADefaultTransferRunsBesideOtherWorkButNotBesideAnother)
{
    const UID type = InstallSequenceProduct(Product::LargeFileTransfer);
    const auto addCopies = [&] { AddJob("copy", {{p_CPUs, "0"}}, type); };
    for (const char* forcedCores : {"-1", "0", "8"}) {
        SCOPED_TRACE(forcedCores);
        for (const bool isRenderFirst : {true, false}) {
            Reset();
            AddEngine("e", {{p_ForceCores, forcedCores}});
            if (!isRenderFirst) {
                addCopies();
                EXPECT_THAT(Dispatch(), ElementsAre("copy@e"));
            }
            AddJob("render", {{p_CPUs, "0"}});
            EXPECT_THAT(Dispatch(), ElementsAre("render@e"));
            if (isRenderFirst) {
                addCopies();
                EXPECT_THAT(Dispatch(), ElementsAre("copy@e"));
            }
            EXPECT_THAT(Dispatch(), IsEmpty());
        }
    }
}

TEST_F(DispatchPass, ATransferNeedsTheCoresThatItAsksForAndAnEngineThatMayWork)
{
    const UID type = InstallSequenceProduct(Product::LargeFileTransfer);
    const auto engine = AddEngine("e", {{p_MaxCores, "1"}});
    AddJob("render", {{p_Range, "1"}});
    Dispatch();
    AddJob("small copy", {{p_Range, "1"}}, type);
    EXPECT_THAT(Dispatch(), IsEmpty());
    FinishAll();
    EXPECT_THAT(Dispatch(), ElementsAre("small copy@e"));

    const UID copy = AddJob("copy", {{p_CPUs, "0"}}, type);
    EXPECT_THAT(Explain(copy), HasSubstr("already transferring a file (small copy: "));
    FinishAll();

    const int hour = now.date.ConvertToLocal().Hour();
    engine->Restrict(true);
    engine->RestrictDays(0x7F);
    engine->Set(p_RestrictedTimes, SFormat("%d:00-%d:00", (hour + 22) % 24, (hour + 2) % 24));
    EXPECT_THAT(Dispatch(), IsEmpty());
}

TEST_F(DispatchPass, ReservesCoresAndMemory)
{
    const struct {
        OptionMap job, engine, options;
        int cpus, ram;
    } k_Cases[] = {
        {{{p_CPUs, "2"}, {p_RAM, "500"}}, {}, {}, 2, 500},
        {{{p_CPUs, "2"}}, {{p_ForceCores, "4"}}, {}, 4, 0},
        {{{p_CPUs, "2"}}, {{p_ForceCores, "0"}}, {}, 8, 0},
        {{{p_CPUs, "0"}, {p_RAM, "0"}}, {{p_UseCores, "6"}}, {}, 6, 8000},
        {{{p_CPUs, "-1"}}, {{p_ForceCores, "4"}}, {}, 8, 0},
        {{{p_CPUs, "12"}}, {}, {{"AllowFewerCPUs", "yes"}}, 12, 0},
        {{{p_CPUs, "12"}}, {}, {{"AllowFewerCPUs", "yes"}, {"OverloadEngine", "no"}}, 8, 0},
    };
    for (const auto& c : k_Cases) {
        SCOPED_TRACE(&c - k_Cases);
        Reset();
        for (const auto& [name, value] : c.options)
            SetOption(name, value);
        const auto engine = AddEngine("e", c.engine);
        const UID job = AddJob("j", c.job);

        Dispatch();
        ASSERT_THAT(units, testing::Not(IsEmpty()));
        const Job& unit = *units[0];
        EXPECT_EQ(unit.CPUs(), c.cpus);
        EXPECT_EQ(unit.RAM(), c.ram);
        EXPECT_EQ(unit.DispatchCPUs(), c.job.at(p_CPUs).Int());
        EXPECT_EQ(unit.Status(), JobStatus::Assigned);
        EXPECT_EQ(unit.Parent(), job);
        EXPECT_EQ(unit.Note(), unit.ID().ToString());
        EXPECT_EQ(unit.Get(p_WorkEngine), engine->ID().ToString());
    }
}

TEST_F(DispatchPass, NoTwoUnitsShareAGPU)
{
    AddEngine("e", {{p_UseGPUs, "5"}});
    AddJob("j", {{p_GPUs, "2"}});

    ASSERT_THAT(Dispatch(), SizeIs(2));
    EXPECT_EQ(units[0]->Get(p_GPUs), "0,1");
    EXPECT_EQ(units[1]->Get(p_GPUs), "2,3");

    Finish(units[0]->ID());
    ASSERT_THAT(Dispatch(), SizeIs(1));
    EXPECT_EQ(units[0]->Get(p_GPUs), "0,1");
}

TEST_F(DispatchPass, AnEngineWithOverbookedMemoryHasNoneFree)
{
    const auto engine = AddEngine("e");
    AddJob("j", {{p_RAM, "5000"}});
    ASSERT_THAT(Dispatch(), SizeIs(1));

    engine->SetRAM(4000);
    EXPECT_THAT(Dispatch(), IsEmpty());
}

TEST_F(DispatchPass, OnlyTheFirstUnitOfAStaggeredJobTriggersFirstWork)
{
    Names events;
    FirstWorkEvt::AddHandler(&receiver, [&](FirstWorkEvt& event) {
        events.push_back("first");
        event.job->SetNote("changed");
    });
    WorkAssignedEvt::AddHandler(&receiver, [&](WorkAssignedEvt&) { events.push_back("assigned"); });
    AddEngine("e");
    const UID job = AddJob("j", {{p_StaggerCount, "2"}, {p_StaggerStart, "10"}});

    Dispatch();
    EXPECT_THAT(events, ElementsAre("first", "assigned", "assigned"));
    EXPECT_EQ(farm->jobs.FindPublished(job)->Note(), "changed");
}

TEST_F(DispatchPass, ARefusedUnitIsRequeuedAndOtherJobsContinue)
{
    const std::function<void(Job&)> k_Refusals[] = {
        [](Job& unit) { unit.SetStatus(JobStatus::Unsuccessful); },
        [&](Job& unit) { Finish(unit.ID(), JobStatus::UserAborted); },
        [](Job&) { throw std::runtime_error("broken handler"); },
    };
    for (const auto& refuse : k_Refusals) {
        SCOPED_TRACE(&refuse - k_Refusals);
        Reset();
        SetOption("PackEngine", "yes");
        const auto engine = AddEngine("e");
        const UID bad = AddJob("bad", {{p_Range, "1"}, {p_GPUs, "1"}, {p_FailureLimit, "0"}});
        AddJob("good", {{p_Range, "1"}});
        int attempts = 0;
        WorkAssignedEvt::AddHandler(&receiver, [&](WorkAssignedEvt& event) {
            if (event.job->ID() == bad && ++attempts == 1)
                refuse(*event.work);
        });

        EXPECT_THAT(Dispatch(), ElementsAre("good@e"));
        EXPECT_EQ(farm->jobs.FindAndLock(bad).OwnerCount(), 0);
        EXPECT_EQ(engine->GetLoad().units, 1);
        EXPECT_THAT(Dispatch(), ElementsAre("bad@e"));
        receiver.DisconnectAll();
    }
}

TEST_F(DispatchPass, AJobThatIsPausedAfterItWasChosenGetsNoUnit)
{
    AddEngine("e");
    const UID job = AddJob("j");
    CheckJobForWorkEvt::AddHandler(&receiver, [&](Event&) { Edit(job, p_Status, "-1"); });

    EXPECT_THAT(Dispatch(), IsEmpty());
    EXPECT_THAT(farm->work.GetAll(), IsEmpty());
}

TEST_F(DispatchPass, AUnitWhoseEngineLeavesDuringItsEventsIsRequeued)
{
    const auto leaving = AddEngine("leaving");
    AddEngine("staying");
    AddJob("j", {{p_Range, "1"}});
    WorkAssignedEvt::AddHandler(&receiver, [&](Event&) { leaving->SetStatus(Engine::k_Offline); });

    EXPECT_THAT(Dispatch(), ElementsAre("j@staying"));
}

TEST_F(DispatchPass, EndsAlthoughEnginesFinishEveryUnitAtOnce)
{
    AddEngine("e");
    AddJob("j");
    CheckJobForWorkEvt::AddHandler(&receiver, [&](Event&) { FinishAll(); });

    EXPECT_THAT(Dispatch(), SizeIs(8));
}

TEST_F(DispatchPass, AMirrorAllocatesNothing)
{
    AddEngine("e");
    const UID job = AddJob("j");
    farm->role = Role::Mirror;

    EXPECT_THAT(Dispatch(), IsEmpty());
    EXPECT_EQ(farm->jobs.FindAndLock(job).OwnerCount(), 0);
}

class DispatchShortcuts : public test::DispatchFixture {
protected:
    enum class Watch { Nothing, Engines, Jobs };

    /// Builds the same random farm for each seed, and returns what several passes send.
    Names Simulate(unsigned seed, Watch watch)
    {
        Reset();
        m_Random.seed(seed);
        for (const char* option : {"FIFO", "PackEngine", "AllowFewerCPUs", "OverloadEngine",
                                   "IgnorePoolPriority", "PriorityZeroIsPaused"})
            SetOption(option, Pick({"yes", "no"}));
        SetOption("UserLimits", Pick({"", "ada=3", "a.*=-2;bob=2"}));
        SetOption("GlobalPriorityBoost", Pick({"0", "0", "3"}));
        SetOption(m_Types[0].ToString(), Pick({"0", "5", "-2"}), o_Limit);
        SetOption(m_Pool, Pick({"", "Limit=2", "StaggerCount=2,StaggerStart=1.5"}), o_PoolExtInfo);

        vector<UID> engines, jobs;
        for (int i = 0; i < 4; ++i)
            engines.push_back(AddRandomEngine(std::to_string(i)));
        for (int i = 0; i < 12; ++i)
            jobs.push_back(AddRandomJob(std::to_string(i), jobs));

        Names sent;
        for (int pass = 0; pass < 3; ++pass) {
            for (const UID& engine : watch == Watch::Engines ? engines : vector<UID>())
                farm->dispatcher.WatchEngine(engine, UID::Null);
            for (size_t i = 0; watch == Watch::Jobs && i < jobs.size(); i += 2)
                farm->dispatcher.WatchJob(jobs[i], UID::Null);

            std::ranges::copy(Dispatch(), std::back_inserter(sent));
            for (size_t i = 0; i < units.size(); i += 2)
                Finish(units[i]->ID());
            now += 1s;
        }
        return sent;
    }

private:
    String Pick(const vector<String>& choices) { return choices[m_Random() % choices.size()]; }

    UID AddRandomEngine(const String& name)
    {
        return AddEngine(name,
                         {{p_MaxCores, Pick({"2", "4"})},
                          {p_UseGPUs, Pick({"1", "2"})},
                          {p_ForceCores, Pick({"-1", "-1", "-1", "0", "2"})},
                          {p_DisableProducts, Pick({"", "", m_Types[0].ToString()})},
                          {p_Pools, Pick({"", m_Pool})}})
            ->ID();
    }

    UID AddRandomJob(const String& name, const vector<UID>& earlier)
    {
        return AddJob(
            name,
            {{p_Range, Pick({"1", "1-3", "1-20"})},
             {p_Priority, Pick({"0", "50", "50", "70"})},
             {p_CPUs, Pick({"-1", "0", "1", "1", "1", "3"})},
             {p_RAM, Pick({"-1", "-1", "0", "3000"})},
             {p_GPUs, Pick({"-1", "-1", "0", "1"})},
             {p_Pool, Pick({"", m_Pool})},
             {p_Creator, Pick({"ada", "bob", "eve"})},
             {p_UsageLimit, Pick({"0", "0", "2", "-1"})},
             {p_WaitForJobID, Pick({"", "", earlier.empty() ? "" : earlier[0].ToString()})}},
            m_Types[m_Random() % std::size(m_Types)]);
    }

    std::mt19937 m_Random;
    const String m_Pool = UID(true).ToString();
    const UID m_Types[4] = {InstallSequenceProduct(), InstallSequenceProduct(),
                            InstallSequenceProduct(),
                            InstallSequenceProduct(Product::LargeFileTransfer)};
};

TEST_F(DispatchShortcuts, AWatchedPassChoosesTheSameAsAnUnwatchedOne)
{
    size_t total = 0;
    for (unsigned seed = 0; seed < 25; ++seed) {
        const Names unwatched = Simulate(seed, Watch::Nothing);
        EXPECT_EQ(Simulate(seed, Watch::Engines), unwatched) << "seed " << seed;
        EXPECT_EQ(Simulate(seed, Watch::Jobs), unwatched) << "seed " << seed;
        total += unwatched.size();
    }
    EXPECT_GT(total, 200);
}

}
