#include <gmock/gmock.h>
#include <plonix/events.h>

#include <atomic>
#include <thread>

#include "support/print.h"
#include "testjobs.h"

namespace {

using namespace plonix;
using testing::ElementsAre;

struct EventIdentity {
    const char* name;
    UID type;
    const char* expectedName;
    const char* expectedType;
};

template <class T>
constexpr EventIdentity Identity(const char* name, const char* type)
{
    return {T::TypeName(), T::TYPE(), name, type};
}

constexpr EventIdentity k_EventIdentities[] = {
    Identity<PlonixAppStartupEvt>("PlonixAppStartupEvt", "b167ab1f-3783-4144-b248-79d235bc26cf"),
    Identity<PlonixAppCleanupEvt>("PlonixAppCleanupEvt", "983630c7-1c8f-4e62-a6a5-f8b560d9bf7b"),
    Identity<PlonixClientAppStartupEvt>("PlonixClientAppStartupEvt",
                                        "b4b17ef2-6913-437a-a401-aa890d0940b1"),
    Identity<PlonixClientAppCleanupEvt>("PlonixClientAppCleanupEvt",
                                        "395e6c22-5d45-4def-b774-3696f93990c9"),
    Identity<MessengerStartedEvt>("MessengerStartedEvt", "d8934b5c-05ed-4ccc-b7b9-c85145b4bcef"),
    Identity<MessengerConnectedEvt>("MessengerConnectedEvt",
                                    "a4ee22da-da97-4af7-a70d-a76ff42aa65e"),
    Identity<MessengerDisconnectedEvt>("MessengerDisconnectedEvt",
                                       "0b1d0054-f2ab-4e50-bd9c-ecee73306d4f"),
    Identity<MessengerStoppedEvt>("MessengerStoppedEvt", "0bb1f66a-9942-4316-9a8c-0eba8b444d7e"),
    Identity<MessageReceivedEvt>("MessageReceivedEvt", "a724887d-4d19-45f0-815c-2943bfa7966d"),
    Identity<PrimaryMasterStartupEvt>("PrimaryMasterStartupEvt",
                                      "c1fc6fd4-12c0-4b5b-848c-d952ff30d830"),
    Identity<PrimaryMasterCleanupEvt>("PrimaryMasterCleanupEvt",
                                      "421712d4-3385-47bb-8fa5-a99c62a4f053"),
    Identity<InfoServerStartedEvt>("InfoServerStartedEvt", "6db7b424-944a-40a3-ac44-016d31d2baa3"),
    Identity<ShutdownRequestedEvt>("ShutdownRequestedEvt", "290aa556-794b-4289-b051-6d79d48d0929"),
    Identity<MachineCommandEvt>("MachineCommandEvt", "da9df7d4-6504-4a56-9cdc-bada90bd921c"),
    Identity<ClientConnectedEvt>("ClientConnectedEvt", "d0f47791-611f-41ac-a959-007cd05ce43d"),
    Identity<ClientDisconnectedEvt>("ClientDisconnectedEvt",
                                    "3319794f-d7f2-4b36-a04c-7ddab971e2af"),
    Identity<NewJobEvt>("NewJobEvt", "1961d34e-be71-4aa4-b035-a6e79c732220"),
    Identity<JobUpdatedEvt>("JobUpdatedEvt", "ffe97f57-0694-4513-b6d8-5314a5a3c878"),
    Identity<FinishedJobEvt>("FinishedJobEvt", "df3a2fb0-4648-4a75-8e9a-d3f4cee01269"),
    Identity<DeletingJobEvt>("DeletingJobEvt", "deff6ce6-9424-40da-aef0-0610b4ad5bc0"),
    Identity<JobArchivedEvt>("JobArchivedEvt", "a27b13e9-e63a-4dbd-84fa-edc334166de2"),
    Identity<ValidateJobEvt>("ValidateJobEvt", "9eaa9745-e321-4fd7-ab64-b83ba5ae9497"),
    Identity<CheckJobForWorkEvt>("CheckJobForWorkEvt", "b2bf4386-7a86-4185-b7bb-b77f626aa073"),
    Identity<JobParameterChangedEvt>("JobParameterChangedEvt",
                                     "25fe70f6-6067-4a0a-a057-b7c558b20c7e"),
    Identity<WorkAssignedEvt>("WorkAssignedEvt", "c58e7f67-627c-4bce-8148-ce57ae658b79"),
    Identity<FirstWorkEvt>("FirstWorkEvt", "f34cf004-500a-40eb-ae1f-671c1c09550b"),
    Identity<WorkStartedEvt>("WorkStartedEvt", "eb724cfe-d4c5-4681-b7b0-7e9aff61df22"),
    Identity<WorkPostExecuteEvt>("WorkPostExecuteEvt", "69515ec5-e489-4eb1-b689-ecc6c633810e"),
    Identity<WorkPostExecuteSuccessfulEvt>("WorkPostExecuteSuccessfulEvt",
                                           "e1088e40-898b-449c-b0e3-55e6040d5260"),
    Identity<WorkPostExecuteUnsuccessfulEvt>("WorkPostExecuteUnsuccessfulEvt",
                                             "35520077-be78-42bc-aaa4-84660d20a2c0"),
    Identity<WorkFinishedEvt>("WorkFinishedEvt", "443aa705-cd36-48f7-afdd-7a2316c12a1c"),
    Identity<WorkFinishedSuccessfulEvt>("WorkFinishedSuccessfulEvt",
                                        "678bb342-5952-4417-9221-72c2c9723e94"),
    Identity<WorkFinishedUnsuccessfulEvt>("WorkFinishedUnsuccessfulEvt",
                                          "dcde1648-688a-4a83-9c94-e5875783a225"),
    Identity<WorkParameterChangedEvt>("WorkParameterChangedEvt",
                                      "9512f1ba-0919-4577-b1fe-15c1085ab579"),
    Identity<WorkFinishedParameterEvt>("WorkFinishedParameterEvt",
                                       "8b9f798a-5781-47fb-bfff-ebad7c6c5501"),
    Identity<WorkHistoryAddedEvt>("WorkHistoryAddedEvt", "b27e66b2-78d4-456b-899a-fe3abeb5a859"),
    Identity<EngineConnectedEvt>("EngineConnectedEvt", "a2662962-2ba3-4aab-9bab-2793543c411c"),
    Identity<EngineDisconnectedEvt>("EngineDisconnectedEvt",
                                    "f37279fa-58a1-4a51-a6a3-f12b1b1cccf8"),
    Identity<EngineUpdatedEvt>("EngineUpdatedEvt", "6e7ab5dc-81eb-4d60-a198-6c6bb9ce09b3"),
    Identity<EngineRemovedEvt>("EngineRemovedEvt", "4983554f-69fc-4e6b-95bb-35714bea9b4e"),
    Identity<EngineOptionUpdatedEvt>("EngineOptionUpdatedEvt",
                                     "7876f602-cb0a-4fa8-a4bb-38c0ce85467d"),
    Identity<EngineDefaultChangedEvt>("EngineDefaultChangedEvt",
                                      "8c49b214-23df-4a73-b6be-cece271676ad"),
    Identity<EngineDefaultOptionChangedEvt>("EngineDefaultOptionChangedEvt",
                                            "3b827101-9b76-4b4b-ba84-90f42fd69672"),
    Identity<InstallDefaultProductsEvt>("InstallDefaultProductsEvt",
                                        "966092f5-51d2-4c95-9719-7736b3846c51"),
    Identity<CreateDefaultProductEvt>("CreateDefaultProductEvt",
                                      "26f28dc5-1073-4109-8ae4-0dd1656270b6"),
    Identity<ProductInstalledEvt>("ProductInstalledEvt", "406acff7-8734-4835-aaec-e8400f5d2dea"),
    Identity<ProductRemovedEvt>("ProductRemovedEvt", "8a60a17f-86cf-4124-b0e9-1b3393a98b05"),
    Identity<OptionChangedEvt>("OptionChangedEvt", "dba42b8a-446a-48d3-a4f9-df5de2af9ebf"),
    Identity<RestrictionChangedEvt>("RestrictionChangedEvt",
                                    "d49b524f-5ffc-483f-8862-87c381042667"),
    Identity<TypeLimitChangedEvt>("TypeLimitChangedEvt", "9366475e-1438-4272-bac4-e189cf5ba143"),
    Identity<ChangePoolEvt>("ChangePoolEvt", "84cf2dbc-fc33-4fff-95c8-679be47d47da"),
    Identity<DeletePoolEvt>("DeletePoolEvt", "fc80da7f-2a72-490f-9c72-b48428ffeab9"),
    Identity<FileReceivingEvt>("FileReceivingEvt", "aece246e-ecaa-4574-af36-1f322fd07d1f"),
    Identity<FileReceivedEvt>("FileReceivedEvt", "f9607a22-7914-4d09-b0cb-c546a63c2f90"),
};

TEST(EventCatalogue, HasTheNamesAndTypeIDsOfTheProtocol)
{
    for (const EventIdentity& event : k_EventIdentities) {
        EXPECT_STREQ(event.name, event.expectedName);
        EXPECT_EQ(event.type.ToString(), event.expectedType) << event.name;
    }
}

// Dispatch

struct TestEvt : EventType<TestEvt, "11111111-0000-0000-0000-000000000003"> {
    String calls;
};

/// Appends its name to the event, and then runs `then`.
struct NamedHandler : Receiver {
    explicit NamedHandler(const char* name) : name(name) { Connect(); }
    void Connect() { TestEvt::AddHandler(this, &NamedHandler::OnEvent); }

