#include <gmock/gmock.h>
#include <zelk/buffer.h>
#include <zelk/instream.h>
#include <zelk/outstream.h>

#include <functional>

#include "support/print.h"

using namespace testing;
using namespace zelk;

namespace {

class Terminal : public OutStream {
public:
    Terminal() : OutStream(-1, false) { UseLocalEOL(); }
};

/// Returns a stream's output and the byte count that it reported.
template <class Stream>
std::pair<std::string, int> Written(const std::function<int(OutStream&)>& write)
{
    DynamicBuffer buffer;
    buffer.BeginUsing();
    Stream out;
    out.Attach(&buffer);
    const int count = write(out);
    out.Close();
    return {std::string(buffer.Address(), buffer.Address() + buffer.Position()), count};
}

class TextStream : public OutStream {
public:
    TextStream() : OutStream(-1, false) {}
};

TEST(TextLine, UsesTheRequestedEndingInFilesAndLFOnTheConsole)
{
    struct Case {
        const char* what;
        std::function<int(OutStream&)> write;
        std::string file;
        std::string terminal;
    };
    const Case cases[] = {
        {"CRLF", [](OutStream& o) { return o.PutEOL(); }, "\r\n", "\n"},
        {"LF", [](OutStream& o) { return o.PutEOL(Stream::eolLF); }, "\n", "\n"},
        {"line", [](OutStream& o) { return o.PutLine("a"); }, "a\r\n", "a\n"},
        {"line with LF", [](OutStream& o) { return o.PutLine("a\nb"); }, "a\r\nb\r\n", "a\nb\n"},
        {"translated", [](OutStream& o) { return o.Put("a\nb", Stream::eolCRLF); }, "a\r\nb",
         "a\nb"},
        {"CR LF stays", [](OutStream& o) { return o.Put("a\r\nb", Stream::eolCRLF); }, "a\r\r\nb",
         "a\nb"},
        {"raw", [](OutStream& o) { return o.Put("a\r\nb\n", Stream::eolRaw); }, "a\r\nb\n",
         "a\nb\n"},
        {"text", [](OutStream& o) { return o.Put("a\r\nb\rc"); }, "a\r\nb\rc", "a\nb\rc"},
        {"no text", [](OutStream& o) { return o.Put(nullptr, Stream::eolCRLF); }, "", ""},
        {"bytes", [](OutStream& o) { return o.Write("a\r\n", 3); }, "a\r\n", "a\r\n"},
    };
    for (const Case& c : cases) {
        EXPECT_THAT(Written<TextStream>(c.write), Pair(c.file, c.file.size())) << c.what;
        EXPECT_THAT(Written<Terminal>(c.write), Pair(c.terminal, c.terminal.size())) << c.what;
    }
}

/// Uses several buffer sizes, so that matches span buffer boundaries.
class TextReading : public TestWithParam<int> {
protected:
    InStream& Reading(const char* text)
    {
        m_Text.Set(const_cast<char*>(text), strlen(text));
        m_Text.Seek(0, Stream::FromBegin);
        m_In.Attach(&m_Text);
        return m_In;
    }

private:
    RAMBlock m_Text;
    InStream m_In{GetParam()};
};

INSTANTIATE_TEST_SUITE_P(Buffers, TextReading, Values(1, 2, 3, 7, -1));

TEST_P(TextReading, AcceptsEveryLineEnding)
{
    InStream& in = Reading("one\r\ntwo\nthree\rfour\n\nsix");
    for (const char* line : {"one", "two", "three", "four", "", "six"}) {
        EXPECT_FALSE(in.EndOfFile());
        EXPECT_EQ(in.Line(), line);
    }
    EXPECT_TRUE(in.EndOfFile());
    EXPECT_EQ(in.Line(), "");
}

TEST_P(TextReading, StopsAtALimit)
{
    InStream& in = Reading("abcdef\r\ngh");
    EXPECT_EQ(in.Line(3), "abc");
    EXPECT_EQ(in.Line(0), "");
    EXPECT_FALSE(in.EndOfLine());
    char rest[8] = "-------";
    EXPECT_EQ(in.Line(rest, 7, false), 3);
    EXPECT_STREQ(rest, "def----");
    EXPECT_TRUE(in.EndOfLine());
    EXPECT_EQ(in.SkipLine(), 0);
    EXPECT_EQ(in.SkipLine(), 2);
    EXPECT_TRUE(in.EndOfLine());
}

TEST_P(TextReading, FindsCharacters)
{
    InStream& in = Reading("ab,cd;ef");
    EXPECT_EQ(in.UntilOneOf(",;"), "ab");
    EXPECT_EQ(in.Read(), ',');
    EXPECT_EQ(in.SkipToOneOf(",;"), 2);
    EXPECT_EQ(in.SkipTo(';'), 0);
    EXPECT_EQ(in.SkipTo('x'), 3);
    EXPECT_TRUE(in.EndOfFile());
}

TEST_P(TextReading, ScansBackwards)
{
    InStream& in = Reading("abc\nxyz\n\nend");
    EXPECT_EQ(in.BackLine(), 0);
    in.SkipLine();
    in.SkipLine();
    EXPECT_EQ(in.BackLine(), -4);
    EXPECT_EQ(in.Line(), "xyz");
    EXPECT_EQ(in.BackTo('b'), -6);
    EXPECT_EQ(in.Line(), "c");

    while (!in.EndOfFile())
        in.SkipLine();
    EXPECT_EQ(in.BackLine(), -3);
    EXPECT_EQ(in.Line(), "end");
    EXPECT_EQ(in.BackTo('?'), -12);
    EXPECT_EQ(in.Line(), "abc");
}

}
