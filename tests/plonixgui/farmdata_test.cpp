#include <plonix/failures.h>
#include <plonix/poolmessages.h>
#include <plonix/settingmessages.h>

#include "clientfarm.h"
#include "farm/changefeed.h"
#include "farm/farmstatus.h"
#include "farm/historytimer.h"
#include "farm/mastersettings.h"
#include "farm/pools.h"
#include "farm/watcher.h"

using namespace plonix;
using namespace testing;

namespace {

using FarmData = test::ClientFarm;

TEST_F(FarmData, NewerValuesReachTheSameRecord)
{
    const auto info = AddJob({{p_Name, "shot"}});
    const auto newer = NewJob({{p_Name, "shot 2"}});
    newer->SetID(info->ID());
    Receive(JobMsg::Create(newer));
    SetParameter(info->ID(), p_Priority, "7");

    EXPECT_EQ(JobList::FindJobInfo(info->ID()), info);
    EXPECT_EQ(info->GetJob()->Name(), "shot 2");
    EXPECT_EQ(info->GetJob()->Priority(), 7);
}

TEST_F(FarmData, AJobThatRunsAgainIsNotFinished)
{
    const auto info = AddJob({{p_Status, "7"}});
    EXPECT_THAT(JobList::GetFinishedIDs(), ElementsAre(info->ID()));
    EXPECT_EQ(JobList::GetCounts().finished, 1u);

    SetParameter(info->ID(), p_Status, "0");
    EXPECT_THAT(JobList::GetFinishedIDs(), IsEmpty());
    EXPECT_EQ(JobList::GetCounts().finished, 0u);
}

TEST_F(FarmData, TheStatusOfAJobCountsItsRunningUnits)
{
    EndRefresh();
    const auto engine = AddEngine();
    const auto info = AddJob();
    EXPECT_EQ(info->Status(), "Queued");

    const auto unit = StartUnit(*info, *engine);
    StartUnit(*info, *engine);
    EXPECT_EQ(info->Status(), "2 Active");
    SetParameter(info->ID(), p_Status, "-1");
    EXPECT_EQ(info->Status(), "Paused: 2 Active");
    SetParameter(info->ID(), p_Status, "7");
    EXPECT_EQ(info->Status(), "Complete: 2 Active");

    Receive(FinishedWorkMsg::Create(unit->ID(), JobStatus::Complete));
    EXPECT_EQ(info->Status(), "Complete: 1 Active");
    Receive(DeleteJobMsg::Create(info->ID()));
    EXPECT_EQ(WorkList::GetCount(), 0u);
}

TEST_F(FarmData, AFailedUnitCountsAsFailureOfItsEngine)
{
    const auto engine = AddEngine();
    const auto info = AddJob();
    const auto good = StartUnit(*info, *engine);
    const auto bad = StartUnit(*info, *engine);
    Receive(FinishedWorkMsg::Create(good->ID(), JobStatus::Complete));
    EXPECT_EQ(engine->DisplayFailures(), "0 Failures");
    Receive(FinishedWorkMsg::Create(bad->ID(), JobStatus::Unsuccessful));
    EXPECT_EQ(engine->DisplayFailures(), "1 Failure (1 Job 1 Product)");
}

TEST_F(FarmData, UnitsTakeTheValuesThatTheyInherit)
{
    const auto engine = AddEngine();
    const auto info = AddJob();
    const UID unit = StartUnit(*info, *engine, "Frame 1")->ID();
    SetParameter(info->ID(), p_Priority, "77");
    SetParameter(info->ID(), p_Name, "other");

    const auto work = WorkList::FindWork(unit);
    EXPECT_EQ(work->work->Priority(), 77);
    EXPECT_EQ(work->Name(), "Frame 1");
}

TEST_F(FarmData, AUnitThatIsReportedAgainKeepsItsRecordAndStart)
{
    const auto engine = AddEngine();
    const auto info = AddJob();
    const auto unit = StartUnit(*info, *engine);
    const auto work = WorkList::FindWork(unit->ID());
    const Time start(2026, 1, 2, 3, 4, 5, 6);
    WorkList::SetStartTime(unit->ID(), start);

    const auto message = StartedWorkMsg::Create(unit);
    message->m_EngineID = engine->ID();
    Receive(message);
    EXPECT_EQ(WorkList::FindWork(unit->ID()), work);
    EXPECT_EQ(work->Elapsed(start + Time(1000)), Time(1000));
    EXPECT_EQ(WorkList::GetEngineCurrentCount(engine->ID()), 1u);
}

TEST_F(FarmData, ARefreshKeepsWhatStillExistsAndRemovesTheRest)
{
    EndRefresh();
    const auto engine = AddEngine("kept");
    const auto lostEngine = AddEngine("lost");
    const auto job = AddJob({{p_Name, "kept"}});
    const auto lostJob = AddJob({{p_Name, "lost"}});
    const auto unit = StartUnit(*job, *engine);
    const auto lostUnit = StartUnit(*job, *engine);
    EngineList::SetOptions(engine->ID(), UID(/*generate=*/true), {{"Threads", "4"}});

    Refresh::OnDisconnected();
    Refresh::OnConnected();
    EXPECT_EQ(JobList::GetCounts().total, 2u) << "still shown until the answer has ended";

    Receive(StartEngineInfoMsg::Create());
    Receive(EngineMsg::Create(*engine));
    Receive(EndEngineInfoMsg::Create());
    Receive(StartJobInfoMsg::Create());
    Receive(JobMsg::Create(job->GetJob()));
    const auto started = StartedWorkMsg::Create(unit);
    started->m_EngineID = engine->ID();
    Receive(started);
    Receive(EndJobInfoMsg::Create());

    EXPECT_EQ(EngineList::FindEngine(engine->ID()), engine);
    EXPECT_THAT(engine->Options(), IsEmpty()) << "they have been reset";
    EXPECT_EQ(EngineList::FindEngine(lostEngine->ID()), nullptr);
    EXPECT_EQ(JobList::FindJobInfo(job->ID()), job);
    EXPECT_EQ(JobList::FindJobInfo(lostJob->ID()), nullptr);
    EXPECT_NE(WorkList::FindWork(unit->ID()), nullptr);
    EXPECT_EQ(WorkList::FindWork(lostUnit->ID()), nullptr);
    EXPECT_FALSE(IsRefreshing());
}

TEST_F(FarmData, TheAnswerAboutOneJobDoesNotEndARefresh)
{
    EndRefresh();
    const auto job = AddJob();
    RequestJob(job->ID());
    RefreshData();

    Receive(StartJobInfoMsg::Create());
    Receive(EndJobInfoMsg::Create());
    EXPECT_EQ(JobList::FindJobInfo(job->ID()), job);
    Receive(StartJobInfoMsg::Create());
    Receive(EndJobInfoMsg::Create());
    EXPECT_EQ(JobList::FindJobInfo(job->ID()), nullptr);
}

TEST_F(FarmData, NothingIsRequestedOnceTheConnectionIsLost)
{
    const auto job = AddJob();
    const auto engine = AddEngine();
    DiscardSent();
    MessengerDisconnectedEvt().Trigger(); // the GUI thread has not noticed yet
    RequestJob(job->ID());
    engine->RequestHistory();
    EXPECT_THAT(TakeAllSent(), IsEmpty());
}

TEST_F(FarmData, AChangeOfAnUnknownJobRequestsItUnlessARefreshWillReportIt)
{
    DiscardSent();
    SetParameter(UID(true), p_Priority, "7");
    EXPECT_THAT(TakeSent<GetJobInfoMsg>(), IsEmpty());
    EndRefresh();
    SetParameter(UID(true), p_Priority, "7");
    EXPECT_THAT(TakeSent<GetJobInfoMsg>(), SizeIs(1));
}

TEST_F(FarmData, SettingsThatTheMasterNoLongerReportsAreGone)
{
    const auto restrict = [](const map<String, bool>& restrictions) {
        const auto message = SetMasterRestrictionsMsg::Create();
        message->m_Restrictions = restrictions;
        Receive(message);
    };
    const auto pools = PoolMsg::Create();
    const UID pool(true);
    pools->m_Pools = {{pool, "GPU"}};
    Receive(pools);
    restrict({{"VNC", true}, {"Edit Engine", true}});
    EndRefresh();

    // A change lists only what has changed.
    restrict({{"VNC", false}});
    EXPECT_FALSE(IsRestricted("VNC"));
    EXPECT_FALSE(IsRestricted("edit engine"));
    EXPECT_TRUE(IsRestricted("Edit Engine"));
    SetAdministratorMode(true);
    EXPECT_FALSE(IsRestricted("Edit Engine"));
    SetAdministratorMode(false);
    EXPECT_EQ(GetPoolName(pool), "GPU");

    RefreshData();
    EXPECT_TRUE(IsRestricted("Edit Engine"));
    EndRefresh();
    EXPECT_FALSE(IsRestricted("Edit Engine"));
    EXPECT_EQ(GetPoolName(pool), pool.ToString());
}

TEST_F(FarmData, EnginesLoseSettingsThatBecomeTheDefault)
{
    constexpr ParameterRow rows[] = {{.name = "Path"}};
    const UID product = test::InstallProduct(rows);
    const auto engine = AddEngine();
    engine->SetPriority(70);
    EngineList::SetOptions(engine->ID(), product, {{"Path", "/opt"}});

    const auto options = DefaultEngineOptionsMsg::Create();
    options->m_ProductID = product;
    options->m_Options = {{"Path", "/opt"}};
    Receive(options);
    for (const signed char priority : {70, 50}) {
        const auto defaults = DefaultEngineMsg::Create();
        defaults->SetPriority(priority);
        Receive(defaults);
    }
    EXPECT_EQ(engine->Priority(), 50);
    EXPECT_THAT(engine->Options().at(product), IsEmpty());
    PlonixObject::Erase(k_DefaultEngineID);
}

TEST_F(FarmData, UsersMayBeLimitedToTheirOwnJobs)
{
    const auto own = NewJob({{p_Creator, GetCreator()}});
    const auto other = NewJob({{p_Creator, GetCreator() + "x"}});
    EXPECT_TRUE(MayChangeJob(*other));

    const auto message = SetMasterRestrictionsMsg::Create();
    message->m_Restrictions = {{"My Jobs Only", true}};
    Receive(message);
    EXPECT_TRUE(MayChangeJob(*own));
    EXPECT_FALSE(MayChangeJob(*other));
}

TEST_F(FarmData, TheNullPoolIsNamedAfterTheMastersOption)
{
    EXPECT_EQ(GetPoolName(UID::Null), "Whole System");
    const auto message = SetMasterOptionsMsg::Create();
    message->m_Section = "Distribution";
    message->m_Values = {{"usewholesystem", "no"}};
    Receive(message);
    EXPECT_EQ(GetPoolName(UID::Null), "None");
    const auto engine = AddEngine("node-07");
    EXPECT_EQ(GetPoolName(engine->ID()), "node-07");
}

// Submissions

TEST_F(FarmData, AJobThatTheMasterLacksIsSentAgain)
{
    const auto lost = NewJob();
    const auto arrived = NewJob();
    SubmitJob(lost);
    SubmitJob(arrived);
    Refresh::OnDisconnected();
    Refresh::OnConnected();
    DiscardSent();

    Receive(StartEngineInfoMsg::Create());
    Receive(EndEngineInfoMsg::Create());
    Receive(StartJobInfoMsg::Create());
    Receive(JobMsg::Create(arrived));
    Receive(EndJobInfoMsg::Create());
    const auto sent = TakeSent<JobMsg>();
    ASSERT_THAT(sent, SizeIs(1));
    EXPECT_EQ(sent[0]->m_Job->ID(), lost->ID());

    // The master has refused it, so later refreshes do not repeat it.
    RefreshData();
    EndRefresh();
    EXPECT_THAT(TakeSent<JobMsg>(), IsEmpty());
}

TEST_F(FarmData, LostJobsAreSentAgainInTheirOrder)
{
    vector<UID> ids;
    for (char last = '9'; last > '0'; last--)
        ids.emplace_back(String("00000000-0000-0000-0000-00000000000") + last);
    for (const UID& id : ids) {
        const auto job = NewJob();
        job->SetID(id);
        SubmitJob(job);
    }
    Refresh::OnDisconnected();
    Refresh::OnConnected();
    DiscardSent();
    EndRefresh();
    vector<UID> sent;
    for (const std::shared_ptr<JobMsg>& message : TakeSent<JobMsg>())
        sent.push_back(message->m_Job->ID());
    EXPECT_EQ(sent, ids);
}

TEST_F(FarmData, AJobIsKeptIfTheNextConnectionBreaksTooEarlyToReportIt)
{
    const auto lost = NewJob();
    SubmitJob(lost);
    const auto now = Submissions::Clock::now();
    Refresh::OnDisconnected(now);
    Refresh::OnConnected();
    Refresh::OnDisconnected(now + std::chrono::hours(1));
    Refresh::OnConnected();
    DiscardSent();
    EndRefresh();
    EXPECT_THAT(TakeSent<JobMsg>(), SizeIs(1));
}

TEST(Submissions, RefusedJobsAreForgotten)
{
    SubmitJob(test::NewJob());
    const auto now = Submissions::Clock::now();
    Submissions::OnDisconnected(now);
    EXPECT_EQ(Submissions::Count(), 1u);
    Submissions::OnDisconnected(now + std::chrono::hours(1));
    EXPECT_EQ(Submissions::Count(), 0u);
}

// Histories

class Histories : public test::ClientFarm {
protected:
    Histories()
    {
        EndRefresh();
        DiscardSent();
    }

