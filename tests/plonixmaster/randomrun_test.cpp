// Unreliable engines and impatient users, each on a thread of its own, against one master. The seed
// fixes each actor's choices; the interleaving differs from run to run.

#include <barrier>
#include <random>
#include <thread>

#include <plonix/infomessages.h>
#include <plonix/workevents.h>
#include <zelk/format.h>

#include "lifecyclefarm.h"

namespace test {
namespace {

using namespace std::chrono_literals;
using testing::IsEmpty;

constexpr int k_Engines = 5;
constexpr int k_Users = 2;
constexpr int k_Passes = 500;
constexpr int k_Frames = 6;
constexpr size_t k_OpenJobsPerUser = 4;
constexpr int k_JobLimit = 2;
constexpr int k_CreatorLimit = 4;
constexpr int k_TypeLimit = 6;
constexpr int k_PoolLimit = 3;
constexpr UID k_LimitedPool("0f6b1c52-3a8e-4d17-9b40-7c2e5d9a6f31");

class Dice {
public:
    explicit Dice(unsigned int seed) : m_Random(seed) {}

    size_t Below(size_t count) { return m_Random() % count; }
    bool OneIn(size_t count) { return Below(count) == 0; }

    template <class Range>
    auto Pick(const Range& range)
    {
        return *std::next(std::begin(range), Below(std::size(range)));
    }

private:
    std::mt19937 m_Random;
};

/// What has really happened, as the actors know it.
struct Facts {
    Guarded<map<UID, set<String>>> framesRendered; // by job; a single job has one, without a name
    Guarded<set<UID>> reportedUnits; // the master must book these, whatever the limits
    Guarded<set<UID>> submittedJobs;
    Guarded<set<UID>> jobsToDisappear;
};

/// Follows the workers' protocol, with all the mishaps that it must withstand.
class SimulatedEngine {
public:
    SimulatedEngine(TestFarm& farm, Facts& facts, unsigned int seed)
        : m_Farm(farm),
          m_Facts(facts),
          m_Dice(seed),
          m_Remote(farm, "Engine")
    {
        m_Remote.settings.SetPools({k_LimitedPool});
    }

    void Misbehave()
    {
        if (!m_Connected) {
            if (m_Dice.OneIn(4))
                Connect();
            return;
        }

        ReadMessages(/*reliably=*/false);
        if (!m_Running.empty())
            WorkOn(m_Dice.Pick(m_Running).second);
        if (m_Dice.OneIn(30))
            LoseConnection();
        else if (m_Dice.OneIn(30))
            ShutDown();
    }

    void Behave()
    {
        if (!m_Connected)
            Connect();
        ReadMessages(/*reliably=*/true);
        while (!m_Running.empty())
            End(m_Running.begin()->second, JobStatus::Complete);
    }

    const RemoteEngine& Remote() const { return m_Remote; }

private:
    void Connect()
    {
        vector<Unit> units;
        for (const auto& [id, unit] : m_Running)
            units.push_back(unit);
        for (const auto& [id, unit] : m_Results)
            units.push_back(unit);
        for (const Unit& unit : units)
            m_Facts.reportedUnits.Lock()->insert(unit->ID());

        m_Remote.Connect(units);
        m_Connected = true;
        for (const auto& [id, unit] : m_Results)
            m_Remote.Finish(unit, m_Statuses.at(id));
    }

    void LoseConnection()
    {
        if (m_Dice.OneIn(3)) { // a crash
            m_Running.clear();
            m_Results.clear();
        }
        if (m_Dice.OneIn(3)) // too quickly for the master to notice
            return Connect();

        m_Remote.Disconnect();
        m_Connected = false;
        if (!m_Running.empty() && m_Dice.OneIn(2))
            End(m_Running.begin()->second, JobStatus::Complete);
    }

    /// Work that arrives after the results of the interrupted units is never read.
    void ShutDown()
    {
        while (!m_Running.empty())
            End(m_Running.begin()->second, JobStatus::AdministratorAbort);
        m_Results.clear();
        m_Remote.Disconnect(Departure::Stopped);
        m_Connected = false;
    }

    void ReadMessages(bool reliably)
    {
        for (const auto& message : m_Farm.host.Take(m_Remote.client)) {
            if (message->Type() == StartWorkMsg::TYPE() && (reliably || !m_Dice.OneIn(20)))
                Start(StartWorkMsg::From(message)->m_Work, reliably);
            else if (message->Type() == StopWorkMsg::TYPE())
                Stop(*StopWorkMsg::From(message));
            else if (message->Type() == FinishedWorkMsg::TYPE())
                m_Results.erase(FinishedWorkMsg::From(message)->m_WorkID);
        }
    }

