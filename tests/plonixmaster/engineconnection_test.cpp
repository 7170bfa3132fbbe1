// Engines that connect, change, leave and return, and the periodic checks that deal with the rest.

#include <plonix/engineevents.h>
#include <plonix/machinemessages.h>
#include <plonix/processnames.h>
#include <plonix/workevents.h>

#include "handlers/engineconnection.h"
#include "lifecyclefarm.h"
#include "settings/settings.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

using EngineConnections = LifecycleTest;

TEST_F(EngineConnections, EngineIsAnsweredWithItsRecordAndAReachableInfoPeer)
{
    RemoteEngine other(farm, "Other");
    other.settings.SetInfoPeer(IPPeer("other", 4711));
    other.client = farm.host.AddClient("Other", k_EngineClient, other.ID());
    other.client->m_Address = IPAddress("localhost");
    other.client->m_ListenAddress = "tcp://other:5000";
    other.Send(EngineConnectMsg::Create(other.settings));

    const auto answers = farm.host.Take(other.client);
    ASSERT_THAT(answers, SizeIs(3));
    ASSERT_EQ(answers[0]->Type(), EngineMsg::TYPE());
    EXPECT_TRUE(EngineMsg::From(answers[0])->Online());
    EXPECT_EQ(EngineMsg::From(answers[0])->InfoPeer().PeerAsString(), "127.0.0.1:4711");
    EXPECT_EQ(EngineMsg::From(answers[0])->LastKnownIP().PeerAsString(), "127.0.0.1:5000");
    EXPECT_EQ(answers[1]->Type(), EngineOptionsMsg::TYPE()) << "the end of an empty list";
    EXPECT_EQ(answers[2]->Type(), KeepAliveMsg::TYPE());

    other.settings.SetInfoPeer(IPPeer("other", 4712));
    other.Send(EngineMsg::Create(other.settings));
    EXPECT_EQ(other.Record()->InfoPeer().PeerAsString(), "127.0.0.1:4712");
}

TEST_F(EngineConnections, EngineReceivesAllItsOptionsAndTheirEnd)
{
    const UID product(true);
    engine.Record()->SetTypeOptions(product, {{"Executable", "/opt/povray"}});
    engine.Disconnect();
    engine.Connect();

    const auto options = engine.Take<EngineOptionsMsg>();
    ASSERT_THAT(options, SizeIs(2));
    EXPECT_EQ(options[0]->m_ProductID, product);
    EXPECT_EQ(options[1]->m_ProductID, UID::Null);
    EXPECT_THAT(options[1]->m_Engines, IsEmpty()) << "older workers would store it";
}

TEST_F(EngineConnections, EngineGetsNoWorkBeforeItsSettings)
{
    engine.Disconnect();
    Submit(NewSequenceJob("1"));
    EngineConnectedEvt::AddHandler(&receiver,
                                   [&](Event&) { EXPECT_THAT(Dispatch(engine), IsEmpty()); });
    const auto connections = Count<EngineConnectedEvt>();
    engine.Connect();

    EXPECT_EQ(*connections, 1);
    EXPECT_THAT(engine.Take<EngineMsg>(), SizeIs(1));
    EXPECT_THAT(Dispatch(engine), SizeIs(1));
}

TEST_F(EngineConnections, UnitSurvivesReconnectionsAndIsCountedOnce)
{
    const UID job = Submit(NewSequenceJob("1", {{p_GPUs, "1"}, {p_Creator, "ann"}}));
    const Unit unit = Dispatch(engine).at(0); // its start report is lost
    engine.Disconnect();
    engine.Connect({unit});
    engine.Connect({unit});
    RunChecksAfter(1h);

    EXPECT_THAT(engine.TakeStops(), IsEmpty());
    EXPECT_EQ(StatusOf(job), JobStatus::InProgress);
    EXPECT_EQ(farm->work.OutstandingForCreator("ann"), 1u);
    EXPECT_THAT(engine.Record()->ReadyGPUs(), SizeIs(1));
    engine.Finish(unit);
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
    ExpectNothingBooked(engine);
}

TEST_F(EngineConnections, RestartedMasterAdoptsRunningUnitsBeforeTheEngineIsOnline)
{
    const UID pool(true);
    engine.Record()->SetPools({pool});
    const UID job = Submit(NewSequenceJob("1", {{p_GPUs, "1"}, {p_Pool, pool.ToString()}}));
    const Unit unit = RunUnit(engine);
    unit->SetStatus(JobStatus::InProgress);
    farm.Restart();
    WorkStartedEvt::AddHandler(&receiver,
                               [](WorkStartedEvt& event) { EXPECT_FALSE(event.engine.Online()); });
    engine.Connect({unit});

    EXPECT_TRUE(farm->work.Find(unit->ID()).value().started);
    EXPECT_EQ(farm->work.OutstandingOfPool(pool), 1u);
    EXPECT_THAT(engine.Record()->ReadyGPUs(), SizeIs(1));
    engine.Finish(unit);
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
}

