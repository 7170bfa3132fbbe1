#include <gtest/gtest.h>

#include <plonix/hangcheck.h>

using namespace plonix;
using namespace std::chrono_literals;

TEST(HangCheck, AllowsWhatAPeerToleratesAfterItsLatestKeepAlive)
{
    const struct {
        std::chrono::seconds lostClient, keepAlive, longest;
    } cases[] = {{60s, 15s, 45s}, {20s, 5s, 15s}, {20s, 15s, 10s}, {20s, 60s, 10s}};
    for (const auto& [lostClient, keepAlive, longest] : cases) {
        auto now = BootClock::now();
        HangCheck check(lostClient, keepAlive, now);
        EXPECT_FALSE(check.HasHung(now += longest)) << lostClient.count();
        EXPECT_TRUE(check.HasHung(now += longest + 1s)) << lostClient.count();
        EXPECT_FALSE(check.HasHung(now += 1s)) << "it must not resign twice";
    }
}
