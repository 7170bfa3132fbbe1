// Mistakes that must not compile, each next to the correct form that must.

#include <gtest/gtest.h>
#include <zelk/path.h>
#include <zelk/time.h>
#include <zelk/timeout.h>

#include <cmath>

using namespace std::chrono_literals;
using namespace zelk;

namespace {

template <class Left, class Right>
concept CanAdd = requires(Left left, Right right) { left + right; };
template <class Left, class Right>
concept CanAppend = requires(Left left, Right right) { left += right; };
template <class Text, class T>
concept CanConcatenate = CanAdd<Text, T> || CanAdd<T, Text> || CanAppend<Text, T>;
template <class Text, class... Types>
concept ConcatenatesNone = (!CanConcatenate<Text, Types> && ...);

static_assert(CanAdd<String, char> && CanAdd<char, String> && CanAppend<Path, char>);
static_assert(ConcatenatesNone<String, int, size_t, unsigned char, double, bool, Path::RootType>);
static_assert(ConcatenatesNone<Path, int, size_t, unsigned char, double, bool, Path::RootType>);

static_assert(!std::convertible_to<int, Time> && !std::convertible_to<double, Time>);
static_assert(!CanAdd<Time, int> && !CanAdd<Time, float> && CanAdd<Time, std::chrono::seconds>);
static_assert(Time(5s) == Time(5000) && Time(1.5s) == 1500ms && Time(1999us) == 1ms);
static_assert(Time(1min).ToDuration() == 60s);

static_assert(!std::convertible_to<bool, Timeout>);

TEST(Timeout, AcceptsDurationsAndSeconds)
{
    EXPECT_EQ(Timeout(9ms).Duration(), 9ms);
    EXPECT_EQ(Timeout(0.25f).Duration(), 250ms);
    EXPECT_EQ(Timeout(2).Duration(), 2s);
}

TEST(Timeout, AnExpiredDeadlineDoesNotWait)
{
    EXPECT_EQ(Timeout(-1ms).Duration(), 0s);
}

TEST(Timeout, NegativeSecondsAndHugeValuesAreInfinite)
{
    for (Timeout timeout :
         {Timeout(-1), Timeout(NAN), Timeout(1e30), Timeout(std::chrono::hours::max())})
        EXPECT_TRUE(timeout.IsInfinite());
    EXPECT_FALSE(Timeout(0).IsInfinite());
}

}
