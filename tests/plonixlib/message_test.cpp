#include <gmock/gmock.h>
#include <plonix/archivemessages.h>
#include <plonix/clientmessages.h>
#include <plonix/dispatchmessages.h>
#include <plonix/enginemessages.h>
#include <plonix/events.h>
#include <plonix/filemessages.h>
#include <plonix/infomessages.h>
#include <plonix/machinemessages.h>
#include <plonix/messenger.h>
#include <plonix/poolmessages.h>
#include <plonix/productmessages.h>
#include <plonix/settingmessages.h>
#include <plonix/wire.h>
#include <plonix/workmessages.h>

#include <latch>
#include <thread>

#include "support/print.h"
#include "testjobs.h"
#include "wirebytes.h"

namespace test::wire {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsSupersetOf;
using testing::Not;
using testing::Pair;
using testing::StartsWith;

/// A program's own class on top of one of the library's.
class TestRelayMsg
    : public MessageType<TestRelayMsg, "11111111-0000-0000-0000-000000000001", JobParameterMsg> {
public:
    set<UID> m_Mirrors;
    std::atomic<int> m_Packs = 0;

protected:
    void Fields(Wire& wire) override
    {
        m_Packs += !wire.Reading();
        JobParameterMsg::Fields(wire);
        wire(m_Mirrors);
    }
};

class TestCountedMsg : public MessageType<TestCountedMsg, "11111111-0000-0000-0000-000000000002"> {
};

[[maybe_unused]] const bool s_TestMessagesRegistered =
    (MessageFactory::Register<TestRelayMsg>(), true);

Bytes JobBodyOf(const std::shared_ptr<Job>& job)
{
    return BodyOf(*JobMsg::Create(job));
}

// The frame

TEST(MessageFrame, HasTheExactHeaderWithANullSenderFromTheMaster)
{
    const auto frameFrom = [](const UID& sender) {
        return I64(k_NowMs) + Bytes("\0\0\x40\0", 4) + Id(sender)
            + "\xA5\xDA\x7E\xF2\x13\x69\x44\x56\xB3\x57\xF6\x9F\x29\xF6\x5C\xCB" + Id(k_A) + Id(k_B)
            + Bytes("\xF0\0\x1B\x40", 4);
    };
    const auto pack = [] {
        const auto message = ShutdownMsg::Create();
        message->SetMessageID(k_A);
        message->SetSyncID(k_B);
        return FrameOf(*message);
    };

    ASSERT_TRUE(Messenger::ClientID());
    EXPECT_EQ(pack(), frameFrom(Messenger::ClientID()));
    const FakeProgram master(FakeProgram::k_Master);
    EXPECT_EQ(pack(), frameFrom(UID::Null));
}

TEST(MessageFrame, SkipsWhatANewerSenderAppendsButRejectsAShortHeader)
{
    const Bytes ids = Id(k_A) + Id(DeletePoolMsg::TYPE()) + Id(k_B) + Id(k_C);
    const Bytes rest = I32(0x401C0000) + Id(k_A) + "a later field";
    const Bytes frame = I64(k_NowMs) + Block(7, 1, ids + "later") + rest;

    EXPECT_EQ(ReadFrameHeader(frame).sender, k_A);
    const auto message = DeletePoolMsg::From(ReadFrame(frame));
    EXPECT_EQ(message->MessageID(), k_B);
    EXPECT_EQ(message->SyncID(), k_C);
    EXPECT_EQ(message->m_ID, k_A);
    EXPECT_EQ(message->Position(), static_cast<int64>(frame.size()));
    EXPECT_FALSE(message->IsPacked());

    EXPECT_THROW(ReadFrameHeader(I64(k_NowMs) + Block(0, 0, ids.substr(1)) + rest), Exception);
}

TEST(MessageFrame, MovesTimesToOurClockFromThirtySecondsOfDifference)
{
    const auto received = [](int64 time, int64 clockAhead) {
        const Bytes body = Id(k_A) + I64(time) + Id(k_B) + Str("");
        return Receive<EngineHistoryElementMsg>(body, k_PlonixVersion, clockAhead)
            ->m_Time.TotalMilliseconds();
    };

    EXPECT_EQ(received(k_NowMs, 29'999), k_NowMs);
    EXPECT_EQ(received(k_NowMs, -29'999), k_NowMs);
    EXPECT_EQ(received(k_NowMs, 30'000), k_NowMs - 30'000);
    EXPECT_EQ(received(k_NowMs, -30'000), k_NowMs + 30'000);
    EXPECT_EQ(received(0, 30'000), 0);
}

TEST(MessageFrame, LeavesDurationsAndHistoriesOnTheSendersClock)
{
    const auto job = NewJob();
    const auto unit = NewUnit(*job);
    const auto fromAfar = []<class T>(const std::shared_ptr<T>& sent) {
        return Receive<T>(BodyOf(*sent), k_PlonixVersion, /*clockAhead=*/600'000);
    };

    const auto start = StartWorkMsg::Create(job);
    start->m_Work = unit;
    start->m_Delay = Time(2500);
    EXPECT_EQ(fromAfar(start)->m_Delay, Time(2500));

    const auto element = WorkHistoryElementMsg::Create();
    element->SetTime(k_Now);
    EXPECT_EQ(fromAfar(element)->At(), k_Now);

    const auto history = JobHistoryMsg::Create();
    history->m_History.Append(*job, *unit, k_A, {JobStatus::Assigned, k_Now});
    EXPECT_EQ(fromAfar(history)->m_History.FindWork(unit->ID()).AssignedTime(), k_Now);
}

// Packing

TEST(MessagePacking, HappensOnceHoweverManyThreadsSend)
{
    const auto message = TestRelayMsg::Create(k_A, "name", "value");
    message->m_Mirrors = {k_B};
    const Bytes body = Id(k_A) + Str("name") + Str("value") + I32(1) + Id(k_B);
    {
        std::latch ready(4);
        vector<std::jthread> senders;
        for (int i = 0; i < 4; i++) {
            senders.emplace_back([&] {
                ready.arrive_and_wait();
                EXPECT_EQ(BodyOf(*message), body);
            });
        }
    }

    message->m_Value = "too late";
    EXPECT_EQ(BodyOf(*message), body);
    EXPECT_EQ(message->m_Packs, 1);
    EXPECT_THAT(Receive<TestRelayMsg>(body)->m_Mirrors, ElementsAre(k_B));
}

TEST(MessagePacking, CanBeRetriedAfterAFailure)
{
    const auto message = StartWorkMsg::Create();
    EXPECT_EQ(message->DisplayAsString(), "StartWorkMsg\r\n\nNo Job\r\n\tNo Work");
    EXPECT_EQ(ErrorOf([&] { message->DoPack(); }), "20000003: No job to send");

    message->m_Job = NewJob();
    EXPECT_THROW(message->DoPack(), Exception) << "The unit is missing";
    EXPECT_FALSE(message->IsPacked());

    message->m_Work = NewUnit(*message->m_Job);
    EXPECT_EQ(Receive<StartWorkMsg>(BodyOf(*message))->m_Work->ID(), message->m_Work->ID());
}

TEST(MessagePacking, JobsAndProductsLargerThanABlockTravelWhole)
{
    const String large('x', 200'000);

    const auto start = StartWorkMsg::Create(NewJob({}, {{"Note", large}}));
    start->m_Work = NewUnit(*start->m_Job);
    const auto received = Receive<StartWorkMsg>(BodyOf(*start));
    EXPECT_TRUE(received->m_Job->Note() == large);
    EXPECT_EQ(received->m_Work->ID(), start->m_Work->ID());

    const auto product = NewProduct(large);
    const auto arrived = Receive<ProductMsg>(BodyOf(*ProductMsg::Create(product)))->m_Product;
    EXPECT_TRUE(arrived->Name() == large);
    EXPECT_EQ(arrived->GetParamCount(), product->GetParamCount());
}

TEST(MessagePacking, TheMasterSyncsMessagesAboutAUnitWithItsJob)
{
    struct Master : AppQueries {
        UID GetWorkParentID(const UID& id) const override { return id == k_A ? k_B : id; }
        Registration registration{*this};
    } master;

    const auto unit = NewJob();
    unit->SetID(k_A);
    const auto element = WorkHistoryElementMsg::Create();
    element->m_WorkID = k_A;

    const std::shared_ptr<Message> messages[] = {
        AssignedWorkMsg::Create(unit), FinishedWorkMsg::Create(k_A, 7),
        WorkParameterChangedMsg::Create(k_A, "Note", ""), element};
    for (const auto& message : messages)
        EXPECT_EQ(ReadFrameHeader(FrameOf(*message)).syncID, k_B) << message->TypeName();
}

// Unpacking

TEST(MessageUnpacking, ReadsOlderMasterInfo)
{
    const Bytes start = Str("master") + I64(1) + I32(2);
    const Bytes middle = Str("hello") + I32(3) + Id(k_A);
    const Bytes all = start + middle + I32(5) + I64(6);
    const struct {
        unsigned version;
        Bytes body;
        unsigned idleTimeout;
        int releaseDate;
    } cases[] = {
        {0x3FFFFFFF, start + I64(-1) + middle, 0, 0},
        {0x40000000, start + middle, 0, 0},
        {0x400E0082, all, 0, 0},
        {0x400E0083, all, 5, 0},
        {0x40130080, all, 5, 0},
        {0x40130081, all, 5, 6},
    };
    for (const auto& [version, body, idleTimeout, releaseDate] : cases) {
        SCOPED_TRACE(String().AppendHex(version));
        const auto info = Receive<MasterInfoMsg>(body, version);
        EXPECT_EQ(info->m_ID, k_A);
        EXPECT_EQ(info->m_IdleTimeout, idleTimeout);
        EXPECT_EQ(info->m_ReleaseDate, Time(releaseDate));
    }
}

TEST(MessageUnpacking, ReadsAFieldOnlyFromTheVersionThatAddedIt)
{
    EXPECT_FALSE(Receive<ClientDisconnectMsg>(I8(1), 0x400C01F0)->m_Sleeping);
    EXPECT_TRUE(Receive<ClientDisconnectMsg>(I8(1), 0x400C0201)->m_Sleeping);
    EXPECT_TRUE(Receive<ClientDisconnectMsg>(I8(1), 0x400D0001)->m_Sleeping);

    const Bytes stop = Id(k_A) + I32(8) + Str("why");
    EXPECT_EQ(Receive<StopAllWorkMsg>(stop, 0x400EFFFF)->m_Reason, "");
    EXPECT_EQ(Receive<StopAllWorkMsg>(stop, 0x400F0000)->m_Reason, "why");

    const Bytes element = Id(k_A) + Id(k_B) + I32(2) + I64(0) + Str("") + Id(k_C) + Str("Unit");
    EXPECT_EQ(Receive<WorkHistoryElementMsg>(element, 0x40100009)->m_JobID, UID::Null);
    EXPECT_EQ(Receive<WorkHistoryElementMsg>(element, 0x4010000A)->m_JobID, k_C);

    const Bytes started = JobBodyOf(NewJob({}, {{"Pool", k_C.ToString()}})) + Id(k_A);
    EXPECT_EQ(Receive<StartedWorkMsg>(started, 0x400E00F0)->m_PoolID, k_C);
    EXPECT_EQ(Receive<StartedWorkMsg>(started, 0x400F0102)->m_PoolID, k_C);
    EXPECT_EQ(Receive<StartedWorkMsg>(started + Id(k_B), 0x400F0003)->m_PoolID, k_B);
    EXPECT_EQ(Receive<StartedWorkMsg>(started + Id(k_B), 0x40100001)->m_PoolID, k_B);
}

TEST(MessageUnpacking, RefusesClientsThatCannotEncrypt)
{
    const auto connect = ClientConnectMsg::Create();
    connect->m_ID = k_A;
    const Bytes body = BodyOf(*connect);

    EXPECT_THAT(ErrorOf([&] { Receive<ClientConnectMsg>(body, 0x40170007); }),
                StartsWith("21000001"));
    EXPECT_EQ(Receive<ClientConnectMsg>(body, 0x40170008)->LogName(),
              "{" + k_A.ToString() + "} ''");
}

TEST(MessageUnpacking, MergesRepeatedKeysAndKeepsDefaults)
{
    EXPECT_THAT(Receive<PoolMsg>(I32(2) + Id(k_A) + Str("old") + Id(k_A) + Str("new"))->m_Pools,
                ElementsAre(Pair(k_A, "new")));
    EXPECT_THAT(Receive<StopPlonixOnNodeMsg>(I32(2) + Id(k_A) + Id(k_A))->m_Machines,
                ElementsAre(k_A));
    EXPECT_THAT(Receive<SetMasterOptionsMsg>(Str("") + I32(2) + Str("Key") + Str("1") + Str("KEY")
                                             + Str("2"))
                    ->m_Values,
                ElementsAre(Pair("Key", "2")));
    EXPECT_THAT(Receive<MasterDefaultStartupMsg>(I32(1) + I32(1) + I32(0))->m_Startup,
                ElementsAre(Pair(0, 1), Pair(1, 0)));
}

TEST(MessageUnpacking, DoesNotTranslateTheRootsOfPathTranslations)
{
    Path::SetAllTranslations({{{0, "Z:"}, {1, "/mnt"}}});
    const auto message =
        Receive<PathTranslationsMsg>(I32(1) + I32(99) + I32(1) + I32(0) + Str("Z:/a"));
    Path::RemoveAllTranslations();

    EXPECT_THAT(message->m_Translations, ElementsAre(ElementsAre(Pair(0, "Z:/a"))));
}

TEST(MessageUnpacking, StaysInsideBlocks)
{
    const Bytes archive = Id(k_A) + Str("Shot") + I64(0) + I64(9);
    EXPECT_EQ(Receive<ZjobsMsg>(Block(1, 0, archive + "later"))->m_Size, 9u);
    EXPECT_THROW(Receive<ZjobsMsg>(Block(0, 0, archive.substr(0, archive.size() - 1)) + "more"),
                 Exception);

    const Bytes requestWithoutFlag = Id(k_A) + Id(k_B) + I32(-1) + Str("") + I8(0);
    EXPECT_FALSE(Receive<FileRequestMsg>(Block(0, 0, requestWithoutFlag) + I8(1))->m_Follow);
}

TEST(MessageUnpacking, NeedsTheProductOfAJob)
{
    const auto job = NewJob();
    Bytes body = JobBodyOf(job);
    body.replace(body.find(Id(job->Type())), sizeof(UID), Id(k_A));
    EXPECT_THAT(ErrorOf([&] { Receive<JobMsg>(body); }), HasSubstr(k_A.ToString().c_str()));
}

TEST(MessageUnpacking, ListsTheUnitsOfUnknownProductsOfAnEngine)
{
    const auto connect = EngineConnectMsg::Create();
    const auto unknown = NewJob({}, {{"Note", String('x', 9000)}}), known = NewJob();
    connect->AddWork(unknown);
    connect->AddWork(known);
    Bytes body = BodyOf(*connect);
    body.replace(body.find(Id(unknown->Type())), sizeof(UID), Id(k_A));

    const auto received = Receive<EngineConnectMsg>(body);
    EXPECT_THAT(received->m_UnknownWork, ElementsAre(unknown->ID()));
    ASSERT_EQ(received->m_Work.size(), 1u);
    EXPECT_EQ(received->m_Work.front()->ID(), known->ID());
}

TEST(MessageUnpacking, RefusesAJobWhoseValuesHaveAnotherTypeOrNone)
{
    const auto job = NewJob({}, {{"Name", "Shot"}});
    const std::string type = job->Type().ToString().c_str();
    for (const std::string other :
         {"11111111-2222-3333-4444-555555555555", "????????????????????????????????????"}) {
        Bytes body = JobBodyOf(job);
        body.replace(body.rfind(type), type.size(), other);
        EXPECT_THAT(ErrorOf([&] { Receive<JobMsg>(body); }), HasSubstr(type)) << other;
    }

    Bytes body = JobBodyOf(job);
    body.replace(body.rfind("Type"), 4, "Typo");
    EXPECT_THROW(Receive<JobMsg>(body), Exception);
}

TEST(MessageUnpacking, ReusesAProvidedJobOfTheRightType)
{
    const auto sent = NewJob({}, {{"Name", "Shot"}});
    const Bytes body = JobBodyOf(sent);
    const auto unpackInto = [&](const std::shared_ptr<Job>& job) {
        BytesIn in(body);
        JobMsg::Create(job)->Unpack(in, k_PlonixVersion);
    };

    const auto provided = NewJob(sent->Type());
    unpackInto(provided);
    EXPECT_EQ(provided->Name(), "Shot");
    EXPECT_THAT(ErrorOf([&] { unpackInto(NewJob()); }),
                StartsWith("20000003: User provided Job type"));
}

// Content

TEST(MessageContent, DescriptionsMaskSecretsButBodiesCarryThem)
{
    const ParameterRow rows[] = {{.name = "License", .type = Parameter::Password}};
    const auto options = EngineOptionsMsg::Create();
    options->AddOptions(InstallProduct(rows), {{"License", "hunter2"}});
    Engine engine;
    engine.Set("Password", "hunter2");

    const std::shared_ptr<Message> messages[] = {
        options, EngineMsg::Create(engine), EngineConnectMsg::Create(engine),
        JobParameterMsg::Create(k_A, "password", "hunter2"),
        WorkParameterChangedMsg::Create(k_A, "License", "hunter2")};
    for (const auto& message : messages) {
        SCOPED_TRACE(message->TypeName());
        EXPECT_THAT(message->DisplayAsHTML().c_str(), Not(HasSubstr("hunter2")));
        EXPECT_THAT(message->DisplayAsString().c_str(), HasSubstr("**********"));
        EXPECT_THAT(BodyOf(*message), HasSubstr("hunter2"));
    }
}

TEST(MessageContent, EngineOptionsLeaveOutTheDefaultsOfAKnownProduct)
{
    const ParameterRow rows[] = {{.name = "Threads", .type = Parameter::Int, .defaultValue = "4"}};
    const OptionMap options{{"Threads", "4"}, {"Other", "x"}};

    const auto known = EngineOptionsMsg::Create();
    known->AddOptions(InstallProduct(rows), options);
    EXPECT_THAT(known->m_Options, ElementsAre(Pair("Other", "x")));

    const auto unknown = EngineOptionsMsg::Create();
    unknown->AddOptions(k_A, options);
    EXPECT_EQ(unknown->m_Options, options);
    EXPECT_EQ(unknown->m_ProductID, k_A);
}

TEST(MessageContent, SubscribingToAllAppendsToTheList)
{
    const auto message = NotifyOnEventMsg::Create();
    message->AddID(k_A);
    message->AddAll();

    const vector<UID>& ids = message->m_IDs;
    EXPECT_EQ(set<UID>(ids.begin(), ids.end()).size(), ids.size());
    EXPECT_THAT(ids,
                IsSupersetOf({k_A, ChangePoolEvt::TYPE(), ResetJobFailuresMsg::TYPE(),
                              WorkStartedEvt::TYPE()}));
}

// Handlers

TEST(MessageHandlers, ReceiveOnlyTheirOwnClass)
{
    struct Recorder : Receiver {
        void OnStop(const std::shared_ptr<StopWorkMsg>& message) { reasons += message->m_Reason; }
        String reasons;
    } recorder;
    const auto stop = StopWorkMsg::Create(k_A, 4, "one");
    const auto stopAll = StopAllWorkMsg::Create(k_A, 4, "all");
    EXPECT_FALSE(stop->CallHandlers());
    EXPECT_FALSE(stop->CallGlobalHandlers());

    StopWorkMsg::s_Signal.Connect(&recorder, &Recorder::OnStop);
    EXPECT_TRUE(stop->CallHandlers());
    EXPECT_FALSE(stopAll->CallHandlers());
    EXPECT_EQ(recorder.reasons, "one");

    std::shared_ptr<Message> global;
    Message::signal_GlobalHandlers.Connect(&recorder,
                                           [&](const auto& message) { global = message; });
    EXPECT_TRUE(stopAll->CallGlobalHandlers());
    EXPECT_EQ(global, stopAll);

    StopWorkMsg::s_Signal.Disconnect(&recorder);
    EXPECT_FALSE(stop->CallHandlers());
}

TEST(MessageHandlers, RunOnSeveralThreadsAtOnce)
{
    Receiver receiver;
    std::latch inClassHandler(2);
    std::latch inGlobalHandler(2);
    LogDumpMsg::s_Signal.Connect(&receiver, [&](const auto&) { inClassHandler.arrive_and_wait(); });
    Message::signal_GlobalHandlers.Connect(&receiver,
                                           [&](const auto&) { inGlobalHandler.arrive_and_wait(); });

    const auto dispatch = [] {
        const auto message = LogDumpMsg::Create();
        EXPECT_TRUE(message->CallHandlers());
        EXPECT_TRUE(message->CallGlobalHandlers());
    };
    const std::jthread other(dispatch);
    dispatch();
}

// The factory

TEST(MessageFactoryTest, RejectsUnknownTypes)
{
    EXPECT_EQ(ErrorOf([] { ReadFrame(FrameStart(k_A) + I32(k_PlonixVersion)); }),
              "21000002: MessageFactory could not find an allocator for type "
              "{0a000000-0000-0000-0000-0000000000a0}");
}

TEST(MessageFactoryTest, ReplacesAnAllocatorOnlyWhileNoMessageIsAlive)
{
    const UID& type = TestCountedMsg::TYPE();
    const MessageAllocator first = MessageAllocator::Of<TestCountedMsg>();
    const auto failing = [](const UID&) -> Message* { throw std::bad_alloc(); };
    MessageFactory::Register<TestCountedMsg>();

    auto alive = TestCountedMsg::Create();
    EXPECT_EQ(ErrorOf([&] { MessageFactory::SetAllocator(type, failing, first.deleter); }),
              "20000014: MessageFactory current allocator for type "
              "{11111111-0000-0000-0000-000000000002} currently in use with 1 outstanding");
    EXPECT_NO_THROW(TestCountedMsg::Create());

    alive.reset();
    EXPECT_EQ(MessageFactory::SetAllocator(type, failing, first.deleter).creator, first.creator);
    EXPECT_THROW(TestCountedMsg::Create(), std::bad_alloc);
    EXPECT_NO_THROW(MessageFactory::Register<TestCountedMsg>()) << "A failed creation was counted";
}

TEST(MessageFactoryTest, ReportsOutstandingAndTotalMessages)
{
    const auto counts = [] {
        char report[200] = {};
        FILE* out = fmemopen(report, sizeof report, "w");
        MessageFactory::ReportStatistics(out);
        fclose(out);
        std::pair<int, int> result;
        EXPECT_EQ(sscanf(report, "MessageFactory has %d outstanding of %d total", &result.first,
                         &result.second),
                  2);
        return result;
    };

    const auto [outstanding, total] = counts();
    const auto first = KeepAliveMsg::Create();
    const auto second = GetPoolsMsg::Create();
    KeepAliveMsg::Create();
    EXPECT_THAT(counts(), Pair(outstanding + 2, total + 3));
    EXPECT_NE(first->MessageID(), second->MessageID());
    EXPECT_EQ(first->GetName(), "KeepAliveMsg {" + first->MessageID().ToString() + "} buffer");
}

}
}
