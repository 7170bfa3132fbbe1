#include <gmock/gmock.h>
#include <zelk/guarded.h>

#include <plonix/saver.h>

#include <atomic>
#include <thread>

#include "support/application.h"
#include "support/print.h"

using namespace testing;
using namespace plonix;
using namespace std::chrono_literals;

namespace {

class SaverTest : public Test {
protected:
    static constexpr UID k_A{"aaaaaaaa-0000-0000-0000-000000000000"};
    static constexpr UID k_B{"bbbbbbbb-0000-0000-0000-000000000000"};

    Saver::Write Recorder()
    {
        return [this](const UID& id) {
            Record(id == k_A ? "A" : "B");
            if (id == k_A && m_FailuresOfA-- > 0)
                throw std::runtime_error("disk full");
        };
    }

    void Record(const char* step)
    {
        m_Steps.Lock()->append(step);
        m_Recorded.notify_all();
    }

    Saver::Task Step(const char* step)
    {
        return [this, step] { Record(step); };
    }

    std::string WaitForSteps(size_t count)
    {
        auto steps = m_Steps.Lock();
        steps.Wait(m_Recorded, [&] { return steps->size() >= count; });
        return *steps;
    }

    std::atomic<int> m_FailuresOfA = 0;
    Guarded<std::string> m_Steps;
    std::condition_variable m_Recorded;
};

}

TEST_F(SaverTest, CollapsesChangesAndKeepsTheEarliestDeadline)
{
    {
        Saver saver("Saver", Recorder());
        saver.MarkDirty(k_A, 1h);
        saver.MarkDirty(k_A, 2h);
        saver.MarkDirty(k_B, 1h);
        saver.MarkDirty(k_B, 1ms);
        EXPECT_EQ(WaitForSteps(1), "B");
    }
    EXPECT_EQ(m_Steps.Copy(), "BA") << "the destructor saves what is left, once";
}

TEST_F(SaverTest, SavesAgainAfterAChangeDuringTheWrite)
{
    Saver saver("Saver", [&](const UID& id) {
        if (m_Steps.Copy().empty())
            saver.MarkDirty(id);
        Record("A");
    });
    saver.MarkDirty(k_A);
    EXPECT_EQ(WaitForSteps(2), "AA");
}

TEST_F(SaverTest, RetriesUntilTheWriteSucceeds)
{
    m_FailuresOfA = 2;
    Saver saver("Saver", Recorder(), 1ms);
    EXPECT_FALSE(saver.SaveNow(k_A));
    WaitForSteps(3);
    EXPECT_TRUE(saver.Flush());
    EXPECT_EQ(m_Steps.Copy(), "AAA");
}

TEST_F(SaverTest, AFailingObjectBlocksNeitherOthersNorAFlush)
{
    m_FailuresOfA = 100;
    Saver saver("Saver", Recorder(), 1h);
    saver.MarkDirty(k_A);
    saver.MarkDirty(k_B);
    EXPECT_EQ(WaitForSteps(2), "AB");

    EXPECT_FALSE(saver.Flush());
    EXPECT_EQ(m_Steps.Copy(), "ABA");

    saver.Discard();
    EXPECT_TRUE(saver.Flush());
    EXPECT_EQ(m_Steps.Copy(), "ABA");
}

TEST_F(SaverTest, RunsPostedTasksInOrderEvenIfOneThrows)
{
    Saver saver("Saver", Recorder());
    saver.Post(k_A, [&] { Record("1"); });
    saver.Post(k_B, [] { throw std::runtime_error("cannot delete"); });
    saver.Post(k_A, [&] { Record("2"); });
    saver.Discard();
    EXPECT_EQ(m_Steps.Copy(), "12");
}

TEST_F(SaverTest, ATaskBringsEarlierTasksForwardButNotSaves)
{
    Saver saver("Saver", Recorder());
    saver.Post(k_A, Step("1"), 2h);
    saver.MarkDirty(k_B, 1h);
    saver.Post(k_B, Step("2"), 1h);
    saver.Post(k_A, Step("3"), 1ms);
    EXPECT_EQ(WaitForSteps(3), "123");

    saver.Post(k_A, Step("4"), 1h);
    saver.Flush();
    EXPECT_EQ(m_Steps.Copy(), "1234B");
}

TEST_F(SaverTest, OtherObjectsAreSavedWhileOneIsBusy)
{
    Saver saver("Saver", Recorder());
    saver.RunExclusive(k_A, [&] {
        saver.MarkDirty(k_B);
        EXPECT_EQ(WaitForSteps(1), "B");
    });
}

TEST_F(SaverTest, OperationsOnOneObjectNeverOverlapAndTheLastStateIsSaved)
{
    std::atomic<int> state = 0, users = 0, stored = 0;
    const auto store = [&] {
        EXPECT_EQ(++users, 1);
        const int snapshot = state;
        std::this_thread::yield();
        EXPECT_LE(stored.exchange(snapshot), snapshot);
        --users;
    };
    const auto repeat = [&](auto operation) {
        return std::jthread([&state, operation] {
            for (int i = 0; i < 200; ++i) {
                ++state;
                operation();
            }
        });
    };

    Saver saver("Saver", [&](const UID&) { store(); });
    {
        const std::jthread threads[] = {
            repeat([&] { saver.MarkDirty(k_A); }),
            repeat([&] { EXPECT_TRUE(saver.SaveNow(k_A)); }),
            repeat([&] { saver.Post(k_A, store); }),
            repeat([&] { saver.RunExclusive(k_A, store); }),
        };
    }
    saver.Flush();
    EXPECT_EQ(stored, 800);
}