    void Start(const Unit& unit, bool reliably)
    {
        if (!reliably && m_Dice.OneIn(20))
            return m_Remote.Start(unit, JobStatus::Unsuccessful);

        m_Running[unit->ID()] = unit;
        m_Remote.Start(unit);
    }

    void Stop(const StopWorkMsg& order)
    {
        if (const auto running = m_Running.find(order.m_ID); running != m_Running.end())
            End(running->second, order.m_Status);
        else if (!m_Results.contains(order.m_ID))
            m_Remote.Send(FinishedWorkMsg::Create(order.m_ID, JobStatus::Lost));
    }

    void WorkOn(const Unit& unit)
    {
        using namespace JobStatus;
        constexpr int k_Results[] = {Complete,     Complete,  Complete,
                                     Unsuccessful, Restarted, Orphaned};
        if (m_Dice.OneIn(3))
            End(unit, m_Dice.Pick(k_Results));
        else if (m_Dice.OneIn(3))
            m_Remote.Send(WorkParameterChangedMsg::Create(unit->ID(), p_Note, "Rendering"));
    }

    void End(Unit unit, int status)
    {
        if (status == JobStatus::Complete) {
            m_Facts.framesRendered.With(
                [&](auto& frames) { frames[unit->Parent()].insert(unit->Get(p_SubRange)); });
        }
        m_Running.erase(unit->ID());
        m_Results[unit->ID()] = unit;
        m_Statuses[unit->ID()] = status;
        if (m_Connected)
            m_Remote.Finish(unit, status);
    }

    TestFarm& m_Farm;
    Facts& m_Facts;
    Dice m_Dice;
    RemoteEngine m_Remote;
    bool m_Connected = false;
    map<UID, Unit> m_Running;
    map<UID, Unit> m_Results; // until the master confirms them
    map<UID, int> m_Statuses;
};

/// Submits jobs, and interferes with everybody's.
class SimulatedUser {
public:
    SimulatedUser(TestFarm& farm, Facts& facts, unsigned int seed)
        : m_Farm(farm),
          m_Facts(facts),
          m_Dice(seed),
          m_Client(farm.host.AddClient("User"))
    {
        for (const UID& type :
             {WorkAssignedEvt::TYPE(), WorkStartedEvt::TYPE(), WorkFinishedEvt::TYPE()})
            farm->watchers.AddWatch(type, m_Client);
    }

    void Act()
    {
        ReadMessages();
        if (m_Dice.OneIn(10))
            Refresh();
        const vector<UID> open = OpenJobs();
        if (open.size() < k_OpenJobsPerUser * k_Users)
            Submit();
        else if (m_Dice.OneIn(4))
            Interfere(m_Dice.Pick(open));
    }

    void ResumeAll()
    {
        for (const UID& id : OpenJobs())
            SetStatus(id, JobStatus::Pending);
    }

    /// Returns the units that the user sees running.
    const set<UID>& ReadMessages()
    {
        for (const auto& message : m_Farm.host.Take(m_Client)) {
            if (const auto started = std::dynamic_pointer_cast<StartedWorkMsg>(message))
                m_Units.insert(started->m_Job->ID());
            else if (message->Type() == FinishedWorkMsg::TYPE())
                m_Units.erase(FinishedWorkMsg::From(message)->m_WorkID);
        }
        return m_Units;
    }

    vector<UID> OpenJobs() const
    {
        vector<UID> ids = m_Farm->jobs.GetAllJobs();
        std::erase_if(ids, [&](const UID& id) {
            const auto job = m_Farm->jobs.FindPublished(id);
            return !job || job->IsFinished();
        });
        return ids;
    }

private:
    void Refresh()
    {
        const auto request = GetJobInfoMsg::Create();
        request->AddAll();
        request->m_Work = true;
        Send(request);
    }

    void Submit()
    {
        const OptionMap values = {{p_CPUs, m_Dice.OneIn(2) ? "1" : "2"},
                                  {p_RAM, m_Dice.OneIn(2) ? "1000" : "3000"},
                                  {p_GPUs, m_Dice.OneIn(2) ? "1" : "-1"},
                                  {p_Creator, m_Dice.OneIn(2) ? "ann" : "bob"},
                                  {p_FailureLimit, "0"},
                                  {p_OvertimeKill, m_Dice.OneIn(4) ? "2" : "0"}};
        const auto job = m_Dice.OneIn(3) ? NewSingleJob(values)
                                         : NewSequenceJob(SFormat("1-%d", k_Frames), values);
        job->SetUsageLimit(k_JobLimit);
        if (m_Dice.OneIn(2))
            job->Set(p_Pool, k_LimitedPool.ToString());
        if (m_Dice.OneIn(4)) {
            job->SetFinishDisposition(1);
            m_Facts.jobsToDisappear.Lock()->insert(job->ID());
        }
        m_Facts.submittedJobs.Lock()->insert(job->ID());
        Send(JobMsg::Create(job));
    }

