#include <future>
#include <latch>
#include <numeric>
#include <thread>

#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <plonix/jobmessages.h>
#include <plonix/messenger.h>
#include <zelk/threadpool.h>

#include "role/engineconnectdelay.h"
#include "role/messageintake.h"
#include "testfarm.h"

namespace test {
namespace {

using namespace std::chrono_literals;

std::shared_ptr<Message> Numbered(int number)
{
    const auto message = DeleteJobMsg::Create();
    message->SetPosition(number);
    return message;
}

TEST(MessageIntake, KeepsEachClientsOrderAcrossTheEndOfTheLoad)
{
    constexpr int k_Count = 2000;
    ThreadPool::Initialize();
    RecordingHost host;
    const Client clients[] = {host.AddClient("A"), host.AddClient("B")};
    Guarded<map<UID, vector<int64>>> handled;
    MessageIntake intake([&](const auto& message, const Client& client) {
        const auto all = handled.Lock();
        (*all)[client->ID()].push_back(message->Position());
    });

    intake.Receive(Numbered(k_Count), clients[0]); // dropped
    intake.Hold();
    for (int i = 0; i < k_Count; ++i) {
        if (i == k_Count / 2) {
            EXPECT_TRUE(handled.Lock()->empty());
            intake.Open();
        }
        for (const Client& client : clients)
            intake.Receive(Numbered(i), client);
    }
    ThreadPool::Flush();

    vector<int64> expected(k_Count);
    std::iota(expected.begin(), expected.end(), 0);
    for (const Client& client : clients)
        EXPECT_EQ(handled.Lock()->at(client->ID()), expected);
}

TEST(MessageIntake, ClosingWaitsForARunningHandler)
{
    const Client client = RecordingHost().AddClient("Client");
    std::latch entered(1), released(1);
    std::atomic<int> handled = 0;
    MessageIntake intake([&](const auto&, const Client&) {
        entered.count_down();
        released.wait();
        ++handled;
    });
    intake.Open();

    const std::jthread receiver([&] { intake.Receive(Numbered(0), client); });
    entered.wait();
    auto closed = std::async(std::launch::async, [&] { intake.Close(); });
    EXPECT_EQ(closed.wait_for(50ms), std::future_status::timeout);
    released.count_down();
    closed.get();

    intake.Receive(Numbered(1), client);
    EXPECT_EQ(handled, 1);
}

/// A primary that was restarted while an engine was online.
class NewPrimary : public testing::Test {
protected:
    NewPrimary()
    {
        m_Farm.Receive(m_Engine, JobMsg::Create(m_Job));
        ConnectEngine();
        m_Farm.Restart(Role::WaitingForClients);
    }

    void ConnectEngine()
    {
        const auto hello = EngineConnectMsg::Create();
        hello->SetID(m_Engine->ID());
        m_Farm.Receive(m_Engine, hello);
    }

    static auto Now() { return std::chrono::steady_clock::now(); }

    TestFarm m_Farm;
    const Client m_Engine = m_Farm.host.AddClient("Engine", k_EngineClient);
    const std::shared_ptr<Job> m_Job = NewSequenceJob("1-3");
};

TEST_F(NewPrimary, WaitsForItsEnginesAndThenForTheDelay)
{
    PlonixApp::GetOptions().SetValue("Distribution", "DelayDistribution", 3600);
    const auto start = Now();
    EngineConnectDelay delay(*m_Farm, start + 24h);
    EXPECT_FALSE(delay.IsReady(start + 24h));

    ConnectEngine();
    EXPECT_FALSE(delay.IsReady(start + 59min));
    EXPECT_TRUE(delay.IsReady(Now() + 1h));
}

TEST_F(NewPrimary, DoesNotWaitAgainForEachEngineThatConnects)
{
    const std::pair<int, Duration> k_DelaysAndLongestWaits[] = {
        {60, Messenger::LostClientTimeout() + 5s}, {3600, 1h}};
    for (const auto& [delay, longestWait] : k_DelaysAndLongestWaits) {
        m_Farm.Restart(Role::WaitingForClients);
        PlonixApp::GetOptions().SetValue("Distribution", "DelayDistribution", delay);
        EngineConnectDelay older(*m_Farm, Now() - longestWait);
        EngineConnectDelay younger(*m_Farm, Now() - longestWait + 30s);
        ConnectEngine();
        EXPECT_FALSE(younger.IsReady(Now())) << delay;
        EXPECT_TRUE(older.IsReady(Now())) << delay;
    }
}

TEST_F(NewPrimary, GivesUpOnAMissingEngineOnlyOnce)
{
    const auto start = Now();
    const auto patience = Messenger::LostClientTimeout() + 5s;
    {
        EngineConnectDelay delay(*m_Farm, start);
        EXPECT_FALSE(delay.IsReady(start + patience - 1ms));
        EXPECT_TRUE(delay.IsReady(start + patience));
    }
    m_Farm.Restart(Role::WaitingForClients);
    EXPECT_TRUE(EngineConnectDelay(*m_Farm, start).IsReady(start));
}

TEST_F(NewPrimary, DoesNotWaitWithoutUnfinishedJobs)
{
    m_Farm->jobs.FindAndLock(m_Job->ID()).Erase();
    m_Farm->jobs.Flush();
    const auto start = Now();
    EXPECT_TRUE(EngineConnectDelay(*m_Farm, start).IsReady(start));
}

TEST_F(NewPrimary, WaitsForTheUnitsOfADeletedJob)
{
    if (LockedJob job = m_Farm->jobs.FindAndLock(m_Job->ID())) {
        job->SetStatus(JobStatus::PermanentlyCanceled);
        job->Set(p_JobIsDeleted, "1");
        job.Save(LockedJob::Relay::No);
    }
    const auto start = Now();
    EXPECT_FALSE(EngineConnectDelay(*m_Farm, start).IsReady(start));
}

}
}
