#pragma once

#include <plonix/enginemessages.h>
#include <plonix/genericdistributor.h>
#include <plonix/singledistributor.h>
#include <plonix/workmessages.h>

#include "lifecycle/lifecycle.h"
#include "periodicchecks.h"
#include "testfarm.h"

/// The messages with which engines and users drive a farm.
namespace test {

using Unit = std::shared_ptr<Job>;

/// Returns a job that runs as one unit.
inline std::shared_ptr<Job> NewSingleJob(OptionMap values = {})
{
    static const UID type = InstallProduct<JobWith<SingleDistributor>>({}, "Single");
    values.insert({p_Name, "Single"});
    return NewJob(type, values);
}

/// Returns a job that runs once on each engine.
inline std::shared_ptr<Job> NewPerEngineJob()
{
    static const UID type = [] {
        const auto product = NewProduct<JobWith<GenericDistributor>>("Per Engine");
        SequenceDistributor::FillProduct(*product);
        JobFactory::InstallProduct(product);
        return product->GetType();
    }();
    return NewJob(type, {{p_Name, "Everywhere"}, {p_Range, ""}});
}

/// An engine as the master sees it: it sends what it is told to. Use it on one thread.
class RemoteEngine {
public:
    RemoteEngine(TestFarm& farm, const String& name) : m_Farm(farm)
    {
        settings.SetID(UID(true));
        settings.SetName(name);
        settings.SetMaxCores(4);
        settings.SetRAM(8000);
        settings.Set(p_UseGPUs, "2");
    }

    UID ID() const { return settings.ID(); }
    std::shared_ptr<ClientEngine> Record() const { return m_Farm->engines.Find(ID()); }

    void Connect(const vector<Unit>& running = {})
    {
        client = m_Farm.host.AddClient(settings.Name(), k_EngineClient, ID());
        const auto message = EngineConnectMsg::Create(settings);
        for (const Unit& unit : running)
            message->AddWork(unit);
        Send(message);
    }

    /// Messages that are still on their way are lost.
    void Disconnect(Departure departure = Departure::ConnectionLost)
    {
        m_Farm.host.RemoveClient(client);
        m_Farm->watchers.RemoveClient(client);
        EngineDisconnected(*m_Farm, Record(), departure);
        m_Farm.host.Take(client);
    }

    void Send(const std::shared_ptr<Message>& message) const { m_Farm.Receive(client, message); }

    void Start(const Unit& unit, int status = JobStatus::InProgress) const
    {
        Send(ProcessingWorkMsg::Create(unit->ID(), status));
    }

    void Finish(const Unit& unit, int status = JobStatus::Complete) const
    {
        Send(FinishedWorkMsg::Create(unit->ID(), status));
    }

    /// Discards the messages of other types.
    template <class Msg>
    vector<std::shared_ptr<Msg>> Take() const
    {
        return m_Farm.host.Take<Msg>(client);
    }

    /// Returns the statuses of the stop orders that have arrived.
    vector<int> TakeStops() const
    {
        vector<int> statuses;
        for (const auto& stop : Take<StopWorkMsg>())
            statuses.push_back(stop->m_Status);
        return statuses;
    }

    Engine settings;
    Client client;

private:
    TestFarm& m_Farm;
};

/// A primary with a user and one connected engine. By default a unit occupies a whole engine.
class LifecycleTest : public testing::Test {
protected:
    LifecycleTest() { engine.Connect(); }
    ~LifecycleTest() override { receiver.DisconnectAll(); }

    UID Submit(const std::shared_ptr<Job>& job)
    {
        farm.Receive(user, JobMsg::Create(job));
        return job->ID();
    }

    void SetParameter(const UID& job, const String& name, const String& value)
    {
        farm.Receive(user, JobParameterMsg::Create(job, name, value));
    }

    void Delete(const UID& job, bool immediately)
    {
        const auto message = DeleteJobMsg::Create(job);
        message->m_Immediately = immediately;
        farm.Receive(user, message);
    }

    /// Runs a dispatch pass, and returns the units that the engine has received.
    vector<Unit> Dispatch(const RemoteEngine& to)
    {
        farm->dispatcher.ProcessJobs(Moment::Now());
        vector<Unit> units;
        for (const auto& message : to.Take<StartWorkMsg>())
            units.push_back(message->m_Work);
        return units;
    }

    /// Dispatches one unit, and starts it. Throws if there is none.
    Unit RunUnit(const RemoteEngine& on)
    {
        const Unit unit = Dispatch(on).at(0);
        on.Start(unit);
        return unit;
    }

    void RunChecksAfter(Duration delay)
    {
        PeriodicChecks(*farm, PeriodicChecks::IdleEngines::SendToSleep).Run(Moment::Now() + delay);
    }

    template <class T>
    void SetOption(const String& key, const T& value)
    {
        PlonixApp::GetOptions().SetValue("Distribution", key, value);
    }

    /// Empty if the job is unknown or has been deleted.
    std::optional<int> StatusOf(const UID& id) const
    {
        const LockedJob job = farm->jobs.FindAndLock(id);
        return job ? std::optional(job->Status()) : std::nullopt;
    }

    /// Returns a counter of the events of one type.
    template <class Evt>
    std::shared_ptr<std::atomic<int>> Count()
    {
        const auto count = std::make_shared<std::atomic<int>>();
        Evt::AddHandler(&receiver, [count](Evt&) { ++*count; });
        return count;
    }

    void ExpectNothingBooked(const RemoteEngine& on) const
    {
        EXPECT_THAT(farm->work.GetAll(), testing::IsEmpty());
        EXPECT_EQ(on.Record()->GetLoad().units, 0);
        EXPECT_EQ(on.Record()->ReadyGPUs().size(), 2u);
        EXPECT_THAT(on.Record()->TakePendingWork(SteadyClock::now() + std::chrono::days(1)),
                    testing::IsEmpty());
    }

    TestFarm farm;
    const Client user = farm.host.AddClient("User");
    RemoteEngine engine{farm, "Engine"};
    Receiver receiver;
};

}