    void Interfere(const UID& job)
    {
        switch (m_Dice.Below(16)) {
        case 0: return SetStatus(job, JobStatus::Paused);
        case 1: return SetStatus(job, JobStatus::PermanentlyCanceled);
        case 2: return Delete(job);
        case 3: return Send(RemoveEngineMsg::Create(UID::Null));
        case 4:
        case 5: return Send(StopAllWorkMsg::Create(job, JobStatus::UserAborted, "Test"));
        case 6:
        case 7:
        case 8: return EditFromOutdatedCopy(job);
        case 9: return EditEngine();
        default: return SetStatus(job, JobStatus::Pending);
        }
    }

    void SetStatus(const UID& job, int status)
    {
        Send(JobParameterMsg::Create(job, p_Status, SFormat("%d", status)));
    }

    void Delete(const UID& job)
    {
        m_Facts.jobsToDisappear.Lock()->insert(job);
        const auto message = DeleteJobMsg::Create(job);
        message->m_Immediately = m_Dice.OneIn(2);
        Send(message);
    }

    /// Sends the copy that it took last time, and takes the next.
    void EditFromOutdatedCopy(const UID& next)
    {
        if (const auto copy = std::exchange(m_JobCopy, m_Farm->jobs.Find(next))) {
            copy->SetPriority(1 + m_Dice.Below(100));
            Send(JobMsg::Create(copy));
        }
    }

    void EditEngine()
    {
        if (m_EngineCopy)
            Send(m_EngineCopy);
        const auto engines = m_Farm->engines.GetAllEngines();
        m_EngineCopy = engines.empty() ? nullptr : EngineMsg::Create(*m_Dice.Pick(engines));
    }

    void Send(const std::shared_ptr<Message>& message) const { m_Farm.Receive(m_Client, message); }

    TestFarm& m_Farm;
    Facts& m_Facts;
    Dice m_Dice;
    const Client m_Client;
    set<UID> m_Units;
    std::shared_ptr<Job> m_JobCopy;
    std::shared_ptr<EngineMsg> m_EngineCopy;
};

class RandomRun : public testing::TestWithParam<unsigned int> {
protected:
    RandomRun()
    {
        OptionsFile& options = PlonixApp::GetOptions();
        options.SetValue("Distribution", "UserLimits", SFormat(".*=%d", k_CreatorLimit));
        for (const UID& type : types)
            options.SetValue("Limit", type.ToString(), k_TypeLimit);
        options.SetValue("PoolExtInfo", k_LimitedPool.ToString(), SFormat("Limit=%d", k_PoolLimit));

        for (int i = 0; i < k_Engines; ++i)
            engines.emplace_back(farm, facts, GetParam() * 100 + i);
        for (int i = 0; i < k_Users; ++i)
            users.emplace_back(farm, facts, GetParam() * 100 + k_Engines + i);

        WorkAssignedEvt::AddHandler(&receiver, [this](WorkAssignedEvt& event) {
            unitsFromPool += event.work->Pool() == k_LimitedPool;
            ExpectLimitsHold(*event.work);
            ExpectEngineHasRoom(event.engine.ID());
        });
        FinishedJobEvt::AddHandler(
            &receiver, [this](FinishedJobEvt& event) { ExpectRenderedIfComplete(*event.job); });
    }

    ~RandomRun() override { receiver.DisconnectAll(); }

    /// The units whose presence is the dispatcher's decision.
    vector<WorkInfo> DispatchedWork() const
    {
        vector<WorkInfo> work = farm->work.GetAll();
        const auto reported = facts.reportedUnits.Lock();
        std::erase_if(work,
                      [&](const WorkInfo& info) { return reported->contains(info.unit->ID()); });
        return work;
    }

    void ExpectLimitsHold(const Job& unit) const
    {
        const vector<WorkInfo> work = DispatchedWork();
        EXPECT_LE(std::ranges::count(work, unit.Parent(), &WorkInfo::job), k_JobLimit);
        EXPECT_LE(std::ranges::count(work, unit.Creator(), &WorkInfo::creator), k_CreatorLimit);
        EXPECT_LE(std::ranges::count(work, unit.Type(), &WorkInfo::type), k_TypeLimit);
        EXPECT_LE(std::ranges::count(work, k_LimitedPool, &WorkInfo::pool), k_PoolLimit);
    }