    void OnEvent(TestEvt& event)
    {
        event.calls += name;
        if (const auto action = std::exchange(then, nullptr))
            action();
    }

    const char* name;
    std::function<void()> then;
};

String TriggerTestEvent()
{
    TestEvt event;
    event.Trigger();
    return event.calls;
}

TEST(EventDispatch, CallsEachConnectionInOrder)
{
    EXPECT_EQ(TriggerTestEvent(), "");
    {
        NamedHandler a("a"), b("b");
        a.Connect();
        EXPECT_EQ(TriggerTestEvent(), "aba");

        TestEvt::DelHandler(&a);
        EXPECT_EQ(TriggerTestEvent(), "ba");
    }
    EXPECT_EQ(TriggerTestEvent(), "");
}

TEST(EventDispatch, ChangesDuringATriggerApplyToTheNextOne)
{
    NamedHandler a("a"), b("b");
    std::optional<NamedHandler> c;
    String nested;
    a.then = [&] {
        TestEvt::DelHandler(&b);
        c.emplace("c");
        nested = TriggerTestEvent();
    };

    EXPECT_EQ(TriggerTestEvent(), "ab");
    EXPECT_EQ(nested, "ac");
}

TEST(EventDispatch, SkipsAReceiverThatAnEarlierHandlerDestroyed)
{
    NamedHandler a("a");
    auto b = std::make_unique<NamedHandler>("b");
    a.then = [&] { b.reset(); };

    EXPECT_EQ(TriggerTestEvent(), "a");
}

TEST(EventDispatch, AnExceptionEndsOnlyThisTrigger)
{
    NamedHandler a("a"), b("b");
    a.then = [] { throw std::runtime_error("handler"); };

    TestEvt event;
    EXPECT_THROW(event.Trigger(), std::runtime_error);
    EXPECT_EQ(event.calls, "a");
    EXPECT_EQ(TriggerTestEvent(), "ab");
}

TEST(EventDispatch, NoHandlerRunsAfterDisconnectAll)
{
    std::atomic<bool> stop = false;
    const auto triggerUntilStopped = [&] {
        while (!stop)
            TriggerTestEvent();
    };
    const std::jthread first(triggerUntilStopped), second(triggerUntilStopped);

    for (int round = 0; round < 200; round++) {
        std::atomic<int> running = 0;
        std::atomic<bool> called = false;
        Receiver receiver;
        TestEvt::AddHandler(&receiver, [&](TestEvt&) {
            ++running;
            called = true;
            called.notify_one();
            std::this_thread::yield();
            --running;
        });
        called.wait(false);
        receiver.DisconnectAll();
        EXPECT_EQ(running, 0);
    }
    stop = true;
}

// Follow-up events

class FollowUpEvents : public testing::Test, public Receiver {
protected:
    FollowUpEvents()
    {
        Record<JobUpdatedEvt, EngineUpdatedEvt, WorkFinishedEvt, WorkFinishedSuccessfulEvt,
               WorkFinishedUnsuccessfulEvt, WorkPostExecuteSuccessfulEvt,
               WorkPostExecuteUnsuccessfulEvt>();
        m_Engine.SetID(UID(/*generate=*/true));
        m_Engine.SetName("node1");
    }