TEST_F(EngineConnections, RestartedMasterCountsUnitsForThePoolOfTheirEngine)
{
    const UID pool(true);
    PlonixApp::GetOptions().SetValue(o_PoolExtInfo, pool.ToString(), String("Limit=1"));
    SetOption("IgnorePoolPriority", true);
    RemoteEngine included(farm, "Included");
    included.Connect();
    Submit(NewSequenceJob(
        "1-3", {{p_Pool, pool.ToString()}, {p_IncludeEngines, included.ID().ToString()}}));
    const Unit first = RunUnit(included);

    farm.Restart();
    included.Connect({first});
    engine.Connect();
    engine.Record()->SetPools({pool});
    const vector<Unit> second = Dispatch(engine);
    ASSERT_THAT(second, SizeIs(1)) << "the unit of the included engine counts";

    farm.Restart();
    engine.Record()->SetPools({});
    engine.Connect(second);
    RemoteEngine member(farm, "Member");
    member.Connect();
    member.Record()->SetPools({pool});
    EXPECT_THAT(Dispatch(member), IsEmpty())
        << "the unit of an engine that has left the pool counts";
}

TEST_F(EngineConnections, RestartedMasterLearnsWhereUnitsServeTheirOutput)
{
    const ParameterRow rows[] = {{.name = p_OutputPeer}};
    Submit(NewJob(InstallProduct<JobWith<SingleDistributor>>(rows)));
    const Unit unit = RunUnit(engine);
    farm.Restart();
    unit->Set(p_OutputPeer, "localhost:4711");
    engine.client = farm.host.AddClient("Engine", k_EngineClient, engine.ID());
    engine.client->m_Address = IPAddress("10.1.2.3");
    const auto report = EngineConnectMsg::Create(engine.settings);
    report->AddWork(unit);
    engine.Send(report);
    EXPECT_EQ(farm->work.Find(unit->ID()).value().unit->Get(p_OutputPeer), "10.1.2.3:4711");
}

TEST_F(EngineConnections, UnitThatWasRestartedElsewhereCannotAffectItsJob)
{
    const UID job = Submit(NewSequenceJob("1"));
    const Unit stale = RunUnit(engine);
    engine.Disconnect();
    RunChecksAfter(251s);
    RemoteEngine other(farm, "Other");
    other.Connect();
    const Unit current = RunUnit(other);

    for (const int status : {JobStatus::Restarted, JobStatus::Complete, JobStatus::Lost}) {
        engine.Connect({stale});
        EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::Restarted));
        engine.Finish(stale, status);
        EXPECT_EQ(StatusOf(job), JobStatus::InProgress);
        EXPECT_THAT(Dispatch(engine), IsEmpty());
    }
    EXPECT_EQ(Failures::JobFailureCount(job), 1u);
    other.Finish(current);
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
}

TEST_F(EngineConnections, UnitOfAnUnknownJobIsStopped)
{
    const Unit orphan = NewUnit(*NewSequenceJob("1", {{p_GPUs, "1"}}));
    engine.Connect({orphan});
    EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::Orphaned));
    engine.Connect({orphan});
    EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::Orphaned)) << "the first may be lost";
    RunChecksAfter(0s);
    EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::Orphaned));

    engine.Finish(orphan, JobStatus::Orphaned);
    ExpectNothingBooked(engine);
}

TEST_F(EngineConnections, UnitOfARemovedProductIsStoppedButItsEngineIsWelcome)
{
    const auto report = EngineConnectMsg::Create(engine.settings);
    report->m_UnknownWork = {UID(true)};
    OnEngineConnectMsg(*farm, report, engine.client);
    EXPECT_EQ(engine.Take<StopWorkMsg>().at(0)->m_ID, report->m_UnknownWork[0]);
    EXPECT_TRUE(engine.Record()->Online());
}

TEST_F(EngineConnections, UnitThatIsReportedWhileItEndsIsStoppedAndLeavesNothingBooked)
{
    const UID job = Submit(NewSequenceJob("1-2", {{p_GPUs, "1"}}));
    const Unit unit = RunUnit(engine);
    engine.Disconnect();
    // This event comes after the unit has left the engine's record, and before it leaves its job.
    WorkFinishedParameterEvt::AddHandler(&receiver, [&](auto&) { engine.Connect({unit}); });

    EndUnit(*farm, unit->ID(), JobStatus::Complete, AddHistory::Yes);
    EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::Restarted));
    EXPECT_EQ(StatusOf(job), JobStatus::Pending);
    ExpectNothingBooked(engine);
}