    void ExpectEngineHasRoom(const UID& id) const
    {
        const auto engine = farm->engines.Find(id);
        const set<UID> running = engine ? engine->GetRunningWork() : set<UID>();
        int cores = 0;
        int ram = 0;
        set<String> gpus;
        for (const WorkInfo& info : DispatchedWork()) {
            if (!running.contains(info.unit->ID()))
                continue;
            cores += info.unit->CPUs();
            ram += info.unit->RAM();
            const String gpu = info.unit->GetParameterString(p_GPUs);
            EXPECT_TRUE(gpu == "-1" || gpus.insert(gpu).second) << "two units share GPU " << gpu;
        }
        EXPECT_LE(cores, 4);
        EXPECT_LE(ram, 8000);
    }

    void ExpectRenderedIfComplete(const Job& job)
    {
        if (job.Status() != JobStatus::Complete)
            return;

        ++completions;
        const size_t frames = job.Get(p_Range).Empty() ? 1 : k_Frames;
        EXPECT_EQ(
            facts.framesRendered.With([&](auto& rendered) { return rendered[job.ID()].size(); }),
            frames);
    }

    /// Each actor takes one step for each dispatch pass, concurrently with it and with the others.
    void RunChaos()
    {
        std::barrier step(k_Engines + k_Users + 1);
        const auto repeat = [&](auto act) {
            for (int i = 0; i < k_Passes; ++i) {
                act();
                step.arrive_and_wait();
            }
        };

        vector<std::jthread> threads;
        for (SimulatedEngine& engine : engines)
            threads.emplace_back(repeat, [&] { engine.Misbehave(); });
        for (SimulatedUser& user : users)
            threads.emplace_back(repeat, [&] { user.Act(); });

        Dice dice(GetParam());
        repeat([&] { Turn(dice.OneIn(15) ? 1h : 0h); });
    }

    /// With a delay, every timeout expires.
    void Turn(Duration delay)
    {
        checks.Run(Moment::Now() + delay);
        farm->dispatcher.ProcessJobs(Moment::Now());
    }

    void RunUntilIdle()
    {
        users.front().ResumeAll();
        for (int i = 0; i < 200; ++i) {
            for (SimulatedEngine& engine : engines)
                engine.Behave();
            if (users.front().OpenJobs().empty() && farm->work.GetAll().empty())
                return;
            Turn(1h);
        }
    }

    void ExpectEveryJobEnded()
    {
        const set<UID> toDisappear = facts.jobsToDisappear.Copy();
        for (const UID& id : facts.submittedJobs.Copy()) {
            const LockedJob job = farm->jobs.FindAndLock(id);
            EXPECT_EQ(!job, toDisappear.contains(id)) << id;
            if (job) {
                EXPECT_TRUE(job->IsFinished()) << job->GetDistributor().ReportStatus(*job);
                EXPECT_EQ(job.OwnerCount(), 0u);
            }
            EXPECT_EQ(farm->work.OutstandingOfJob(id), 0u);
            for (const SimulatedEngine& engine : engines)
                EXPECT_FALSE(engine.Remote().Record()->IsWorkingOnJob(id));
        }
    }

    void ExpectEveryCountIsZero()
    {
        for (SimulatedUser& user : users)
            EXPECT_THAT(user.ReadMessages(), IsEmpty());
        EXPECT_THAT(farm->work.GetAll(), IsEmpty());
        for (const UID& pool : {UID::Null, k_LimitedPool})
            EXPECT_EQ(farm->work.OutstandingOfPool(pool), 0u);
        for (const UID& type : types)
            EXPECT_EQ(farm->work.OutstandingOfType(type), 0u);
        for (const char* creator : {"ann", "bob"})
            EXPECT_EQ(farm->work.OutstandingForCreator(creator), 0u);
        for (const SimulatedEngine& engine : engines) {
            const auto record = engine.Remote().Record();
            EXPECT_TRUE(record->Online());
            EXPECT_EQ(record->GetLoad().cpus, 0);
            EXPECT_EQ(record->GetLoad().ram, 0);
            EXPECT_EQ(record->ReadyGPUs().size(), 2u);
        }
    }

    TestFarm farm;
    const UID types[2] = {NewSingleJob()->Type(), NewSequenceJob("1")->Type()};
    PeriodicChecks checks{*farm, PeriodicChecks::IdleEngines::KeepAwake};
    Facts facts;
    std::deque<SimulatedEngine> engines;
    std::deque<SimulatedUser> users;
    std::atomic<int> completions = 0;
    std::atomic<int> unitsFromPool = 0;
    Receiver receiver;
};

TEST_P(RandomRun, EveryJobEndsAndEveryCountReturnsToZero)
{
    RunChaos();
    EXPECT_GT(completions, 10) << "the mishaps must leave room for real work";
    EXPECT_GT(unitsFromPool, 10);

    RunUntilIdle();
    ExpectEveryJobEnded();
    ExpectEveryCountIsZero();
}

INSTANTIATE_TEST_SUITE_P(Seeds, RandomRun, testing::Values(1, 2, 3));

}
}
