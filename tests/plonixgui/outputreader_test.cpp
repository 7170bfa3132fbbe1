#include <chrono>
#include <fstream>
#include <thread>

#include <gmock/gmock.h>

#include <support/application.h>
#include <support/print.h>
#include <zelk/exception.h>

#include "output/linereader.h"
#include "output/textsources.h"

using namespace plonix;
using namespace testing;

namespace {

vector<String> TakeAtLeast(LineReader& reader, size_t count)
{
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    vector<String> lines;
    while (lines.size() < count && std::chrono::steady_clock::now() < deadline) {
        for (String& line : reader.Take())
            lines.push_back(std::move(line));
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return lines;
}

struct Parts : TextSource {
    explicit Parts(vector<String> parts) : parts(std::move(parts)) {}

    bool Read(String& text) override
    {
        if (next == parts.size())
            return false;
        if (parts[next] == "fail")
            throw Exception("Test", "Read", Err::ReadFailed, "cable cut");
        text += parts[next++];
        return true;
    }

    const vector<String> parts;
    size_t next = 0;
};

TEST(LineReaderTest, JoinsLinesThatArriveInParts)
{
    LineReader reader(
        std::make_unique<Parts>(vector<String>{"fir", "st\nsec", "ond\r", "\n\nla", "st"}));
    EXPECT_THAT(TakeAtLeast(reader, 4), ElementsAre("first", "second", "", "last"));
}

TEST(LineReaderTest, TellsWhyTheTextEnds)
{
    LineReader reader(std::make_unique<Parts>(vector<String>{"one\n", "fail"}));
    const vector<String> lines = TakeAtLeast(reader, 2);
    ASSERT_FALSE(lines.empty());
    EXPECT_EQ(lines[0], "one");
    EXPECT_THAT(lines, Contains(HasSubstr("cable cut")));
}

TEST(LineReaderTest, FollowsAFileThatGrows)
{
    const std::string name = TempDir() + "growing.log";
    std::ofstream file(name, std::ios::trunc);
    file << "one\n" << std::flush;
    LineReader reader(ReadFile(Path(name.c_str())));
    EXPECT_THAT(TakeAtLeast(reader, 1), ElementsAre("one"));
    file << "two\n" << std::flush;
    EXPECT_THAT(TakeAtLeast(reader, 1), ElementsAre("two"));
}

}