TEST_F(EngineConnections, UnreportedUnitIsAskedForAndEndsEvenWithoutAnAnswer)
{
    const UID job = Submit(NewSequenceJob("1", {{p_GPUs, "1"}}));
    RunUnit(engine);
    engine.Disconnect();
    engine.Connect();
    EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::Lost));

    engine.Disconnect();
    RunChecksAfter(251s);
    EXPECT_EQ(StatusOf(job), JobStatus::Pending);
    ExpectNothingBooked(engine);
}

TEST_F(EngineConnections, ACrashCountsAsOneFailureAndItsUnitsContinueAtOnce)
{
    PlonixApp::GetOptions().SetValue("Distribution", "MaxTotalJobFailures", 3);
    Submit(NewSequenceJob("1-4", {{p_CPUs, "1"}}));
    for (int crash = 0; crash < 3; ++crash) {
        const vector<Unit> units = Dispatch(engine);
        ASSERT_THAT(units, SizeIs(4));
        for (const Unit& unit : units)
            engine.Start(unit);
        engine.Disconnect();
        engine.Connect();
        for (const Unit& unit : units)
            engine.Finish(unit, JobStatus::Lost);
    }
    EXPECT_THAT(Dispatch(engine), IsEmpty());
}

TEST_F(EngineConnections, OnlyUnitsThatCannotHaveReachedALeavingEngineAreRequeuedAtOnce)
{
    struct Case {
        const char* reason;
        Duration sentBefore{};
        bool started = false;
        bool sleeping = false;
        bool connectionLost = false;
        bool requeued = false;
    };
    const Case cases[] = {
        {.reason = "stops", .sentBefore = 15s, .requeued = true},
        {.reason = "goes to sleep", .sleeping = true, .requeued = true},
        {.reason = "stops, but has the unit", .started = true},
        {.reason = "is silent", .connectionLost = true},
        {.reason = "has heard nothing from the master, and reconnects", .sentBefore = 21s},
    };
    for (const Case& is : cases) {
        SCOPED_TRACE(is.reason);
        const UID job = Submit(NewSequenceJob("1", {{p_GPUs, "1"}}));
        const Unit unit = Dispatch(engine).at(0);
        engine.Record()->DelPendingWork(unit->ID());
        engine.Record()->AddPendingWork(unit->ID(), SteadyClock::now() - is.sentBefore);
        if (is.started)
            engine.Start(unit);

        const auto goodbye = ClientDisconnectMsg::Create();
        goodbye->m_Sleeping = is.sleeping;
        goodbye->m_ConnectionLost = is.connectionLost;
        farm->handlers.Dispatch(goodbye, engine.client);
        RunChecksAfter(0s);
        EXPECT_EQ(!farm->work.Find(unit->ID()), is.requeued);

        engine.Connect(is.requeued ? vector<Unit>() : vector<Unit>{unit});
        engine.Finish(is.requeued ? RunUnit(engine) : unit);
        EXPECT_EQ(StatusOf(job), JobStatus::Complete);
        EXPECT_EQ(Failures::JobFailureCount(job), 0u);
        ExpectNothingBooked(engine);
    }
}

TEST_F(EngineConnections, EngineThatRestartsAtOnceIsNotAskedForUnitsThatItHasNotReceived)
{
    const UID job = Submit(NewSequenceJob("1"));
    Dispatch(engine);
    engine.Disconnect(Departure::Stopped);
    engine.Connect();
    EXPECT_THAT(engine.TakeStops(), IsEmpty());

    RunChecksAfter(0s);
    engine.Finish(RunUnit(engine));
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
    EXPECT_EQ(Failures::JobFailureCount(job), 0u);
}

TEST_F(EngineConnections, RepeatedConnectionEndsOnlyTheUnitsThatHadStarted)
{
    Submit(NewSequenceJob("1-2", {{p_CPUs, "2"}, {p_RAM, "-1"}}));
    const vector<Unit> units = Dispatch(engine);
    ASSERT_THAT(units, SizeIs(2));
    engine.Start(units[0]);

    engine.Connect();
    EXPECT_THAT(engine.Record()->GetRunningWork(), ElementsAre(units[1]->ID()));
}

