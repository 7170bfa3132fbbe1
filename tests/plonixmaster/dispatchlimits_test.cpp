#include <plonix/enginemessages.h>
#include <plonix/jobevents.h>
#include <plonix/workevents.h>

#include "dispatchfixture.h"

namespace {

using namespace plonix;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;

class DispatchLimits : public test::DispatchFixture {
protected:
    void AddThreeEngines()
    {
        for (const char* name : {"a", "b", "c"})
            AddEngine(name, {{p_MaxCores, "2"}});
    }

    const UID type = InstallSequenceProduct();
    const String pool = UID(true).ToString();
};

TEST_F(DispatchLimits, CountUnitsIfPositiveAndEnginesIfNegative)
{
    const struct {
        std::function<void(const UID& job, const String& limit)> set;
        const char* line;
    } k_Limits[] = {
        {[&](auto&, auto& limit) { SetOption(type.ToString(), limit, o_Limit); },
         "Job 'j': Hit limit (-2) for this type (Other) of job\n"},
        {[&](auto&, auto& limit) { SetOption(pool, "Limit=" + limit, o_PoolExtInfo); },
         "Job'j': Hit limit (-2) for this pool {"},
        {[&](auto& job, auto& limit) { Edit(job, p_UsageLimit, limit); },
         "Job 'j': Hit limit for this job (-2)\n"},
        {[&](auto&, auto& limit) { SetOption("UserLimits", "bob=1;render.*=" + limit); },
         "Job's creator 'renderfarm' has already reached worker limit of '-2'\n"},
    };
    for (const auto& limit : k_Limits) {
        SCOPED_TRACE(limit.line);
        Reset();
        for (const char* name : {"a", "b", "c"})
            AddEngine(name, {{p_MaxCores, "2"}, {p_Pools, pool}});
        const UID job = AddJob("j", {{p_Pool, pool}, {p_Creator, "renderfarm"}}, type);

        limit.set(job, "2");
        EXPECT_THAT(Dispatch(), ElementsAre("j@a", "j@b"));
        limit.set(job, "-2");
        EXPECT_THAT(Dispatch(), ElementsAre("j@a", "j@b"));
        EXPECT_THAT(Explain(job), HasSubstr(limit.line));
        limit.set(job, "0");
        EXPECT_THAT(Dispatch(), ElementsAre("j@c", "j@c"));
    }
}

TEST_F(DispatchLimits, ApplyToCreatorsThatDifferOnlyByCase)
{
    SetOption("UserLimits", "abc=1;ABC=2");
    AddThreeEngines();
    AddJob("lower", {{p_Creator, "abc"}});
    AddJob("upper", {{p_Creator, "ABC"}});
    EXPECT_THAT(Dispatch(), ElementsAre("lower@a", "upper@b"))
        << "their units are counted together";
}

TEST_F(DispatchLimits, ApplyToTheNamesOfCreatorsAndToPatterns)
{
    const struct {
        const char* option;
        const char* creator;
        bool isLimited = true;
    } k_Cases[] = {
        {R"(STUDIO\user=1)", R"(STUDIO\user)"},
        {"Name (fx)=1", "Name (fx)"},
        {"first=1; second = 1", "second"},
        {"a|b=1", "b"},
        {"comp_.*=1", "comp_ann"},
        {"comp_.*=1", "ann", /*isLimited=*/false},
        {".*=1", "ann"},
    };
    for (const auto& test : k_Cases) {
        Reset();
        SetOption("UserLimits", test.option);
        AddEngine("e", {{p_MaxCores, "2"}});
        AddJob("j", {{p_Creator, test.creator}});
        EXPECT_THAT(Dispatch(), SizeIs(test.isLimited ? 1 : 2)) << test.option;
    }
}

TEST_F(DispatchLimits, BadUserPatternsDoNotStopDispatching)
{
    SetOption("UserLimits", "ada(=1;(x+x+)+y=1");
    AddEngine("e");
    AddJob("plain", {{p_Creator, "ada("}});
    AddJob("complex", {{p_Creator, String('x', 200)}, {p_Range, "1-2"}});

    EXPECT_THAT(Dispatch(), ElementsAre("plain@e", "complex@e", "complex@e"));
}

TEST_F(DispatchLimits, OfFailuresEndTheWorkUntilSomebodyLiftsThem)
{
    UID job, broken;
    const auto resetJob = [&] { farm.Receive(watcher, ResetJobFailuresMsg::Create(job)); };
    const auto resetEngine = [&] { farm.Receive(watcher, ResetEngineFailuresMsg::Create(broken)); };
    const auto changeJob = [&] {
        farm.Receive(watcher, JobParameterMsg::Create(job, p_Note, "Corrected"));
    };
    const auto sendChangedCopy = [&] {
        farm.Receive(watcher, JobMsg::Create(farm->jobs.Find(job)));
    };
    const struct {
        std::function<void()> setLimit;
        const char* reason;
        vector<std::function<void()>> remedies;
    } k_Cases[] = {
        {[] { SetOption("MaxTotalJobFailures", "1"); },
         "Job failures count (1) reached maximum total job failure limit (1)",
         {resetJob, changeJob, sendChangedCopy, resetEngine}},
        {[&] { farm->maxJobFailures = 1; },
         "broken: \t\tCannot start Job 'j': Hit Engine failure limit for this job (1)",
         {resetJob, changeJob, sendChangedCopy, resetEngine}},
        {[&] { farm->maxTypeFailures = 1; },
         "broken: \t\tCannot start Job 'j': Hit Engine failure limit for this type of job (1)",
         {resetEngine}},
    };
    for (const auto& [setLimit, reason, remedies] : k_Cases) {
        for (const auto& remedy : remedies) {
            SCOPED_TRACE(reason);
            Reset();
            farm->maxJobFailures = farm->maxTypeFailures = 0;
            setLimit();
            broken = AddEngine("broken", {{p_MaxCores, "1"}})->ID();
            AddEngine("good", {{p_MaxCores, "1"}});
            job = AddJob("j");
            ASSERT_THAT(Dispatch(), ElementsAre("j@broken", "j@good"));
            const UID running = units[1]->ID();
            Finish(units[0]->ID(), JobStatus::Unsuccessful);
            if (farm->maxJobFailures || farm->maxTypeFailures) {
                // Only a unit that begins after the failure shows that the engine is to blame.
                Finish(running);
                ASSERT_THAT(Dispatch(), ElementsAre("j@broken", "j@good"));
                Finish(units[1]->ID());
                Finish(units[0]->ID(), JobStatus::UserAborted);
            }

            EXPECT_THAT(Explain(job), HasSubstr(reason));
            EXPECT_THAT(farm->work.GetAll(), SizeIs(1)) << "of the good engine";
            remedy();
            EXPECT_THAT(Dispatch(), ElementsAre("j@broken"));
        }
    }
}

TEST_F(DispatchLimits, AJobsOwnFailureLimitReplacesThatOfTheMasterAndCountsAllFailures)
{
    SetOption("MaxTotalJobFailures", "1");
    AddEngine("e", {{p_MaxCores, "1"}});
    const UID job = AddJob("j", {{p_FailureLimit, "2"}});
    for (const int status : {JobStatus::Unsuccessful, JobStatus::Complete, JobStatus::Lost}) {
        ASSERT_THAT(Dispatch(), ElementsAre("j@e"));
        Finish(units[0]->ID(), status);
    }
    EXPECT_THAT(Explain(job), HasSubstr("count (2) reached maximum total job failure limit (2)"));

    Edit(job, p_FailureLimit, "0");
    EXPECT_THAT(Dispatch(), ElementsAre("j@e"));
}

TEST_F(DispatchLimits, AJobThatFailsFiveTimesInARowGetsOneEngineAtATime)
{
    for (const char* name : {"a", "b", "c", "d", "e", "f"})
        AddEngine(name, {{p_MaxCores, "1"}});
    const UID job = AddJob("j");
    ASSERT_THAT(Dispatch(), SizeIs(6));
    const auto running = units;
    for (int i = 0; i < 4; ++i)
        Finish(running[i]->ID(), JobStatus::Unsuccessful);
    ASSERT_THAT(Dispatch(), ElementsAre("j@a", "j@b", "j@c", "j@d"));
    Finish(running[4]->ID(), JobStatus::Unsuccessful);
    EXPECT_THAT(Explain(job),
                AllOf(HasSubstr("Job keeps failing, and is tried again after "),
                      HasSubstr(" on Engines that have not failed on it\n")));

    now += 30s;
    AddEngine("new", {{p_MaxCores, "1"}});
    EXPECT_THAT(Explain(job),
                HasSubstr("e: \t\tCannot start Job 'j': Engine has failed on it, and gets it "
                          "again after "));
    ASSERT_THAT(units, SizeIs(1)) << "the new engine has its first unit";
    now += 10s;
    EXPECT_THAT(Dispatch(), ElementsAre("j@e")) << "that unit has run longer than the failed ones";

    Finish(running[5]->ID());
    EXPECT_THAT(Dispatch(), ElementsAre("j@f"));
}

TEST_F(DispatchLimits, AJobStartsOnceItsTimeHasComeAndItsDependencyHasFinished)
{
    AddEngine("e");
    const UID first = AddJob("first", {{p_Range, "1"}});
    AddJob("second", {{p_Range, "1"}, {p_WaitForJobID, first.ToString()}});
    AddJob("later",
           {{p_Range, "1"}, {p_StartAfter, std::to_string((now + 1min).date.TotalMilliseconds())}});

    EXPECT_THAT(Dispatch(), ElementsAre("first@e"));
    EXPECT_THAT(Dispatch(), IsEmpty());
    FinishAll();
    EXPECT_THAT(Dispatch(), ElementsAre("second@e"));
    now += 1min;
    EXPECT_THAT(Dispatch(), ElementsAre("later@e"));
}

TEST_F(DispatchLimits, AJobWaitsForTheUnitsThatAJobStillRendersAfterItWasEndedByAUser)
{
    const auto deletion = [](const UID& job) { return DeleteJobMsg::Create(job); };
    const auto completion = [](const UID& job) {
        return JobParameterMsg::Create(job, p_Status, std::to_string(JobStatus::Complete));
    };
    for (const bool deletes : {false, true}) {
        SCOPED_TRACE(deletes ? "deleted when its units have ended" : "marked as finished");
        Reset();
        AddEngine("e");
        const UID first = AddJob("first", {{p_Range, "1-3"}, {p_UsageLimit, "2"}});
        ASSERT_THAT(Dispatch(), ElementsAre("first@e", "first@e"));
        const auto running = units;
        farm.Receive(watcher,
                     deletes ? std::shared_ptr<plonix::Message>(deletion(first))
                             : completion(first));

        const UID film = AddJob("film", {{p_Range, "1"}, {p_WaitForJobID, first.ToString()}});
        AddJob("copies",
               {{p_Range, "1-3"}, {p_WaitForJobID, first.ToString()}, {p_WaitForWholeJob, "0"}});
        EXPECT_THAT(Dispatch(), ElementsAre("copies@e")) << "nobody will render frame 3";
        EXPECT_EQ(units.at(0)->Name(), "0003");
        EXPECT_THAT(Explain(film), HasSubstr("waiting for: first"));

        Finish(running[0]->ID());
        EXPECT_THAT(Dispatch(), ElementsAre("copies@e"));
        Finish(running[1]->ID());
        EXPECT_THAT(Dispatch(), UnorderedElementsAre("film@e", "copies@e"));
    }
}

TEST_F(DispatchLimits, AJobThatWaitsForMatchingWorkStopsAtTheFirstMissingFrame)
{
    AddEngine("e");
    const UID first = AddJob("first", {{p_Range, "1-2"}});
    AddJob("second",
           {{p_Range, "1-2"}, {p_WaitForJobID, first.ToString()}, {p_WaitForWholeJob, "0"}});
    ASSERT_THAT(Dispatch(), ElementsAre("first@e", "first@e"));
    const auto frames = units;

    for (const auto& frame : frames) {
        Finish(frame->ID());
        ASSERT_THAT(Dispatch(), ElementsAre("second@e"));
        EXPECT_EQ(units[0]->Name(), frame->Name());
    }
}

TEST_F(DispatchLimits, ARefusedProductOrPoolHoldsUpNeitherOtherJobsNorOtherEngines)
{
    SetOption("IgnorePoolPriority", "1");
    const UID disabled = InstallSequenceProduct();
    const String pool = UID(true).ToString();
    const EnginePtr picky = AddEngine("picky", {{p_DisableProducts, disabled.ToString()}});
    AddEngine("member", {{p_Pools, pool}});

    for (int i = 0; i < 2; ++i) {
        AddJob("product", {{p_Range, "1"}}, disabled);
        AddJob("pool", {{p_Range, "1"}, {p_Pool, pool}});
    }
    for (const UID& included : {UID(true), picky->ID()})
        AddJob("include",
               {{p_Range, "1"}, {p_Pool, pool}, {p_IncludeEngines, included.ToString()}});
    AddJob("plain", {{p_Range, "1"}});

    EXPECT_THAT(Dispatch(),
                UnorderedElementsAre("include@picky", "plain@picky", "include@member",
                                     "product@member", "product@member", "pool@member",
                                     "pool@member"));
}

TEST_F(DispatchLimits, AJobThatChangesItsPoolDuringAPassDoesNotHoldUpItsOldPool)
{
    SetOption("IgnorePoolPriority", "1");
    AddEngine("e", {{p_MaxCores, "2"}, {p_Pools, pool}});
    const UID moved = AddJob("moved", {{p_Priority, "90"}, {p_Pool, pool}});
    AddJob("urgent", {{p_Priority, "80"}, {p_Pool, pool}});
    AddJob("minor", {{p_Priority, "10"}});
    WorkAssignedEvt::AddHandler(
        &receiver, [&](WorkAssignedEvt&) { Edit(moved, p_Pool, UID(true).ToString()); });

    EXPECT_THAT(Dispatch(), ElementsAre("moved@e", "urgent@e"));
}

TEST_F(DispatchLimits, AOnePerEngineJobSharesAnEngineOnlyIfFewerCoresAreAllowed)
{
    AddEngine("e");
    AddJob("small", {{p_Range, "1"}, {p_CPUs, "2"}});
    const UID whole = AddJob("whole", {{p_CPUs, "0"}});
    EXPECT_THAT(Dispatch(), ElementsAre("small@e"));
    EXPECT_THAT(Explain(whole), HasSubstr("master does not allow fewer cores"));

    SetOption("AllowFewerCPUs", "yes");
    EXPECT_THAT(Dispatch(), ElementsAre("whole@e"));
    EXPECT_THAT(Explain(whole), HasSubstr("already working on One-Per-Engine job (whole: "));
}

TEST_F(DispatchLimits, StaggerModes)
{
    const std::pair<const char*, Names> k_Modes[] = {
        {"0", {"j@a"}},
        {"1", {"j@a", "j@b", "j@c"}},
        {"2", {"j@a", "j@a"}},
        {"7", {"j@a"}},
    };
    for (const auto& [mode, expected] : k_Modes) {
        Reset();
        AddThreeEngines();
        AddJob("j", {{p_StaggerCount, "1"}, {p_StaggerStart, "10"}, {p_StaggerMode, mode}});
        EXPECT_EQ(Dispatch(), expected) << "mode " << mode;
    }
}

TEST_F(DispatchLimits, AStaggerWindowFreesPlacesWhenUnitsFinishOrItCloses)
{
    SetOption(p_StaggerCount, "2", type.ToString());
    SetOption(p_StaggerStart, "10", type.ToString());
    AddEngine("e");
    const UID job = AddJob("j", {{p_StaggerCount, "5"}}, type);

    ASSERT_THAT(Dispatch(), SizeIs(2));
    Finish(units[0]->ID());
    EXPECT_THAT(Dispatch(), SizeIs(1));
    now += 10s;
    EXPECT_THAT(
        Explain(job),
        HasSubstr("job 'j': Hit Product stagger limit (2 workers each 10 seconds [all work])\n"));
    EXPECT_THAT(units, IsEmpty());
    now += 1ms;
    EXPECT_THAT(Dispatch(), SizeIs(2));
}

TEST_F(DispatchLimits, AnIncludedPoolsStaggerCountsTheUnitsThatItAdmits)
{
    SetOption("IgnorePoolPriority", "yes");
    SetOption(pool, "StaggerCount=1,StaggerStart=10", o_PoolExtInfo);
    AddEngine("e", {{p_Pools, pool}});
    AddJob("j", {{p_Pool, UID(true).ToString()}, {p_IncludeEngines, pool}});

    EXPECT_THAT(Dispatch(), SizeIs(1));
}

TEST_F(DispatchLimits, TheGlobalStaggerWaitsForItsWindowOrForNewSettings)
{
    SetOption("GlobalStaggerCount", "2");
    SetOption("GlobalStaggerDelay", "60");
    AddEngine("e");
    AddJob("j");

    EXPECT_THAT(Dispatch(), SizeIs(2));
    now.date -= 1h; // the clock was set back
    now += 59s;
    EXPECT_THAT(Dispatch(), IsEmpty());
    now += 1s;
    EXPECT_THAT(Dispatch(), SizeIs(2));
    SetOption("GlobalStaggerCount", "1");
    EXPECT_THAT(Dispatch(), SizeIs(1));
}

TEST_F(DispatchLimits, AHandlerCanDenyAJobAndCannotAbortThePass)
{
    AddEngine("e");
    const UID denied = AddJob("denied");
    AddJob("broken");
    AddJob("fine", {{p_Range, "1"}});
    CheckJobForWorkEvt::AddHandler(&receiver, [&](CheckJobForWorkEvt& event) {
        if (event.job->Name() == "broken")
            throw std::runtime_error("broken handler");
        event.allow = event.job->ID() != denied;
        event.reason = "no license";
    });

    EXPECT_THAT(Dispatch(), ElementsAre("fine@e"));
    EXPECT_THAT(Explain(denied), HasSubstr("CheckJobForWorkEvt denied it: no license\n"));
}

}
