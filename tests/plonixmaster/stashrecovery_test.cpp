#include "mirror/join.h"
#include "mirrorstream.h"

namespace test {
namespace {

/// A mirror that was killed when it had received one of its two jobs, but not that job's history.
class KilledMirror : public testing::Test {
protected:
    KilledMirror()
    {
        for (const auto& job : {missing, resent}) {
            EXPECT_TRUE(farm->jobs.InsertNew(job));
            farm->jobs.Histories().PushHistoryElement(
                *NewUnit(*job), engine, {JobStatus::Complete, Time::CurrentTime(), ""});
        }
        Engine record;
        record.SetID(engine);
        farm->engines.Save(farm->engines.FindOrInsert(record).first);
        farm->pools.Insert(pool, "Pool");

        farm.Restart(Role::Mirror);
        farm.Receive(nullptr, MasterFlushCacheMsg::Create());
        resent->SetName("New name");
        farm.Receive(nullptr, MasterJobMsg::Create(resent));
        farm.Stop(); // without AbandonFullUpdate
    }

    void ExpectTheWholeFarm()
    {
        EXPECT_EQ(farm->jobs.FindJobName(missing->ID()), "Job");
        EXPECT_EQ(farm->jobs.FindJobName(resent->ID()), "New name");
        EXPECT_TRUE(farm->engines.Find(engine));
        EXPECT_TRUE(farm->pools.Has(pool));
        farm->jobs.Flush();
        for (const auto& job : {missing, resent})
            EXPECT_EQ(farm->jobs.Histories().GetFinishedWorkCount(job->ID()), 1u);
    }

    TestFarm farm;
    const std::shared_ptr<Job> missing = NewSequenceJob("1-2");
    const std::shared_ptr<Job> resent = NewSequenceJob("1-2");
    const UID engine{true};
    const UID pool{true};
};

TEST(MirrorUpdate, DoesNotSeemSynchronizedWhenItCannotBeSaved)
{
    TestFarm farm;
    farm.Restart(Role::Mirror);
    const auto join = [&](const std::shared_ptr<Job>& job) {
        const size_t before = Logged().size();
        farm.Receive(nullptr, MasterFlushCacheMsg::Create());
        farm.Receive(nullptr, MasterJobMsg::Create(job));
        farm.Receive(nullptr, MasterSynchronizedMsg::Create());
        return Logged().substr(before);
    };
    const auto isSynchronized = testing::HasSubstr("Mirror is synchronized");
    EXPECT_THAT(join(NewSequenceJob("1")), isSynchronized);

    // Not even root can replace a directory with a file.
    const auto unsaved = NewSequenceJob("1");
    const Path inTheWay = farm->database.FileOf(unsaved->ID(), ".job");
    inTheWay.MakeDir();
    EXPECT_THAT(join(unsaved), testing::Not(isSynchronized));
    File::Delete(inTheWay);
}

TEST_F(KilledMirror, RestoresItsDataWhenItBecomesThePrimary)
{
    farm.Start();
    ExpectTheWholeFarm();
}

TEST_F(KilledMirror, RestoresItsDataWhenTheNextUpdateFailsToo)
{
    farm.Start(Role::Mirror);
    farm.Receive(nullptr, MasterFlushCacheMsg::Create());
    AbandonFullUpdate(*farm);
    farm.Restart();
    ExpectTheWholeFarm();
}

TEST_F(KilledMirror, RestoresNothingAfterACompleteUpdate)
{
    farm.Start(Role::Mirror);
    farm.Receive(nullptr, MasterFlushCacheMsg::Create());
    farm.Receive(nullptr, MasterSynchronizedMsg::Create());
    farm.Restart();

    EXPECT_THAT(farm->jobs.GetAllJobs(), testing::IsEmpty());
    EXPECT_FALSE(farm->engines.Find(engine));
    EXPECT_FALSE(farm->pools.Has(pool));
}

}
}
