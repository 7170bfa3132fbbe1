#include "base/mastermessages.h"
#include "dispatchfixture.h"

namespace {

using namespace plonix;
using namespace std::chrono_literals;
using testing::IsEmpty;
using testing::SizeIs;

class WorkInProgress : public test::DispatchFixture {
protected:
    /// The counts by job, product, pool and creator.
    vector<uint64> Counts(const UID& engine) const
    {
        return {work.OutstandingOfJob(job->ID(), engine),
                work.OutstandingOfType(job->Type(), engine), work.OutstandingOfPool(pool, engine),
                work.OutstandingForCreator("ADA", engine)};
    }

    static auto AllAre(uint64 count) { return testing::Each(count); }

    Work& work = farm->work;
    const std::shared_ptr<Job> job = test::NewSequenceJob("1-9", {{p_Creator, "Ada"}});
    const std::shared_ptr<Job> unit = test::NewUnit(*job);
    const UID a{true}, b{true}, pool{true};
};

TEST_F(WorkInProgress, CountsUnitsAndOtherEngines)
{
    const auto second = test::NewUnit(*job);
    work.InsertWork(unit, "Job", a, pool);
    work.InsertWork(second, "Job", a, pool);
    EXPECT_THAT(Counts(UID::Null), AllAre(2));
    EXPECT_THAT(Counts(a), AllAre(0));
    EXPECT_THAT(Counts(b), AllAre(1));
    EXPECT_EQ(work.OutstandingWorkString(job->ID()), "Unit, Unit");

    unit->SetCreator("Somebody else");
    work.EraseWork(unit->ID(), now.steady);
    EXPECT_THAT(Counts(b), AllAre(1));
    work.EraseWork(second->ID(), now.steady);
    work.EraseWork(second->ID(), now.steady);
    EXPECT_THAT(Counts(UID::Null), AllAre(0));
    EXPECT_THAT(Counts(b), AllAre(0));
    EXPECT_EQ(work.OutstandingWorkString(job->ID()), "None");
}

TEST_F(WorkInProgress, AKnownUnitKeepsItsEntryAndMovesToTheNewEngine)
{
    EXPECT_TRUE(work.InsertWork(unit, "Job", a, pool));
    EXPECT_TRUE(work.WorkStarted(unit->ID(), now.steady));
    EXPECT_FALSE(work.InsertWork(SDuplicateJob(*unit, true), "Job", b, UID::Null));

    EXPECT_EQ(work.Find(unit->ID())->unit, unit);
    EXPECT_THAT(Counts(UID::Null), AllAre(1));
    EXPECT_THAT(Counts(a), AllAre(1));
    EXPECT_THAT(Counts(b), AllAre(0));
    EXPECT_EQ(work.EraseWork(unit->ID(), now.steady + 90s), Time(90s));
    EXPECT_THAT(Counts(a), AllAre(0));
}

TEST_F(WorkInProgress, AUnitEndsAndGoesOvertimeOnlyOnce)
{
    work.InsertWork(unit, "Job", a, pool);
    EXPECT_TRUE(work.MarkOvertime(unit->ID()));
    EXPECT_FALSE(work.MarkOvertime(unit->ID()));

    EXPECT_FALSE(work.IsEnding(unit->ID()));
    EXPECT_TRUE(work.BeginEnding(unit->ID()));
    work.InsertWork(unit, "Job", a, pool);
    EXPECT_FALSE(work.BeginEnding(unit->ID()));
    EXPECT_EQ(work.EraseWork(unit->ID(), now.steady), Time());
    EXPECT_TRUE(work.IsEnding(unit->ID()));
}

TEST_F(WorkInProgress, AMirrorRepeatsThePrimarysChanges)
{
    const auto first = AddEngine("first"), second = AddEngine("second");
    const Client mirror = farm.host.AddClient("Mirror", k_MasterClient);
    farm->masters.Join(mirror, [] {});
    farm.host.Take(mirror);

    unit->SetCPUs(3);
    work.InsertWork(unit, "Job", first->ID(), pool);
    work.InsertWork(unit, "Job", second->ID(), pool);
    work.WorkStarted(unit->ID(), now.steady - 1h);
    unit->SetStatus(JobStatus::InProgress);
    work.UpdateMirrorsWork(*unit);
    work.EraseWork(unit->ID(), now.steady);
    const auto updates = farm.host.Take<MasterDBUpdateMsg>(mirror);
    ASSERT_THAT(updates, SizeIs(5));

    farm->masters.Clear();
    farm->role = Role::Mirror;
    for (const auto& update : std::span(updates).first(4))
        farm.Receive(nullptr, update->m_Wrapped);
    const auto info = work.Find(unit->ID());
    ASSERT_TRUE(info);
    EXPECT_EQ(info->pool, pool);
    ASSERT_TRUE(info->started);
    EXPECT_LT(std::chrono::abs(now.steady - 1h - *info->started), 1min);
    EXPECT_EQ(info->unit->Status(), JobStatus::InProgress);
    EXPECT_EQ(first->GetLoad().cpus, 0);
    EXPECT_EQ(second->GetLoad().cpus, 3);

    farm.Receive(nullptr, updates.back()->m_Wrapped);
    EXPECT_THAT(work.GetAll(), IsEmpty());
    EXPECT_EQ(second->GetLoad().units, 0);
}

TEST_F(WorkInProgress, AMirrorWouldContinueWithUnusedSeeds)
{
    farm->role = Role::Mirror;
    unit->Set(p_WorkType, "1");
    for (const auto& [seed, highest] : {std::pair("0", "0"), {"7", "7"}, {"3", "7"}}) {
        unit->Set(p_Seed, seed);
        const auto started = StartedWorkMsg::Create();
        started->m_Job = unit;
        farm.Receive(nullptr, started);
        EXPECT_EQ(PlonixApp::GetOptions().GetValue(unit->Type().ToString(), p_NextSeed, ""),
                  highest);
    }
}

TEST_F(WorkInProgress, AMirrorAppliesChangedValuesAndIgnoresUnknownUnits)
{
    farm->role = Role::Mirror;
    const auto held = test::NewUnit(*farm->jobs.FindPublished(AddJob("j")));
    work.InsertWork(held, "j", AddEngine("e")->ID(), pool);

    for (const UID& id : {unit->ID(), held->ID()})
        farm.Receive(nullptr, MasterUpdateWorkParameterMsg::Create(id, p_Note, "half done"));
    farm.Receive(nullptr, MasterUpdateWorkMsg::Create(unit));
    farm.Receive(nullptr, MasterWorkStartedMsg::Create(unit->ID(), now.date));

    EXPECT_EQ(held->Note(), "half done");
    EXPECT_THAT(work.GetAll(), SizeIs(1));
}

}