TEST_F(EngineConnections, UnitThatWasSentOnAnOldConnectionEndsWithTheEnginesAnswer)
{
    for (const bool masterRestarts : {false, true}) {
        const UID job = Submit(NewSequenceJob("1"));
        const Unit unit = Dispatch(engine).at(0);
        if (masterRestarts) {
            farm.Restart();
            engine.Connect({unit});
        }
        engine.Connect();
        EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::Lost));
        EXPECT_THAT(Dispatch(engine), IsEmpty()) << "the engine may still have received it";

        engine.Finish(unit, JobStatus::Lost);
        EXPECT_EQ(StatusOf(job), JobStatus::Pending);
        ExpectNothingBooked(engine);
        SetParameter(job, p_Status, "8");
    }
}

TEST_F(EngineConnections, ReconnectionDoesNotRestartTheStartTimeout)
{
    Submit(NewSequenceJob("1"));
    const Unit unit = Dispatch(engine).at(0);
    engine.Record()->DelPendingWork(unit->ID());
    engine.Record()->AddPendingWork(unit->ID(), SteadyClock::now() - 400s);

    engine.Connect();
    RunChecksAfter(21s);
    ExpectNothingBooked(engine);
}

TEST_F(EngineConnections, UnitsThatWereSentOnTheNewConnectionNeedNotBeReported)
{
    Submit(NewSequenceJob("1-2", {{p_CPUs, "2"}, {p_RAM, "-1"}}));
    engine.client = farm.host.AddClient("Engine", k_EngineClient, engine.ID());
    engine.Start(Dispatch(engine).at(0));

    engine.Send(EngineConnectMsg::Create(engine.settings));
    EXPECT_THAT(engine.TakeStops(), IsEmpty());
    EXPECT_THAT(engine.Record()->GetRunningWork(), SizeIs(2));
}

TEST_F(EngineConnections, UnitThatIsBookedButNotYetSentSurvivesAReconnection)
{
    Submit(NewSequenceJob("1"));
    WorkAssignedEvt::AddHandler(&receiver, [&](WorkAssignedEvt&) {
        engine.Connect();
        RunChecksAfter(1h);
        EXPECT_THAT(engine.TakeStops(), IsEmpty());
    });
    EXPECT_THAT(Dispatch(engine), SizeIs(1));
}

TEST_F(EngineConnections, EngineHasNotReceivedAUnitThatWaitsForACommand)
{
    const UID job = Submit(NewSequenceJob("1"));
    WorkAssignedEvt::AddHandler(&receiver, [&](WorkAssignedEvt&) {
        RunChecksAfter(1h);
        EXPECT_THAT(farm->work.GetAll(), SizeIs(1)) << "the time to start it has not begun";
        engine.Disconnect(Departure::Stopped);
        engine.Connect();
        EXPECT_THAT(engine.TakeStops(), IsEmpty());
    });
    EXPECT_THAT(Dispatch(engine), IsEmpty());
    ExpectNothingBooked(engine);
    EXPECT_EQ(Failures::JobFailureCount(job), 0u);
}

TEST_F(EngineConnections, UnitIsRequeuedIfItsConnectionIsReplacedJustBeforeItIsSent)
{
    const UID job = Submit(NewSequenceJob("1"));
    WorkAssignedEvt::AddHandler(&receiver, [&](WorkAssignedEvt&) {
        farm.host.afterFind = [&] { farm.host.AddClient("Engine", k_EngineClient, engine.ID()); };
    });
    EXPECT_THAT(Dispatch(engine), IsEmpty());
    farm.host.afterFind = [] {};
    ExpectNothingBooked(engine);
    EXPECT_EQ(Failures::JobFailureCount(job), 0u);
}

TEST_F(EngineConnections, UnitIsNotSentOnANewConnectionThatIsNotYetAlive)
{
    Submit(NewSequenceJob("1"));
    WorkAssignedEvt::AddHandler(&receiver, [&](WorkAssignedEvt&) {
        engine.client = farm.host.AddClient("Engine", k_EngineClient, engine.ID());
        farm.host.clientsAlive = false;
    });
    EXPECT_THAT(Dispatch(engine), IsEmpty());
    ExpectNothingBooked(engine);
}

TEST_F(EngineConnections, UnitMovesToTheEngineThatReportsIt)
{
    Submit(NewSequenceJob("1", {{p_GPUs, "1"}}));
    const Unit unit = RunUnit(engine);
    engine.Disconnect();
    RemoteEngine other(farm, "Other");
    other.Connect({unit});

    RunChecksAfter(251s);
    EXPECT_THAT(other.Record()->GetRunningWork(), ElementsAre(unit->ID()));
    other.Finish(unit);
    ExpectNothingBooked(engine);
    ExpectNothingBooked(other);
}

