#include "support/threads.h"

#include <gtest/gtest.h>
#include <zelk/queue.h>
#include <zelk/thread.h>

#include <cstdlib>
#include <memory>

namespace {

using namespace zelk;

template <class T>
std::string Report(const Queue<T>& queue)
{
    char* text = nullptr;
    size_t length = 0;
    FILE* file = open_memstream(&text, &length);
    queue.Report(file);
    fclose(file);
    const std::string report(text, length);
    free(text);
    return report;
}

template <class T>
std::deque<T> TakeAll(Queue<T>& queue)
{
    std::deque<T> items;
    for (T item; queue.Get(item);)
        items.push_back(item);
    return items;
}

TEST(Queue, KeepsTheOrderWhileItGrowsAndWraps)
{
    TPodQueue<int> queue("", 4);
    std::deque<int> expected;
    int next = 0;
    for (int more : {3, 10, 100, 1000}) {
        for (int i = 0; i < more; ++i) {
            expected.push_back(next);
            ASSERT_EQ(queue.Add(next++), expected.size());
        }
        for (int i = 0; i < more / 2; ++i) {
            int item = 0;
            ASSERT_TRUE(i % 2 ? queue.Get(item) : queue.Get(item, 0));
            ASSERT_EQ(item, expected.front());
            expected.pop_front();
        }
    }

    expected.push_front(-1);
    EXPECT_EQ(queue.AddHead(-1), expected.size());
    TPodQueue<int> copy = queue;
    EXPECT_EQ(TakeAll(queue), expected);
    EXPECT_EQ(TakeAll(copy), expected);
}

TEST(Queue, ReportsItsSizeAndShrinks)
{
    const auto line = [](int items, int size) {
        return "\tQueue 'A name of 20 let' (item size = 4):\t" + std::to_string(items)
            + " Items.\tCurrent size = " + std::to_string(size) + " (initial = 4)\n";
    };
    TPodQueue<int> queue("A name of 20 letters", 4);
    for (int i = 0; i < 3; ++i)
        queue.Add(i);
    EXPECT_EQ(Report(queue), line(3, 4));
    queue.Add(3);
    EXPECT_EQ(Report(queue), line(4, 68));

    TakeAll(queue);
    EXPECT_EQ(Report(queue), line(0, 4));

    for (int i = 0; i < 10; ++i)
        queue.Add(i);
    queue.Clear();
    EXPECT_EQ(Report(queue), line(0, 4));

    TPodQueue<int> step("", 4, 10);
    for (int i = 0; i < 4; ++i)
        step.Add(i);
    EXPECT_NE(Report(step).find("Current size = 14"), std::string::npos);
}

TEST(Queue, ReleasesItemsPromptly)
{
    TSmartQueue<std::shared_ptr<int>> queue;
    const auto owned = std::make_shared<int>();
    queue.Add(owned);
    queue.Add(owned);
    std::shared_ptr<int> item;
    ASSERT_TRUE(queue.Get(item));
    EXPECT_EQ(owned.use_count(), 3);
    queue.Clear();
    EXPECT_EQ(owned.use_count(), 2);
    EXPECT_FALSE(queue.Get(item, 0));
}

TEST(Queue, BlockingGetFailsAfterUnblock)
{
    TPodQueue<int> queue;
    int item = 0;
    queue.Add(1);
    queue.Add(2);
    queue.Unblock();
    EXPECT_FALSE(queue.Get(item, -1));
    EXPECT_TRUE(queue.Get(item));
    EXPECT_EQ(item, 1);

    queue.Reset();
    EXPECT_TRUE(queue.Get(item, -1));
    EXPECT_EQ(item, 2);
}

TEST(Queue, WakesBlockedThreads)
{
    struct {
        const char* how;
        std::function<void(std::unique_ptr<TPodQueue<int>>&)> letGo;
    } const cases[] = {
        {"rearmed", [](auto& queue) { queue->Unblock(true); }},
        {"for good", [](auto& queue) { queue->Unblock(); }},
        {"cleared", [](auto& queue) { queue->Clear(true, true); }},
        {"destroyed", [](auto& queue) { queue.reset(); }},
    };
    for (const auto& each : cases) {
        auto queue = std::make_unique<TPodQueue<int>>();
        std::promise<unsigned long> id;
        std::future<bool> got = std::async(std::launch::async, [&] {
            TPodQueue<int>& waiting = *queue;
            id.set_value(Thread::CurrentThreadID());
            int item = 0;
            return waiting.Get(item, -1);
        });
        test::WaitUntilAsleep(id.get_future().get());
        each.letGo(queue);
        EXPECT_FALSE(got.get()) << each.how;
    }
}

TEST(Queue, DeliversEachItemOnceUnderContention)
{
    constexpr int k_Items = 20'000;
    constexpr int k_Producers = 3;
    TPodQueue<std::pair<int, int>> queue("", 1);
    std::atomic<int> taken = 0;
    std::atomic<int> misplaced = 0;
    {
        std::vector<std::jthread> threads;
        for (int producer = 0; producer < k_Producers; ++producer) {
            threads.emplace_back([&, producer] {
                for (int i = 0; i < k_Items; ++i)
                    queue.Add({producer, i});
            });
            threads.emplace_back([&] {
                int last[k_Producers] = {-1, -1, -1};
                for (std::pair<int, int> item; queue.Get(item, -1);) {
                    misplaced += item.second <= std::exchange(last[item.first], item.second);
                    if (++taken == k_Producers * k_Items)
                        queue.Unblock();
                }
            });
        }
    }
    EXPECT_EQ(taken, k_Producers * k_Items);
    EXPECT_EQ(misplaced, 0);
}

}
