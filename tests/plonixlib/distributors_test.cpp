// The slice, single and generic distributors.

#include <random>

#include <plonix/engineevents.h>
#include <support/bytes.h>
#include <support/mutate.h>

#include "distributedjobs.h"

namespace test {
namespace {

std::shared_ptr<Job> NewSliced(const String& slices)
{
    return NewDistributedJob<SliceJob, SliceDistributor>({{p_Slices, slices}});
}

TEST(Slices, TheStitchFollowsTheLastSliceAndRunsOnce)
{
    const auto job = NewSliced("3");
    EXPECT_EQ(job->GetParameterString(p_JobSummary), "3 Slices");
    const auto first = TakeUnit(*job);
    EndUnit(*job, *TakeUnit(*job));
    EndUnit(*job, *first, JobStatus::Unsuccessful);
    EXPECT_EQ(job->PercentDone(), 25);
    EXPECT_EQ(TakeNames(*job), "Slice 0001 Slice 0003");
    EXPECT_EQ(ReportOf(*job), "Outstanding slices: 1,3\n\nFinished slices: 2");

    job->SetParameter(p_WorkFinished, "1");
    job->SetParameter(p_WorkFinished, "3");
    EXPECT_EQ(job->PercentDone(), 75);
    const auto failed = TakeUnit(*job);
    EndUnit(*job, *failed, JobStatus::Lost);
    EXPECT_EQ(TakeNames(*job), "Stitch");
    EXPECT_FALSE(Resume(*job, *failed));
    EXPECT_TRUE(Resume(*Reloaded(*job), *failed));
    EXPECT_FALSE(Resume(*NewSliced("3"), *failed));

    EXPECT_EQ(EndUnit(*job, *failed), "0");
    EXPECT_FALSE(Reloaded(*job)->WorkAvailable());
}

TEST(Slices, TheCountCanChangeUntilASliceHasBegun)
{
    for (const char* unusable : {"0", "-4", "many", "134217729"}) {
        const auto job = NewSliced(unusable);
        job->SetParameter(p_WorkFinished, "1");
        EXPECT_TRUE(job->WorkAvailable());
        EXPECT_EQ(TakeUnit(*job), nullptr) << unusable;

        job->SetParameter(p_Slices, "2");
        job->SetParameter(p_WorkFinished, "1");
        job->SetParameter(p_Slices, "5");
        EXPECT_EQ(TakeNames(*job), "Slice 0002");
    }
}

TEST(Slices, SurvivesDamagedStatusBlocks)
{
    const auto job = NewSliced("9");
    for (const char* slice : {"1", "2", "7"})
        job->SetParameter(p_WorkFinished, slice);
    Mutate(
        StatusOf(*job),
        [](const std::string& status) {
            const auto reader = NewSliced("9");
            ReadStatus(*reader, status);
            TakeUnit(*reader);
        },
        500);
}

/// Ends, restarts and takes units at random until the job is done. Each name may be running only
/// once, and not after it has completed. Returns the names in the order in which they completed.
vector<String> RunRandomHistory(std::shared_ptr<Job> job, const vector<Engine>& engines, int seed)
{
    std::mt19937 random(seed);
    vector<std::pair<std::shared_ptr<Job>, Engine>> running;
    vector<String> completed;
    const auto start = [&](const std::shared_ptr<Job>& unit, const Engine& engine) {
        EXPECT_THAT(completed, testing::Not(testing::Contains(unit->Name())));
        for (const auto& other : running)
            EXPECT_NE(other.first->Name(), unit->Name());
        running.emplace_back(unit, engine);
    };

    for (int step = 0; step < 5'000 && (job->WorkAvailable() || !running.empty()); ++step) {
        const int action = random() % 10;
        const Engine& engine = engines[random() % engines.size()];
        if (action == 0) {
            job = Reloaded(*job);
            for (const auto& [unit, host] : std::exchange(running, {})) {
                if (random() % 2 && Resume(*job, *unit, host))
                    start(unit, host);
            }
        } else if (action < 5 && !running.empty()) {
            const auto ended = running.begin() + random() % running.size();
            EndUnit(*job, *ended->first, action < 3 ? JobStatus::Lost : JobStatus::Complete);
            if (action >= 3)
                completed.push_back(ended->first->Name());
            running.erase(ended);
        } else if (const auto unit = TakeUnit(*job, engine)) {
            start(unit, engine);
        }
    }
    EXPECT_EQ(job->PercentDone(), 100) << "seed " << seed;
    return completed;
}

TEST(Slices, EverySliceCompletesBeforeTheStitchInRandomHistories)
{
    for (int seed = 0; seed < 40; ++seed) {
        const vector<String> completed = RunRandomHistory(NewSliced("6"), {NewEngine()}, seed);
        ASSERT_EQ(completed.size(), 7u) << "seed " << seed;
        EXPECT_EQ(completed.back(), "Stitch");
    }
}

TEST(SingleUnit, TheJobCompletesOnlyIfItsUnitDid)
{
    using namespace JobStatus;
    const struct {
        int job, unit, expected;
    } cases[] = {
        {InProgress, Complete, Complete},
        {InProgress, TimedOut, Pending},
        {InProgress, UserAborted, Pending},
        {InProgress, AdministratorAbort, Pending},
        {Paused, UserAborted, Paused},
        {Paused, Lost, Paused},
        {PermanentlyCanceled, AdministratorAbort, PermanentlyCanceled},
    };
    for (const auto& c : cases) {
        const auto job = NewJob(InstallProduct<JobWith<SingleDistributor>>(), {{p_Name, "Copy"}});
        const auto unit = TakeUnit(*job);
        EXPECT_EQ(unit->Name(), "Node: Copy");
        EXPECT_EQ(TakeUnit(*job), nullptr);
        EXPECT_FALSE(Resume(*job, *unit));

        job->SetStatus(c.job);
        EndUnit(*job, *unit, c.unit);
        EXPECT_EQ(job->Status(), c.expected) << "unit status " << c.unit;
        EXPECT_EQ(Resume(*job, *unit), !job->IsFinished(c.expected));

        ASSERT_TRUE(job->ConvertWorkToParent(*unit));
        EXPECT_EQ(job->Name(), "Copy");
    }
}

struct ProgramWithEngines : FakeProgram {
    explicit ProgramWithEngines(Role role) : FakeProgram(role)
    {
        for (const char* name : {"A", "B", "C"})
            Join(name);
    }