TEST_F(EngineConnections, EngineThatIsRemovedWhileItConnectsIsAddedAgain)
{
    Submit(NewSequenceJob("1"));
    const Unit unit = RunUnit(engine);
    engine.Disconnect();
    bool removed = false;
    WorkStartedEvt::AddHandler(&receiver, [&](WorkStartedEvt&) {
        if (!std::exchange(removed, true))
            RemoveEngine(*farm, engine.ID());
    });

    engine.Connect({unit});
    ASSERT_TRUE(engine.Record());
    EXPECT_TRUE(engine.Record()->Online());
    EXPECT_THAT(engine.Record()->GetRunningWork(), ElementsAre(unit->ID()));
}

TEST_F(EngineConnections, EditFromAnOutdatedCopyKeepsTheStatusAndTheBookedGPUs)
{
    const auto edit = EngineMsg::Create(*engine.Record());
    edit->SetPriority(9);
    edit->SetStatus(Engine::k_Offline);
    Submit(NewSequenceJob("1", {{p_GPUs, "1"}}));
    RunUnit(engine);

    farm.Receive(user, edit);
    const auto notices = engine.Take<EngineMsg>();
    ASSERT_THAT(notices, SizeIs(1));
    EXPECT_EQ(notices[0]->Priority(), 9);
    EXPECT_TRUE(notices[0]->Online());
    EXPECT_THAT(notices[0]->ReadyGPUs(), SizeIs(1));
}

TEST_F(EngineConnections, OptionsThatEqualTheDefaultsAreNotKept)
{
    const UID product = NewSequenceJob("1")->Type();
    const auto setPacketSize = [&](const String& value) {
        const auto message = EngineOptionsMsg::Create();
        message->m_Engines = {UID(true), engine.ID()};
        message->m_ProductID = product;
        message->AddOption(p_PacketSize, value);
        farm.Receive(user, message);
    };

    engine.Take<EngineOptionsMsg>();
    setPacketSize("17");
    EXPECT_EQ(engine.Record()->TypeOptions()[product][p_PacketSize], "17");
    setPacketSize(JobFactory::GetTypeParameterInfo(product, p_PacketSize)->GetDefault());
    EXPECT_THAT(engine.Record()->TypeOptions(), IsEmpty());
    EXPECT_THAT(engine.Take<EngineOptionsMsg>(), SizeIs(2));
}

TEST_F(EngineConnections, PerEngineJobFollowsTheEnginesThatComeAndGo)
{
    const UID job = Submit(NewPerEngineJob());
    RemoteEngine late(farm, "Late");
    late.Connect();
    late.Disconnect();
    engine.Finish(RunUnit(engine));
    EXPECT_EQ(StatusOf(job), JobStatus::Pending);

    farm->watchers.AddWatch(EngineRemovedEvt::TYPE(), user);
    farm.Receive(user, RemoveEngineMsg::Create(UID::Null));
    EXPECT_THAT(farm.host.Take<RemoveEngineMsg>(user), SizeIs(1));
    EXPECT_TRUE(engine.Record());
    EXPECT_EQ(StatusOf(job), JobStatus::Complete);
}

TEST_F(EngineConnections, PerEngineJobEndsWhenTheLastEngineThatItWaitsForIsExcluded)
{
    RemoteEngine other(farm, "Other");
    other.Connect();
    const auto joinPool = [&](auto message, const UID& pool) {
        message->SetPools({pool});
        farm.Receive(user, message);
    };
    using Change = std::function<void(const UID& job, const UID& excludedPool)>;
    const std::pair<const char*, Change> changes[] = {
        {"parameter",
         [&](const UID& job, const UID&) {
             SetParameter(job, p_ExcludeEngines, other.ID().ToString());
         }},
        {"inherited pool",
         [&](const UID&, const UID& pool) {
             joinPool(DefaultEngineMsg::Create(CommonEngine::GetDefault()), pool);
         }},
        {"own pool",
         [&](const UID&, const UID& pool) { joinPool(EngineMsg::Create(*other.Record()), pool); }},
    };
    for (const auto& [name, exclude] : changes) {
        const UID pool(true);
        const auto everywhere = NewPerEngineJob();
        everywhere->SetParameter(p_ExcludeEngines, pool.ToString());
        const UID job = Submit(everywhere);
        engine.Finish(RunUnit(engine));
        const Unit lost = other.Take<StartWorkMsg>().at(0)->m_Work;
        other.Finish(lost, JobStatus::Lost);
        EXPECT_EQ(StatusOf(job), JobStatus::Pending) << name;

        exclude(job, pool);
        EXPECT_EQ(StatusOf(job), JobStatus::Complete) << name;
    }
}

using Housekeeping = LifecycleTest;