    /// Returns how many histories the client has requested since the last call.
    int TakeRequests()
    {
        return static_cast<int>(std::ranges::count_if(
            TakeSent<GetJobInfoMsg>(), [](auto& request) { return request->m_History; }));
    }

    static void SendElement(const UID& job, const UID& work)
    {
        const auto message = WorkHistoryElementMsg::Create();
        message->m_Name = "Frame 1";
        message->m_JobID = job;
        message->m_WorkID = work;
        message->SetStatus(JobStatus::InProgress);
        message->SetTime(Time::CurrentTime());
        Receive(message);
    }

    static void SendHistory(const UID& job)
    {
        const auto message = JobHistoryMsg::Create();
        message->m_JobID = job;
        Receive(message);
    }
};

TEST_F(Histories, AreFetchedOnlyForDisplays)
{
    const auto job = AddJob({{p_Status, "7"}});
    SendElement(job->ID(), UID(true));
    EXPECT_TRUE(job->History().Empty());
    EXPECT_EQ(TakeRequests(), 0);

    const UID work(true);
    {
        const HistoryHold first(job);
        const HistoryHold second(job);
        EXPECT_EQ(TakeRequests(), 1);
        SendHistory(job->ID());
        SendElement(job->ID(), work);
        EXPECT_EQ(job->History().size(), 1u);
        EXPECT_THAT(job->GetHistoryLog().changedWork, ElementsAre(work));
    }

    // The next display finds it if it comes soon.
    HistoryTimer::OnTimer(Time::CurrentTime());
    EXPECT_FALSE(job->History().Empty());
    HistoryTimer::OnTimer(Time::CurrentTime() + std::chrono::minutes(1));
    EXPECT_TRUE(job->History().Empty());
    const HistoryHold later(job);
    EXPECT_EQ(TakeRequests(), 1);
}

TEST_F(Histories, StayWhileTheyAreHeldOrTheJobRuns)
{
    const Time later = Time::CurrentTime() + std::chrono::hours(1);
    const auto held = AddJob({{p_Status, "7"}});
    const auto running = AddJob();
    const HistoryHold hold(held);
    {
        const HistoryHold brief(running);
    }
    for (const auto& job : {held, running}) {
        SendHistory(job->ID());
        SendElement(job->ID(), UID(true));
        HistoryTimer::OnTimer(later);
        EXPECT_FALSE(job->History().Empty());
    }
}

TEST_F(Histories, AreFetchedAgainAfterAReconnection)
{
    const auto job = AddJob();
    const HistoryHold hold(job);
    Refresh::OnDisconnected();
    Refresh::OnConnected();
    DiscardSent();
    Receive(StartEngineInfoMsg::Create());
    Receive(EndEngineInfoMsg::Create());
    Receive(StartJobInfoMsg::Create());
    Receive(JobMsg::Create(job->GetJob()));
    Receive(EndJobInfoMsg::Create());
    EXPECT_EQ(TakeRequests(), 1);
}

TEST_F(Histories, AreFetchedAgainForWindowsThatWereOpenWhileTheFarmWasCleared)
{
    const auto job = AddJob();
    const HistoryHold hold(job);
    job->GetJob()->SetStatus(JobStatus::Complete);
    JobList::RefreshJob(job->ID());
    const auto reported = SDuplicateJob(*job->GetJob(), /*copyDistributor=*/false);
    reported->SetName("Renamed");

    Refresh::OnDisconnected();
    ClearFarmData();
    EXPECT_EQ(JobList::FindJobInfo(job->ID()), nullptr);
    Refresh::OnConnected();
    DiscardSent();
    Receive(JobMsg::Create(reported));
    EndRefresh();
    EXPECT_EQ(JobList::FindJobInfo(job->ID()), job);
    EXPECT_EQ(job->GetJob()->Name(), "Renamed");
    EXPECT_EQ(JobList::GetCounts().finished, 1);
    EXPECT_EQ(TakeRequests(), 1);
}

// Changes

TEST_F(FarmData, ListsLearnOfEveryRecordThatAChangeAffects)
{
    const auto engine = AddEngine();
    const auto job = AddJob();
    const auto other = AddJob();
    const auto unit = StartUnit(*job, *engine);
    const auto sibling = StartUnit(*job, *engine);

    ChangeFeed::Subscription jobs(JobList::Changes());
    ChangeFeed::Subscription engines(EngineList::Changes());
    ChangeFeed::Subscription work(WorkList::Changes());
    Receive(FinishedWorkMsg::Create(unit->ID(), JobStatus::Complete));
    EXPECT_THAT(jobs.Take().ids, ElementsAre(job->ID()));
    EXPECT_THAT(engines.Take().ids, ElementsAre(engine->ID()));
    const ChangeFeed::Changes changes = work.Take();
    EXPECT_THAT(changes.ids, Contains(unit->ID()));
    EXPECT_THAT(changes.dependents, ElementsAre(sibling->ID()));
    EXPECT_TRUE(jobs.Empty());

    Receive(PoolMsg::Create());
    EXPECT_TRUE(jobs.Empty()) << "no pool has changed";
    const auto pools = PoolMsg::Create();
    pools->m_Pools = {{UID(true), "GPU"}};
    Receive(pools);
    EXPECT_TRUE(jobs.Take().all);
}

TEST_F(FarmData, ChangesForAHiddenListNeedLittleMemory)
{
    ChangeFeed feed;
    ChangeFeed::Subscription list(feed);
    for (int i = 0; i < 100'000; i++)
        feed.Mark(UID(/*generate=*/true));
    const ChangeFeed::Changes changes = list.Take();
    EXPECT_TRUE(changes.all);
    EXPECT_THAT(changes.ids, IsEmpty());
    EXPECT_TRUE(list.Empty());
}

struct CountingWatcher : JobWatcher {
    void OnUpdate() override { updates++; }
    bool IsVisible() const override { return visible; }
    int updates = 0;
    bool visible = true;
};

TEST_F(FarmData, WatchersUpdateOnceForAllChangesOfTheirJob)
{
    const auto job = AddJob();
    const auto other = AddJob();
    CountingWatcher watcher;
    EXPECT_TRUE(watcher.SetTo(job));
    EXPECT_FALSE(watcher.SetTo(job));
    JobWatcher::UpdateMarked();
    EXPECT_EQ(watcher.updates, 1);

    SetParameter(other->ID(), p_Priority, "1");
    JobWatcher::UpdateMarked();
    EXPECT_EQ(watcher.updates, 1);
    SetParameter(job->ID(), p_Priority, "1");
    SetParameter(job->ID(), p_Priority, "2");
    JobWatcher::UpdateMarked();
    JobWatcher::UpdateMarked();
    EXPECT_EQ(watcher.updates, 2);

    watcher.visible = false;
    SetParameter(job->ID(), p_Priority, "3");
    JobWatcher::UpdateMarked();
    EXPECT_EQ(watcher.updates, 2);
    watcher.visible = true;
    JobWatcher::UpdateMarked();
    EXPECT_EQ(watcher.updates, 3);
}

TEST_F(FarmData, TheStatusBarCountsEverything)
{
    const auto engine = AddEngine();
    AddEngine();
    const auto job = AddJob();
    AddJob({{p_Status, "7"}});
    AddJob();
    StartUnit(*job, *engine);

    EXPECT_TRUE(FarmStatus::Update());
    EXPECT_FALSE(FarmStatus::Update());
    EXPECT_EQ(FarmStatus::GetText(),
              "2 Engines (2 Available, 1 Active)   |   "
              "3 Jobs (1 Active, 1 Finished)   |   1 Work");

    ClearFarmData(); // in engine mode
    EXPECT_FALSE(FarmStatus::Update());
    EXPECT_EQ(FarmStatus::GetText(), "");
}

TEST_F(FarmData, TheStatusOfAnEngineNamesItsStateAndWorkers)
{
    const Time now = Time::CurrentTime();
    const auto engine = AddEngine();
    EXPECT_EQ(engine->StatusString(now), "Enabled");
    const auto job = AddJob();
    StartUnit(*job, *engine);
    EXPECT_EQ(engine->StatusString(now), "1 Worker");
    StartUnit(*job, *engine);
    engine->SetEnabled(false);
    EXPECT_EQ(engine->StatusString(now), "Disabled: 2 Workers");
    WorkList::RemoveEngine(engine->ID());
    EXPECT_EQ(engine->StatusString(now), "Disabled");
    engine->SetStatus(Engine::k_Asleep);
    EXPECT_EQ(engine->StatusString(now), "Asleep");
    engine->SetStatus(Engine::k_Offline);
    EXPECT_EQ(engine->StatusString(now), "Offline");
}

TEST_F(FarmData, RestrictedHoursAreDescribed)
{
    const auto engine = AddEngine();
    engine->RestrictCores(4);
    engine->RestrictDays(0b0111110);
    engine->RestrictTimes(Time(0, 9, 0, 0, 1), Time(0, 18, 0, 0, 1));
    EXPECT_EQ(engine->Restrictions(), "");
    engine->Restrict(true);
    EXPECT_EQ(engine->Restrictions(), "4 cores:  -MTWTF-  09:00 - 18:00");
}

}
