#include <plonix/frameset.h>

#include <climits>
#include <random>

#include <gmock/gmock.h>
#include <support/print.h>

namespace plonix {
namespace {

FrameSet FramesOf(const String& text)
{
    FrameSet frames;
    frames.InsertRanges(text);
    return frames;
}

TEST(FrameSet, ReadsAndWritesRangeStrings)
{
    const std::pair<const char*, const char*> cases[] = {
        {"", ""},
        {"1-5,7,10-8", "1-5,7-10"},
        {"-5--2", "-5--2"},
        {"3--2", "-2-3"},
        {" 1 - 5 , 9x", "1-5,9"},
        {"1,,3,", "0-1,3"},
        {"\"1-3\"", "0-3"},
        {"4090-4100,8191,8192", "4090-4100,8191-8192"},
        {"2147483640-99999999999", "2147483640-2147483647"},
        {"-2147483648", "-2147483648"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(FramesOf(text).as_string(), expected) << text;
}

TEST(FrameSet, SkipsEntriesThatMakeItTooWide)
{
    FrameSet frames;
    EXPECT_TRUE(frames.InsertRanges("1-134217728"));
    EXPECT_EQ(frames.size(), 1u << 27);
    EXPECT_FALSE(frames.InsertRanges("0"));

    frames.clear();
    EXPECT_FALSE(frames.InsertRanges("5,1-2000000000,-2147483648-2147483647,7,2000000000"));
    EXPECT_EQ(frames.as_string(), "5,7");
}

TEST(FrameSet, IteratorsWrapThroughTheEnd)
{
    FrameSet frames(vector<FrameRange>{{INT_MIN, INT_MIN}, {3, 3}, {INT_MAX, INT_MAX}});
    EXPECT_THAT(vector<int>(frames.begin(), frames.end()),
                testing::ElementsAre(INT_MIN, 3, INT_MAX));
    EXPECT_EQ(*--frames.end(), INT_MAX);
    EXPECT_TRUE(--frames.begin() == frames.end());
    EXPECT_TRUE(frames.item_after(3) == frames.end());

    const FrameSet other = frames;
    frames.pop_at(other.begin());
    frames.pop_at(frames.item_after(1));
    frames.pop_head();
    EXPECT_EQ(frames.as_string(), "2147483647");
    frames.pop_tail();
    EXPECT_EQ(frames.head(), 0);
    EXPECT_FALSE(frames.has(0));
}

TEST(FrameSet, KeepsTheNumbersThatStepsReach)
{
    const struct {
        const char* frames;
        int origin, step;
        const char* expected;
    } cases[] = {
        {"-4-6", 1, 3, "-2,1,4"},
        {"-4-6", 100, 1, "-4-6"},
        {"4090-4102", 4092, 4, "4092,4096,4100"},
        {"4090-4102", -2, 4098, "4096"},
        {"1-9", INT_MIN, INT_MAX, ""},
        {"2147483640-2147483647", INT_MIN, 5, "2147483642,2147483647"},
    };
    for (const auto& c : cases) {
        FrameSet frames = FramesOf(c.frames);
        frames.KeepSteps(c.origin, c.step);
        EXPECT_EQ(frames.as_string(), c.expected) << c.frames << " by " << c.step;
    }
}

TEST(FrameSet, AgreesWithAStandardSetAndLeavesCopiesAlone)
{
    std::mt19937 random(1);
    const auto number = [&] { return static_cast<int>(random() % 14'000) - 7'000; };
    FrameSet frames;
    std::set<int> model;

    for (int step = 0; step < 400; ++step) {
        const FrameSet copy = frames;
        const String copied = copy.as_string();
        const int first = number();
        const int last = first + random() % (step % 5 ? 100 : 9'000) - 2;
        const size_t before = model.size();

        if (step % 40 == 39) {
            frames.intersect(FrameSet(FrameRange{first, first + 6'000}));
            std::erase_if(model, [&](int n) { return n < first || n > first + 6'000; });
        } else if (random() % 2) {
            for (int n = first; n <= last; ++n)
                model.insert(n);
            ASSERT_EQ(frames.insert(first, last), model.size() - before);
        } else {
            for (int n = first; n <= last; ++n)
                model.erase(n);
            ASSERT_EQ(frames.erase(first, last), before - model.size());
        }

        ASSERT_EQ(copy.as_string(), copied);
        ASSERT_EQ(frames.size(), model.size());
        ASSERT_TRUE(std::equal(model.begin(), model.end(), frames.begin())) << "step " << step;
        if (model.empty())
            continue;
        const size_t position = random() % model.size();
        ASSERT_EQ(*frames.item_after(position), *std::next(model.begin(), position));
        ASSERT_EQ(frames.tail(), *model.rbegin());
        ASSERT_EQ(frames.has(first), model.contains(first));
    }
}

}
}