TEST_F(Housekeeping, LostWorkEndsAfterItsTimeoutEvenIfItsEngineWasRemoved)
{
    const UID job = Submit(NewSequenceJob("1"));
    RunUnit(engine);
    const TimePoint beforeLoss = SteadyClock::now();
    engine.Disconnect();
    RemoveEngine(*farm, engine.ID());

    PeriodicChecks(*farm, PeriodicChecks::IdleEngines::KeepAwake).CheckLostWork(beforeLoss + 250s);
    EXPECT_EQ(StatusOf(job), JobStatus::InProgress);
    RunChecksAfter(251s);
    EXPECT_EQ(StatusOf(job), JobStatus::Pending);
    EXPECT_THAT(farm->work.GetAll(), IsEmpty());
}

TEST_F(Housekeeping, WorkThatNeverStartsIsTakenBack)
{
    Submit(NewSequenceJob("1", {{p_GPUs, "1"}}));
    const Unit unit = Dispatch(engine).at(0);
    RunChecksAfter(200s);
    EXPECT_TRUE(farm->work.Find(unit->ID()));

    RunChecksAfter(421s);
    ExpectNothingBooked(engine);
    engine.Start(unit);
    EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::Orphaned));
    EXPECT_THAT(Dispatch(engine), SizeIs(1));
}

TEST_F(Housekeeping, OvertimeWorkIsStoppedOnce)
{
    const UID job = Submit(NewSequenceJob("1-2", {{p_OvertimeKill, "10"}}));
    const Unit earlier = NewUnit(*farm->jobs.Find(job));
    const Time now = Time::CurrentTime();
    HistoryMap& histories = farm->jobs.Histories();
    histories.PushHistoryElement(*earlier, engine.ID(), {JobStatus::InProgress, now - 1h});
    histories.PushHistoryElement(*earlier, engine.ID(), {JobStatus::Complete, now});
    RunUnit(engine);

    Moment late = Moment::Now() + 9h;
    late.date += 24h; // the clock was set forward
    PeriodicChecks(*farm, PeriodicChecks::IdleEngines::KeepAwake).Run(late);
    EXPECT_THAT(engine.TakeStops(), IsEmpty());
    RunChecksAfter(11h);
    RunChecksAfter(12h);
    EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::TimedOut));
}

class Overtime : public Housekeeping {
protected:
    /// Adds a try of one of the job's units to its history.
    void AddTry(const UID& job, const String& unitName, int status, Time runTime)
    {
        const Unit unit = NewUnit(*farm->jobs.Find(job));
        unit->SetName(unitName);
        for (const int each : {+JobStatus::InProgress, status})
            farm->jobs.Histories().PushHistoryElement(*unit, engine.ID(), {each, Time(1)}, runTime);
    }
};

TEST_F(Overtime, TheTimeOfAUnitIsLimitedByOtherTriesOfItsJob)
{
    using namespace JobStatus;
    const struct {
        const char* what;
        vector<std::tuple<String, int, Time>> tries; // without a name: of the running unit
        Duration limit;
    } k_Cases[] = {
        {"the average counts", {{"51-100", Complete, 1h}, {"101-150", Complete, 3h}}, 4h},
        {"a canceled try does not",
         {{"51-100", Complete, 1h}, {"101-150", PermanentlyCanceled, 9h}},
         2h},
        {"these had fewer frames", {{"51", Complete, 1h}, {"52-100", Complete, 4h}}, 10h},
        {"these had more frames", {{"51-250", Complete, 1h}}, 2h},
        {"it was stopped before", {{"51-100", Complete, 1h}, {"", TimedOut, 3h}}, 12h},
        {"the longest of these tries counts",
         {{"51-100", Complete, 1h}, {"", TimedOut, 3h}, {"", TimedOut, 2h}},
         12h},
        {"in another packet", {{"51-100", Complete, 1h}, {"41-60", TimedOut, 3h}}, 12h},
        {"others were stopped", {{"52-99", TimedOut, 3h}, {"51-100", Complete, 1h}}, 2h},
        {"none has completed since", {{"51-100", Complete, 1h}, {"52-99", TimedOut, 3h}}, 12h},
        {"the average has grown since", {{"", TimedOut, 1h}, {"51-100", Complete, 9h}}, 18h},
    };
    for (const auto& [what, tries, limit] : k_Cases) {
        SCOPED_TRACE(what);
        const UID job =
            Submit(NewSequenceJob("1-50", {{p_PacketSize, "50"}, {p_OvertimeKill, "2"}}));
        const Unit unit = RunUnit(engine);
        for (const auto& [name, status, runTime] : tries)
            AddTry(job, name.Empty() ? unit->Name() : name, status, runTime);

        RunChecksAfter(limit - 1min);
        EXPECT_THAT(engine.TakeStops(), IsEmpty());
        RunChecksAfter(limit + 1min);
        EXPECT_THAT(engine.TakeStops(), ElementsAre(TimedOut));
        engine.Finish(unit);
    }
}

