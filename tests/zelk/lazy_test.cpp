#include <zelk/lazy.h>

#include <latch>
#include <string>
#include <thread>

#include <gtest/gtest.h>
#include <zelk/instancecount.h>

namespace zelk {
namespace {

TEST(Lazy, CopiesOnlyWhatHasBeenCreated)
{
    Lazy<std::string> original;
    EXPECT_FALSE(Lazy(original).IfCreated());
    EXPECT_FALSE(original.IfCreated());

    *original = "text";
    const Lazy copy(original);
    original->clear();
    EXPECT_EQ(*copy, "text");
}

TEST(Lazy, ThreadsThatRaceForTheFirstUseGetOneObject)
{
    static std::latch* bothConstructing;
    struct Contested : InstanceCount<Contested> {
        Contested() { bothConstructing->arrive_and_wait(); }
    };

    std::latch latch(2);
    bothConstructing = &latch;
    {
        const Lazy<Contested> lazy;
        const Contested* theirs = nullptr;
        std::thread other([&] { theirs = &*lazy; });
        const Contested* ours = &*lazy;
        other.join();

        EXPECT_EQ(ours, theirs);
        EXPECT_EQ(Contested::LiveInstances(), 1U);
    }
    EXPECT_EQ(Contested::LiveInstances(), 0U);
}

}
}