    const Engine& Join(const String& name, bool inPool = true)
    {
        engines.push_back(NewEngine(name));
        if (inPool)
            engines.back().SetPools({pool});
        return engines.back();
    }

    std::shared_ptr<Job> NewPerEngineJob() const
    {
        return NewJobWith<GenericDistributor>({{p_Name, "Job"}, {p_Pool, pool.ToString()}});
    }

    vector<Engine> GetAllEngines() const override { return engines; }
    Engine GetEngineByID(const UID& id) const override
    {
        return *std::ranges::find(engines, id, &Engine::ID);
    }

    const UID pool{true};
    vector<Engine> engines;
};

TEST(PerEngine, EveryEngineOfThePoolRunsOnceInRandomHistories)
{
    ProgramWithEngines program(FakeProgram::k_Master);
    program.Join("D");
    program.Join("Outside", /*inPool=*/false);
    for (int seed = 0; seed < 40; ++seed) {
        EXPECT_THAT(RunRandomHistory(program.NewPerEngineJob(), program.engines, seed),
                    testing::UnorderedElementsAre("Job on A", "Job on B", "Job on C", "Job on D"));
    }
}

TEST(PerEngine, FollowsEngineEventsExceptInTheMaster)
{
    for (const auto role : {FakeProgram::k_Client, FakeProgram::k_Master}) {
        ProgramWithEngines program(role);
        const auto job = program.NewPerEngineJob();
        const Engine first = program.engines[0];
        EndUnit(*job, *TakeUnit(*job, program.engines[1]));

        EngineConnectedEvt connected;
        connected.Clone(program.Join("Late"));
        connected.Trigger();
        EngineRemovedEvt removed;
        removed.engineID = first.ID();
        removed.Trigger();

        EXPECT_EQ(job->IsReadyToSendWork(program.engines.back()), role == FakeProgram::k_Client);
        EXPECT_EQ(job->IsReadyToSendWork(first), role == FakeProgram::k_Master);
    }
}

TEST(PerEngine, EndsWhenItsLastWaitingEngineIsRemoved)
{
    ProgramWithEngines program(FakeProgram::k_Master);
    const auto job = program.NewPerEngineJob();
    job->SetParameter(p_EngineRemoved, program.engines[0].ID().ToString());
    EXPECT_TRUE(Reloaded(*job)->WorkAvailable()) << "A job that has not begun is not done";
    EXPECT_FALSE(job->GetDistributor().HasBegun(*job));

    const auto unit = TakeUnit(*job, program.engines[0]);
    EXPECT_TRUE(job->GetDistributor().HasBegun(*job));
    for (const Engine& engine : program.engines)
        job->SetParameter(p_EngineRemoved, engine.ID().ToString());
    EXPECT_FALSE(job->WorkAvailable());
    EXPECT_EQ(job->PercentDone(), 0);
    EXPECT_EQ(EndUnit(*job, *unit), program.engines[0].ID().ToString());
    EXPECT_EQ(StatusOf(*job), std::string("\1\1\0\0", 4));
}

TEST(PerEngine, ARemovedEngineRepeatsItsLostUnitOnlyIfItHasReturned)
{
    for (const bool returns : {false, true}) {
        ProgramWithEngines program(FakeProgram::k_Master);
        const auto job = program.NewPerEngineJob();
        const auto unit = TakeUnit(*job, program.engines[0]);
        for (const Engine& engine : program.engines)
            job->SetParameter(p_EngineRemoved, engine.ID().ToString());
        if (returns)
            job->SetParameter(p_EngineUpdated, program.engines[0].ID().ToString());

        EndUnit(*job, *unit, JobStatus::Lost);
        EXPECT_EQ(job->WorkAvailable(), returns);
    }
}

TEST(PerEngine, AnEngineThatIsExcludedFinishesItsUnitButDoesNotRepeatIt)
{
    ProgramWithEngines program(FakeProgram::k_Master);
    const Engine& excluded = program.engines[0];
    const auto job = program.NewPerEngineJob();
    const auto unit = TakeUnit(*job, excluded);
    job->SetParameter(p_ExcludeEngines, program.pool.ToString());
    EXPECT_FALSE(job->WorkAvailable());
    job->SetParameter(p_ExcludeEngines, excluded.ID().ToString());
    EXPECT_TRUE(job->WorkAvailable());

    const auto reloaded = Reloaded(*job);
    EXPECT_EQ(TakeUnit(*reloaded, excluded), nullptr);
    EXPECT_TRUE(Resume(*reloaded, *unit, excluded));
    for (const auto& each : {job, reloaded}) {
        EXPECT_NE(EndUnit(*each, *TakeUnit(*each, program.engines[1])), "");
        EndUnit(*each, *unit, JobStatus::Lost);
        EXPECT_EQ(TakeUnit(*each, excluded), nullptr);
        EXPECT_NE(EndUnit(*each, *TakeUnit(*each, program.engines[2])), "");
        EXPECT_FALSE(each->WorkAvailable());
        EXPECT_EQ(each->PercentDone(), 100);
    }
}

TEST(PerEngine, AReloadedJobKnowsWhichEnginesWereDoneBeforeTheyWereExcluded)
{
    ProgramWithEngines program(FakeProgram::k_Master);
    const auto job = program.NewPerEngineJob();
    const Engine done = program.engines[0];
    for (const Engine& engine : {done, program.engines[1]})
        EndUnit(*job, *TakeUnit(*job, engine));
    job->SetParameter(p_ExcludeEngines, done.ID().ToString());

    const auto reloaded = Reloaded(*job);
    const Engine late = program.Join("Late");
    reloaded->SetParameter(p_EngineUpdated, late.ID().ToString());
    EXPECT_TRUE(reloaded->IsReadyToSendWork(late));
    reloaded->SetParameter(p_ExcludeEngines, "");
    EXPECT_FALSE(reloaded->IsReadyToSendWork(done));
}

TEST(PerEngine, AReloadedJobRunsOnAnEngineThatReplacesAFinishedOne)
{
    for (const bool isDeleted : {true, false}) {
        ProgramWithEngines program(FakeProgram::k_Master);
        const auto job = program.NewPerEngineJob();
        for (int i : {0, 1})
            EndUnit(*job, *TakeUnit(*job, program.engines[i]));
        Engine& leaving = program.engines[0];
        leaving.SetPools({});
        job->SetParameter(isDeleted ? p_EngineRemoved : p_EngineUpdated, leaving.ID().ToString());
        if (isDeleted)
            program.engines.erase(program.engines.begin());

        const auto reloaded = Reloaded(*job);
        EXPECT_EQ(reloaded->PercentDone(), job->PercentDone());
        const Engine late = program.Join("Late");
        reloaded->SetParameter(p_EngineUpdated, late.ID().ToString());
        EXPECT_TRUE(reloaded->IsReadyToSendWork(late)) << "deleted: " << isDeleted;
    }
}

TEST(PerEngine, ReadsWhichEnginesAreDoneFromBothKindsOfStatusBlocks)
{
    ProgramWithEngines program(FakeProgram::k_Client);
    const vector<Engine> all = program.engines;
    const auto written = program.NewPerEngineJob();
    for (int i : {0, 1})
        EndUnit(*written, *TakeUnit(*written, all[i]));
    const std::string done = Fields(all[0].ID(), all[1].ID());
    const std::string outstanding = Fields(all[2].ID());
    const std::string blocks[] = {
        StatusOf(*written),
        Fields('\1', '\0', static_cast<unsigned short>(41), false, 2u) + done + Fields(1u),
        Fields('\1', '\0', static_cast<unsigned short>(25), true, 1u) + outstanding + Fields(2u),
    };
    for (const std::string& block : blocks) {
        // The answer with the jobs can arrive before the engines.
        for (const size_t known : {0, 1, 2, 3}) {
            program.engines.assign(all.begin(), all.begin() + known);
            const auto job = program.NewPerEngineJob();
            ASSERT_TRUE(ReadStatus(*job, block));
            EXPECT_FLOAT_EQ(job->PercentDone(), 200.f / 3);

            program.engines = all;
            for (const Engine& engine : all) {
                job->SetParameter(p_EngineUpdated, engine.ID().ToString());
                EXPECT_FLOAT_EQ(job->PercentDone(), 200.f / 3);
            }
            EXPECT_EQ(TakeNames(*job, 100, all[0]) + TakeNames(*job, 100, all[1]), "");
            EXPECT_EQ(TakeNames(*job, 100, all[2]), "Job on C");
        }
    }
}

TEST(PerEngine, WaitsUntilTheOtherJobIsDoneWithOneEngine)
{
    ProgramWithEngines program(FakeProgram::k_Master);
    const auto job = program.NewPerEngineJob();
    const auto other = program.NewPerEngineJob();
    const auto unit = TakeUnit(*other, program.engines[2]);
    EXPECT_TRUE(job->GetDistributor().MustWaitForJob(*job, *other));
    EndUnit(*other, *unit);
    EXPECT_FALSE(job->GetDistributor().MustWaitForJob(*job, *other));
}

TEST(PerEngine, UnitsKeepTheirKindWhenTheRangeIsEdited)
{
    ProgramWithEngines program(FakeProgram::k_Master);
    const auto job = program.NewPerEngineJob();
    const auto onEngine = TakeUnit(*job, program.engines[0]);
    job->Set(p_Range, "0-1");
    const auto frame = TakeUnit(*job);
    EndUnit(*job, *onEngine);

    job->Set(p_Range, "");
    EXPECT_FALSE(job->GetDistributor().ChildJobStarted(*job, *frame, program.engines[1]));
    EndUnit(*job, *frame, JobStatus::Lost);
    job->Set(p_Range, "0-1");
    EXPECT_EQ(TakeNames(*job), "0000 0001");
}

TEST(PerEngine, SurvivesDamagedStatusBlocks)
{
    ProgramWithEngines program(FakeProgram::k_Client);
    const auto job = program.NewPerEngineJob();
    EndUnit(*job, *TakeUnit(*job, program.engines[0]));
    Mutate(StatusOf(*job), [&](const std::string& status) { ReadStatus(*job, status); }, 500);
}

}
}