TEST_F(Overtime, TheNumberOfAnEngineIsNotAFrame)
{
    engine.Disconnect();
    RemoteEngine numbered(farm, "render-50");
    numbered.Connect();
    const auto everywhere = NewPerEngineJob();
    everywhere->SetOvertimeKill(2);
    const UID job = Submit(everywhere);
    AddTry(job, "Everywhere on render-60", JobStatus::TimedOut, 3h);
    AddTry(job, "Everywhere on render-7", JobStatus::Complete, 1h);
    RunUnit(numbered);

    RunChecksAfter(2h + 1min);
    EXPECT_THAT(numbered.TakeStops(), ElementsAre(JobStatus::TimedOut));
}

TEST_F(Overtime, AllUnitsThatTakeTooLongAreStopped)
{
    const UID job = Submit(NewSequenceJob("1-2", {{p_OvertimeKill, "2"}}));
    AddTry(job, "3", JobStatus::Complete, 1min);
    RemoteEngine other(farm, "Other");
    other.Connect();
    RunUnit(engine);
    other.Start(other.Take<StartWorkMsg>().at(0)->m_Work);

    RunChecksAfter(1h);
    EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::TimedOut));
    EXPECT_THAT(other.TakeStops(), ElementsAre(JobStatus::TimedOut));
}

TEST_F(Overtime, AFrameThatIsStoppedTwiceComesAfterTheOthers)
{
    const UID job = Submit(NewSequenceJob("1-3", {{p_OvertimeKill, "2"}}));
    AddTry(job, "4", JobStatus::Complete, 1min);
    for (const Duration limit : {2min, 8min}) {
        const Unit unit = RunUnit(engine);
        EXPECT_EQ(unit->Get(p_SubRange), "1");
        RunChecksAfter(limit + 1min);
        AddTry(job, unit->Name(), JobStatus::TimedOut, limit);
        engine.Finish(unit, JobStatus::TimedOut);
    }

    engine.Disconnect();
    RemoteEngine other(farm, "Other");
    other.Connect();
    EXPECT_EQ(RunUnit(other)->Get(p_SubRange), "2");
}

TEST_F(Overtime, AStopDoesNotCountForTheLimitsOfTheMaster)
{
    using namespace JobStatus;
    const struct {
        const char* what;
        Duration runTime; // one minute is allowed
        int result;
        uint64 failures;
    } k_Cases[] = {
        {"stopped", 1h, TimedOut, 0},
        {"the worker has found its renderer idle", 1s, TimedOut, 1},
        {"it has failed before the stop arrived", 1h, Unsuccessful, 1},
        {"the worker has crashed before the stop arrived", 1h, Lost, 1},
    };
    for (const auto& [what, runTime, result, failures] : k_Cases) {
        SCOPED_TRACE(what);
        const UID job = Submit(NewSequenceJob("1", {{p_OvertimeKill, "1"}}));
        AddTry(job, "2", Complete, 1min);
        const Unit unit = RunUnit(engine);
        RunChecksAfter(runTime);
        engine.Finish(unit, result);

        EXPECT_EQ(farm->failureStreaks.Find(job).failures, failures);
        EXPECT_EQ(Failures::JobFailureCount(job), 1u) << "for the job's own limit";
        engine.Finish(RunUnit(engine));
        EXPECT_EQ(StatusOf(job), Complete);
    }
}

TEST_F(Overtime, AStopThatIsLostWithTheConnectionIsRepeated)
{
    const UID job = Submit(NewSequenceJob("1", {{p_OvertimeKill, "2"}}));
    AddTry(job, "2", JobStatus::Complete, 1min);
    const Unit unit = SDuplicateJob(*RunUnit(engine), /*copyDistributor=*/false);
    unit->SetStatus(JobStatus::InProgress);
    RunChecksAfter(1h);
    engine.Disconnect();
    engine.Connect({unit});
    EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::TimedOut));

    engine.Finish(unit, JobStatus::TimedOut);
    EXPECT_EQ(farm->failureStreaks.Find(job).failures, 0u);
}

TEST_F(Overtime, BeginsWithTheRendererIfTheWorkerReturnsBefore)
{
    AddTry(Submit(NewSequenceJob("1", {{p_OvertimeKill, "2"}})), "2", JobStatus::Complete, 1min);
    const Unit unit = SDuplicateJob(*Dispatch(engine).at(0), /*copyDistributor=*/false);
    engine.Disconnect();
    engine.Connect({unit});
    RunChecksAfter(1h);
    EXPECT_THAT(engine.TakeStops(), IsEmpty()) << "during the first work of the job";

    engine.Start(unit);
    RunChecksAfter(2h);
    EXPECT_THAT(engine.TakeStops(), ElementsAre(JobStatus::TimedOut));
}

