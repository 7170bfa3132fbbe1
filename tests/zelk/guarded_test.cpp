#include <zelk/guarded.h>

#include <latch>
#include <thread>
#include <vector>

#include <gtest/gtest.h>
#include <zelk/adaptivemutex.h>

namespace zelk {
namespace {

using namespace std::chrono_literals;

template <class Hold>
concept Dereferenceable = requires(Hold&& hold) { *std::forward<Hold>(hold); };

static_assert(Dereferenceable<Guarded<int>::Hold&>);
static_assert(!Dereferenceable<Guarded<int>::Hold>, "a reference must not outlive its lock");

TEST(Guarded, AnAdaptiveMutexExcludesDuringShortAndLongSections)
{
    Guarded<int, AdaptiveMutex> count;
    const auto increment = [&] {
        for (int i = 0; i < 1000; ++i) {
            const auto held = count.Lock();
            const int before = *held;
            if (i % 100 == 0)
                std::this_thread::sleep_for(1ms); // longer than the others retry
            *held = before + 1;
        }
    };
    {
        const std::jthread threads[] = {std::jthread(increment), std::jthread(increment),
                                        std::jthread(increment)};
    }
    EXPECT_EQ(count.Copy(), 3000);
}

TEST(Guarded, LosesNoConcurrentUpdate)
{
    Guarded<std::vector<int>> numbers;
    {
        std::jthread first([&] {
            for (int i = 0; i < 10'000; ++i)
                numbers.Lock()->push_back(i);
        });
        std::jthread second([&] {
            for (int i = 0; i < 10'000; ++i)
                numbers.With([i](std::vector<int>& held) { held.push_back(i); });
        });
    }
    EXPECT_EQ(numbers.Exchange({}).size(), 20'000u);
    EXPECT_TRUE(numbers.Copy().empty());
}

TEST(Guarded, ReleasesTheMutexWhileWaiting)
{
    Guarded<bool> done;
    std::condition_variable changed;
    std::jthread worker;

    auto held = done.Lock();
    EXPECT_FALSE(held.WaitFor(changed, 1ms, [&] { return *held; }));
    worker = std::jthread([&] {
        done.Exchange(true);
        changed.notify_one();
    });
    EXPECT_TRUE(held.WaitFor(changed, 60s, [&] { return *held; }));
}

TEST(Guarded, AdmitsSeveralReadersAtOnce)
{
    const SharedGuarded<int> number(7);
    std::latch bothReading(2);
    const auto read = [&] {
        const auto held = number.Read();
        bothReading.arrive_and_wait();
        EXPECT_EQ(*held, 7);
    };

    std::jthread other(read);
    read();
}

}
}
