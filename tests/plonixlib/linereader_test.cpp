#include "process/linereader.h"

#include <gmock/gmock.h>

#include "process/outputtext.h"

namespace {

using namespace plonix;
using namespace std::literals;
using testing::ElementsAre;
using testing::IsEmpty;

class LineReaderTest : public testing::Test {
protected:
    using Lines = std::vector<std::string>;

    LineReaderTest()
    {
        m_Output.BeginUsing();
        m_Error.BeginUsing();
    }

    static Lines WithoutMarkers(const vector<OutputLine>& lines)
    {
        Lines texts;
        for (const OutputLine& line : lines) {
            if (!line.isMarker)
                texts.push_back(line.text);
        }
        return texts;
    }

    /// Sends the bytes in pieces of the given size, and returns the lines that they complete.
    Lines Feed(std::string_view bytes, size_t pieceSize = 4096)
    {
        Lines all;
        for (size_t at = 0; at < bytes.size(); at += pieceSize) {
            WriteText(m_Output, bytes.substr(at, pieceSize));
            std::ranges::copy(WithoutMarkers(m_Reader.Read(m_Now)), std::back_inserter(all));
        }
        return all;
    }

    Pipe m_Output;
    Pipe m_Error;
    LineReader m_Reader{m_Output, m_Error};
    const LineReader::Clock::time_point m_Now = LineReader::Clock::now();
};

TEST_F(LineReaderTest, SplitsTheSameWayHoweverTheBytesArrive)
{
    const std::pair<std::string_view, Lines> cases[] = {
        {"a\nb\n\n", {"a", "b", ""}},
        {"a\rb\r\n\r\nc\r\r\n", {"a", "b", "", "c"}},
        {"o\0n\0e\0\r\0\n\0\r\0\n\0x\0\n\0"sv, {"one", "", "x"}},
        {"5\0 \0\xAC\x20\r\0\n\0narrow\n"sv, {"5 \xAC", "narrow"}},
        {"a\0binary\n\0\0next\0line\n"sv, {"abinary", "nextline"}},
    };
    for (const auto& [bytes, lines] : cases) {
        for (const size_t pieceSize : {1, 3, 4096})
            EXPECT_EQ(Feed(bytes, pieceSize), lines) << "in pieces of " << pieceSize;
    }
}

TEST_F(LineReaderTest, APauseReturnsABeginningAndTheLineFollowsWhole)
{
    const auto read = [&](std::chrono::milliseconds pause) {
        vector<OutputLine> lines = m_Reader.Read(m_Now + pause);
        std::erase_if(lines, [](const OutputLine& line) { return line.isMarker; });
        return lines.empty() ? OutputLine() : lines[0];
    };

    EXPECT_FALSE(m_Reader.Deadline());
    EXPECT_THAT(Feed("50%"), IsEmpty());
    EXPECT_EQ(m_Reader.Deadline(), m_Now + 100ms);
    EXPECT_EQ(read(99ms).text, "");
    const OutputLine beginning = read(100ms);
    EXPECT_EQ(beginning.text, "50%");
    EXPECT_FALSE(beginning.endsLine);
    EXPECT_FALSE(m_Reader.Deadline());

    for (const char* rest : {" done", "\n"}) {
        WriteText(m_Output, rest);
        const OutputLine line = read(200ms);
        EXPECT_EQ(line.endsLine, *rest == '\n');
        EXPECT_EQ(line.WholeLine(), line.endsLine ? "50% done" : "");
        if (!line.endsLine) {
            EXPECT_EQ(read(300ms).text, rest);
        }
    }
}

TEST_F(LineReaderTest, TheEndOfTheStreamEndsALine)
{
    for (const bool hasPause : {false, true}) {
        LineReader reader(m_Error, m_Output);
        WriteText(m_Output, "last");
        reader.Read(m_Now);
        if (hasPause) {
            EXPECT_FALSE(reader.Read(m_Now + 1h).back().endsLine);
        }
        const vector<OutputLine> rest = reader.ReadRest();
        ASSERT_FALSE(rest.empty());
        EXPECT_EQ(rest.back().WholeLine(), "last");
        EXPECT_TRUE(rest.back().endsLine);
    }

    EXPECT_THAT(Feed("last"), IsEmpty());
    m_Output.CloseWrite();
    EXPECT_THAT(WithoutMarkers(m_Reader.Read(m_Now)), ElementsAre("last"));
    EXPECT_FALSE(m_Reader.Deadline());
}

TEST_F(LineReaderTest, ALateReaderDoesNotBreakALine)
{
    Feed("first ");
    WriteText(m_Output, "half\n");
    EXPECT_THAT(WithoutMarkers(m_Reader.Read(m_Now + 1h)), ElementsAre("first half"));
}

TEST_F(LineReaderTest, SplitsOnlyLinesThatExceedTheLimit)
{
    const std::string longest(LineReader::k_MaxLineLength, 'x');
    const Lines lines = Feed(longest + '\n' + longest + "rest\n");
    EXPECT_TRUE((lines == Lines{longest, longest, "rest"}));
}

TEST_F(LineReaderTest, MarksEachChangeOfStreamAndNeverMixesTheirLines)
{
    WriteText(m_Output, "out");
    WriteText(m_Error, "one\ntwo\n");
    vector<OutputLine> lines = m_Reader.Read(m_Now);
    WriteText(m_Output, "put\nunfinished");
    std::ranges::copy(m_Reader.ReadRest(), std::back_inserter(lines));

    Lines texts;
    for (const OutputLine& line : lines)
        texts.push_back(line.text);
    EXPECT_THAT(texts,
                ElementsAre("--- switching to standard error stream ---", "one", "two",
                            "--- switching to standard output stream ---", "output", "unfinished"));
}

}