TEST_F(Housekeeping, OvertimeIsMeasuredWithoutTheClock)
{
    const UID job = Submit(NewSequenceJob("1"));
    const Unit unit = RunUnit(engine);
    HistoryMap& histories = farm->jobs.Histories();
    // As if the clock had been set forward by a day since then.
    histories.PushHistoryElement(*unit, engine.ID(),
                                 {JobStatus::InProgress, Time::CurrentTime() - 24h});
    engine.Finish(unit);
    EXPECT_LT(histories.GetAverageWorkTime(job), Time(1h));
}

TEST_F(Housekeeping, FinishedJobsAreDeletedAfterTheirPeriod)
{
    SetOption("DeleteAfter", 1);
    const UID kept = Submit(NewSequenceJob("1", {{p_FinishDisposition, "0"}}));
    engine.Finish(RunUnit(engine));
    const UID complete = Submit(NewSequenceJob("1"));
    engine.Finish(RunUnit(engine));
    const UID canceled = Submit(NewSequenceJob("1"));
    SetParameter(canceled, p_Status, "8");
    const UID waiting = Submit(NewSequenceJob("1"));

    farm->watchers.AddWatch(canceled, user);
    farm.host.Take(user);
    RunChecksAfter(2h);
    EXPECT_THAT(farm.host.Take<JobParameterMsg>(user), SizeIs(1)) << "its finish time";
    EXPECT_FALSE(StatusOf(complete));
    EXPECT_TRUE(StatusOf(canceled)) << "without a finish time, its period has only begun";
    RunChecksAfter(4h);
    EXPECT_FALSE(StatusOf(canceled));
    EXPECT_TRUE(StatusOf(kept));
    EXPECT_TRUE(StatusOf(waiting));
}

TEST_F(Housekeeping, NoJobIsDeletedForItsAgeWithinAnHourAfterAChangeOfTheClock)
{
    SetOption("DeleteAfter", 1);
    const UID job = Submit(NewSequenceJob("1"));
    engine.Finish(RunUnit(engine));

    PeriodicChecks checks(*farm, PeriodicChecks::IdleEngines::KeepAwake);
    Moment now = Moment::Now();
    checks.Run(now);
    now.date += 24h;
    for (int i = 0; i < 6; ++i) {
        checks.Run(now += 10min);
        EXPECT_TRUE(StatusOf(job));
    }
    checks.Run(now += 10min);
    EXPECT_FALSE(StatusOf(job));
}

TEST_F(Housekeeping, IdleEnginesSleepInTheOrderOfTheirDeadlines)
{
    std::deque<RemoteEngine> sleepers;
    for (const unsigned int minutes : {300, 100, 200}) {
        sleepers.emplace_back(farm, "Sleeper").settings.SetIdleSleepTime(minutes);
        sleepers.back().Connect();
    }
    const auto orders = [&] {
        vector<size_t> counts;
        for (const RemoteEngine& sleeper : sleepers)
            counts.push_back(sleeper.Take<MachineMsg>().size());
        return counts;
    };

    PeriodicChecks(*farm, PeriodicChecks::IdleEngines::KeepAwake).Run(Moment::Now() + 24h);
    EXPECT_THAT(orders(), ElementsAre(0, 0, 0));
    RunChecksAfter(150min);
    EXPECT_THAT(orders(), ElementsAre(0, 1, 0));
    RunChecksAfter(24h);
    EXPECT_THAT(orders(), ElementsAre(0, 1, 1)) << "one engine must stay online";
}

TEST_F(Housekeeping, ChangedSleepTimeCountsFromWhenTheEngineBecameIdle)
{
    SetOption("MinOnlineEngines", 0);
    const auto changeSleepTime = [&](unsigned int minutes) {
        const auto change = EngineMsg::Create(*engine.Record());
        change->SetIdleSleepTime(minutes);
        farm.Receive(user, change);
    };
    changeSleepTime(45);
    RunChecksAfter(40min);
    EXPECT_THAT(engine.Take<MachineMsg>(), IsEmpty());
    changeSleepTime(30);
    RunChecksAfter(40min);
    EXPECT_THAT(engine.Take<MachineMsg>(), SizeIs(1));
    changeSleepTime(0);
    RunChecksAfter(24h);
    EXPECT_THAT(engine.Take<MachineMsg>(), IsEmpty());
}

}
}