    /// Returns the events that were triggered from the start to the end of a `T`.
    template <class T>
    vector<String> Run(const std::function<void(T&)>& prepare = [](T&) {})
    {
        {
            T event;
            event.job = m_Job;
            event.work = m_Unit;
            event.engine = m_Engine;
            prepare(event);
            event.Trigger();
        }
        return std::exchange(m_Triggered, {});
    }

    static void ModifyBoth(WorkEvent& event) { event.jobModified = event.engineModified = true; }

    const std::shared_ptr<Job> m_Job = test::NewJob();
    std::shared_ptr<Job> m_Unit = test::NewUnit(*m_Job);
    Engine m_Engine;
    vector<String> m_Triggered;

private:
    template <class... Events>
    void Record()
    {
        (Events::AddHandler(this, [this](Events&) { m_Triggered.push_back(Events::TypeName()); }),
         ...);
    }
};

TEST_F(FollowUpEvents, TheStatusOfTheUnitChoosesTheResult)
{
    const set<int> unsuccessful = {4, 5, 6, 8, 9, 10, 11, 12, 13, 14};
    for (int status = -2; status <= 15; status++) {
        SCOPED_TRACE(status);
        m_Unit->SetStatus(status);
        const String result = unsuccessful.contains(status) ? "UnsuccessfulEvt" : "SuccessfulEvt";
        EXPECT_THAT(Run<WorkFinishedEvt>(),
                    ElementsAre("WorkFinishedEvt", "WorkFinished" + result));
        EXPECT_THAT(Run<WorkPostExecuteEvt>(), ElementsAre("WorkPostExecute" + result));
    }
}

TEST_F(FollowUpEvents, TheJobClassDecidesWhatFailed)
{
    struct AlwaysFailed : test::TestJob {
        bool IsFailed(int) const override { return true; }
    };
    m_Unit = test::NewJob(test::InstallProduct<AlwaysFailed>(), {{"Status", "7"}});

    EXPECT_THAT(Run<WorkPostExecuteEvt>(), ElementsAre("WorkPostExecuteUnsuccessfulEvt"));
}

TEST_F(FollowUpEvents, UpdatesFollowTheEventAndItsResult)
{
    EXPECT_THAT(Run<WorkFinishedEvt>(ModifyBoth),
                ElementsAre("WorkFinishedEvt", "JobUpdatedEvt", "EngineUpdatedEvt",
                            "WorkFinishedSuccessfulEvt", "JobUpdatedEvt", "EngineUpdatedEvt"));

    WorkFinishedSuccessfulEvt::AddHandler(this, [&](WorkFinishedSuccessfulEvt& event) {
        EXPECT_EQ(event.job, m_Job);
        EXPECT_EQ(event.work, m_Unit);
        EXPECT_EQ(event.engine.Name(), "node1");
        event.engineModified = true;
    });
    EXPECT_THAT(Run<WorkFinishedEvt>(),
                ElementsAre("WorkFinishedEvt", "WorkFinishedSuccessfulEvt", "EngineUpdatedEvt"));
}

TEST_F(FollowUpEvents, EarlierStagesAnnounceWhatWasModified)
{
    JobUpdatedEvt::AddHandler(this, [&](JobUpdatedEvt& event) { EXPECT_EQ(event.job, m_Job); });
    EngineUpdatedEvt::AddHandler(
        this, [&](Engine& engine) { EXPECT_EQ(engine.ToString(), m_Engine.ToString()); });

    const auto both = ElementsAre("JobUpdatedEvt", "EngineUpdatedEvt");
    EXPECT_THAT(Run<WorkAssignedEvt>(ModifyBoth), both);
    EXPECT_THAT(Run<FirstWorkEvt>(ModifyBoth), both);
    EXPECT_THAT(Run<WorkStartedEvt>(ModifyBoth), both);
    EXPECT_THAT(Run<WorkStartedEvt>(), ElementsAre());

    for (const bool modified : {false, true}) {
        EngineOptionUpdatedEvt event;
        event.Clone(m_Engine);
        event.engineModified = modified;
    }
    EXPECT_THAT(m_Triggered, ElementsAre("EngineUpdatedEvt"));
}

TEST_F(FollowUpEvents, AMissingJobOrUnitSkipsItsFollowUp)
{
    const auto empty = [](WorkEvent& event) {
        event.jobModified = true;
        event.job = event.work = nullptr;
    };
    EXPECT_THAT(Run<WorkFinishedEvt>(empty), ElementsAre("WorkFinishedEvt"));
}

TEST_F(FollowUpEvents, AThrowingHandlerDoesNotStopTheChain)
{
    JobUpdatedEvt::AddHandler(this, [](Event&) { throw std::runtime_error("handler"); });
    EngineUpdatedEvt::AddHandler(this, [](Event&) { throw 1; });
    WorkPostExecuteSuccessfulEvt::AddHandler(this,
                                             [](Event&) { throw std::runtime_error("handler"); });

    EXPECT_THAT(Run<WorkPostExecuteEvt>(ModifyBoth),
                ElementsAre("JobUpdatedEvt", "EngineUpdatedEvt", "WorkPostExecuteSuccessfulEvt",
                            "JobUpdatedEvt", "EngineUpdatedEvt"));
}

}
