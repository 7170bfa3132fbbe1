#include "support/print.h"
#include "support/sandbox.h"

#include <gmock/gmock.h>
#include <zelk/exception.h>
#include <zelk/format.h>
#include <zelk/tokenizer.h>

#include <clocale>
#include <filesystem>
#include <fstream>

using namespace zelk;
using testing::ElementsAre;

namespace {

[[gnu::format(printf, 3, 4)]] int Bounded(char* buffer, size_t size, const char* format, ...)
{
    va_list args;
    va_start(args, format);
    const int length = rvsnprintf(buffer, size, format, args);
    va_end(args);
    return length;
}

/// Switches the process to a locale with a decimal comma.
void UseDecimalComma()
{
    // A minimal compiled locale, because the machine may not have a suitable one installed.
    constexpr unsigned char k_Numbers[] = {
        0x14, 0x11, 0x03, 0x20, 6,   0, 0,  0, 32,  0, 0,  0, 34,  0,   0,   0,   36,  0,
        0,    0,    40,   0,    0,   0, 44, 0, 0,   0, 48, 0, 0,   0,   ',', 0,   '.', 0,
        3,    3,    0,    0,    ',', 0, 0,  0, '.', 0, 0,  0, 'A', 'N', 'S', 'I', 0};
    const std::string folder = test::Folder() + "/comma";
    std::filesystem::create_directory(folder);
    std::ofstream(folder + "/LC_NUMERIC")
        .write(reinterpret_cast<const char*>(k_Numbers), sizeof k_Numbers);
    setenv("LOCPATH", test::Folder().c_str(), 1);
    ASSERT_STREQ(setlocale(LC_NUMERIC, "comma"), "comma");
}

TEST(Format, FormatsStringsOfAnyLength)
{
    for (int length : {0, 191, 192, 193, 5000}) {
        const String text('x', length);
        EXPECT_EQ(SFormat("%s", text.c_str()), text);
        EXPECT_EQ(SFormat("%s%d", text.c_str(), 12), text + "12");
    }
}

TEST(Format, FillsABufferToItsLastByte)
{
    char buffer[] = "??????";
    EXPECT_EQ(Bounded(buffer, 5, "%d", 123), 3);
    EXPECT_STREQ(buffer, "123");
    EXPECT_EQ(Bounded(buffer, 5, "%d", 12345), 5);
    EXPECT_STREQ(buffer, "12345?");
    EXPECT_EQ(Bounded(buffer, 5, "%d", 9876543), 7);
    EXPECT_STREQ(buffer, "98765?");
}

TEST(Format, EscapesUnprintableBytes)
{
    EXPECT_EQ(ForcePrintable("a\tb~\x7F\xE9"), "a[9]b~[127][-23]");
}

TEST(Format, NumbersIgnoreTheLocale)
{
    UseDecimalComma();
    char buffer[8];
    snprintf(buffer, sizeof buffer, "%.1f", 0.5);
    ASSERT_STREQ(buffer, "0,5");

    String text;
    EXPECT_EQ(SFormat("%.2f", 0.5), "0.50");
    EXPECT_EQ(text = 0.5, "0.5");
    EXPECT_EQ(String("0.5").Float64(), 0.5);

    snprintf(buffer, sizeof buffer, "%.1f", 0.5);
    EXPECT_STREQ(buffer, "0,5") << "The program's locale must be restored";
    setlocale(LC_NUMERIC, "C");
}

TEST(Tokenizer, IgnoresQuotedAndEscapedDelimiters)
{
    using Pieces = vector<String>;
    struct Case {
        StringTokenizer tokenizer;
        Pieces pieces;
    };
    using Any = StringTokenizer::AnyOf;
    const vector<StringTokenizer::Quotes> brackets{{'(', ')'}, {'[', ']'}, {'|', '|'}};
    for (const Case& c : {
             Case{{"", ','}, {}},
             {{"a,b,,c,", ','}, {"a", "b", "", "c"}},
             {{"a,b,,c,", ',', true}, {"a,", "b,", ",", "c,"}},
             {{"x,|y,z|,w", ',', false, '|'}, {"x", "|y,z|", "w"}},
             {{"a^,b,c^^,d", ',', false, '"', '^'}, {"a^,b", "c^^", "d"}},
             {{"\"a,b", ','}, {"\"a,b"}},
             {{"a--b---c", "--"}, {"a", "b", "-c"}},
             {{"a--b", "--", true}, {"a--", "b"}},
             {{"a\"b", ""}, {"a", "\"", "b"}},
             {{"a;b,\"c;d\"", Any{",;"}}, {"a", "b", "\"c;d\""}},
             {{"f(a,[b,c]),d", ',', brackets}, {"f(a,[b,c])", "d"}},
             {{"(|),|),a", ',', brackets}, {"(|),|)", "a"}},
         })
        EXPECT_EQ(c.tokenizer.GetAll(), c.pieces);
}

TEST(Tokenizer, ReturnsTokensAndTheirOffsets)
{
    StringTokenizer tokenizer("a,b,,c,", ',');
    String piece;
    vector<int> places;
    while (tokenizer.HasMore()) {
        places.push_back(tokenizer.CurrentPos());
        ASSERT_TRUE(tokenizer.GetNext(piece));
    }
    EXPECT_THAT(places, ElementsAre(0, 2, 4, 5));
    EXPECT_EQ(tokenizer.CurrentPos(), 7);
    EXPECT_EQ(piece, "c");
    EXPECT_EQ(tokenizer.GetChunk(1), "b");
    EXPECT_EQ(tokenizer.GetChunk(4), "");

    EXPECT_FALSE(tokenizer.GetNext(piece));
    EXPECT_EQ(piece, "c");
    EXPECT_THROW(tokenizer.GetNext(), Exception);
}

}
