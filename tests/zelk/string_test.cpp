#include "support/print.h"

#include <gtest/gtest.h>
#include <zelk/exception.h>
#include <zelk/string.h>

#include <cmath>
#include <limits>

using namespace zelk;

namespace {

int Sign(int n)
{
    return (n > 0) - (n < 0);
}

TEST(String, ComparesBytesAsSignedUpToTheFirstZero)
{
    struct Case {
        String a, b;
        int exact, noCase;
    };
    for (const Case& c : {
             Case{"", "", 0, 0},
             {"ab", "abc", -1, -1},
             {"ABC", "abd", -1, -1},
             {"Abc", "aBC", -1, 0},
             {"[", "a", -1, -1}, // between the upper-case and lower-case letters
             {"Z", "[", -1, 1},
             {"\xE9", "a", -1, -1},
             {"\xC4", "\xE4", -1, -1}, // only ASCII folds
             {String("ab\0x", 4), "ab", 0, 0},
             {"a longer common beginning, then A", "a longer common Beginning, then b", 1, -1},
         }) {
        SCOPED_TRACE(c.a + " and " + c.b);
        EXPECT_EQ(Sign(c.a.Compare(c.b)), c.exact);
        EXPECT_EQ(Sign(c.b.Compare(c.a)), -c.exact);
        EXPECT_EQ(Sign(c.a.CompareNoCase(c.b)), c.noCase);
        EXPECT_EQ(Sign(c.b.CompareNoCase(c.a)), -c.noCase);
        EXPECT_EQ(String::ciless()(c.a, c.b), c.noCase < 0);
        EXPECT_EQ(c.a %= c.b, c.noCase == 0);
    }

    EXPECT_LT(String("a"), "\xE9");
    EXPECT_NE(String("ab\0x", 4), "ab");
}

TEST(String, TreatsANullPointerAsEmpty)
{
    const char* none = nullptr;
    String text = "a";
    EXPECT_EQ(text + none, "a");
    EXPECT_EQ(none + text, "a");
    EXPECT_EQ(text += none, "a");
    EXPECT_NE(text, none);
    EXPECT_EQ(text = none, none);
}

TEST(String, FindsSubstrings)
{
    const String text = "One two, one TWO";
    EXPECT_EQ(text.Find("two"), 4);
    EXPECT_EQ(text.Find("two", 5), -1);
    EXPECT_EQ(text.Find("", 2), 2);
    EXPECT_EQ(text.Find("", 17), -1);
    EXPECT_EQ(text.FindNoCase("TWO", 5), 13);
    EXPECT_EQ(text.FindNoCase("two!"), -1);
    EXPECT_EQ(text.FindNoCase("one", 99), -1);
    EXPECT_EQ(text.ReverseFind("one"), 9);
    EXPECT_EQ(text.ReverseFind("o", 8), 6);
    EXPECT_EQ(text.ReverseFind(""), 16);
    EXPECT_EQ(text.FindOneOf(",w"), 5);
    EXPECT_EQ(text.FindOneNotOf("One "), 4);
    EXPECT_EQ(text.ReverseFindOneOf(",w"), 7);
    EXPECT_EQ(text.ReverseFindOneNotOf("TWO"), 12);

    EXPECT_TRUE(text.Contains(""));
    EXPECT_FALSE(text.Contains("", false));
    EXPECT_FALSE(text.Contains("ONE"));
    EXPECT_TRUE(text.Contains("ONE", false));
    EXPECT_TRUE(text.StartsWithOneOf("NO"));
    EXPECT_FALSE(text.EndsWithOneOf(""));
    EXPECT_FALSE(String::Null.EndsWithOneOf("a"));
}

TEST(String, ExtractsSubstrings)
{
    const String text = "a.b.c";
    EXPECT_EQ(text.Left(9), text);
    EXPECT_EQ(text.Right(3), "b.c");
    EXPECT_EQ(text.Right(6), "");
    EXPECT_EQ(text.Mid(2), "b.c");
    EXPECT_EQ(text.Mid(2, 1), "b");
    EXPECT_EQ(text.Mid(7), "");

    EXPECT_EQ(text.LeftFirst("."), "a");
    EXPECT_EQ(text.LeftFirst(".", true, 2), "a.b.");
    EXPECT_EQ(text.LeftLast("."), "a.b");
    EXPECT_EQ(text.LeftLast(".", true, 2), "a.");
    EXPECT_EQ(text.RightFirst("."), "b.c");
    EXPECT_EQ(text.RightFirst(".", true), ".b.c");
    EXPECT_EQ(text.RightLast("."), "c");
    EXPECT_EQ(text.RightLast(".b", true), ".b.c");
    EXPECT_EQ(text.RightLast("x"), text);

    EXPECT_EQ(text.LeftFirstOneOf("bc"), "a.");
    EXPECT_EQ(text.LeftLastOneNotOf("c."), "a.");
    EXPECT_EQ(text.RightFirstOneNotOf("a"), "b.c");
    EXPECT_EQ(text.RightLastOneOf("."), "c");
    EXPECT_EQ(text.RightLastOneOf("x"), text);
}

TEST(String, EditsAndRejectsPositionsPastTheEnd)
{
    String text = "abcdef";
    EXPECT_EQ(text.Insert(6, "g").Delete(0, 1).Erase(4), "bcde");
    EXPECT_EQ(text.Replace(1, 2, "--"), "b--e");
    EXPECT_EQ(text.Replace(9, 1, "!"), "b--e!");
    EXPECT_THROW(text.Insert(6, "x"), std::out_of_range);
    EXPECT_THROW(text.Delete(6, 1), std::out_of_range);
    EXPECT_THROW(std::as_const(text)[5], std::out_of_range);
    EXPECT_EQ(text, "b--e!");

    // Arguments that point into the string itself
    text = "0123456789";
    text.Copy(text.c_str() + 2, 8);
    text += text;
    EXPECT_EQ(text.Replace(text, text + "."), "2345678923456789.");
}

TEST(String, ReplacesFromLeftToRight)
{
    EXPECT_EQ(String("aaa").Replace("a", "b"), "bbb");
    EXPECT_EQ(String("aaa").Replace("aa", "a"), "aa");
    EXPECT_EQ(String("aAa").Replace("A", "x", false), "xxx");
    EXPECT_EQ(String("aAa").Replace("", "x"), "aAa");
    EXPECT_EQ(String("a,,b;c").ReplaceAny(",;", "_"), "a__b_c");
    EXPECT_EQ(String("a,,b;c").ReplaceAny(",;", ""), "abc");
}

TEST(String, Trims)
{
    EXPECT_EQ(String(" \t\r\n\v\fa b ").Trim(), "a b");
    EXPECT_EQ(String("   ").Trim(), "");
    EXPECT_EQ(String("--a-").TrimLeft("-"), "a-");
    EXPECT_EQ(String("-a--").TrimRight("-"), "-a");
}

TEST(String, ChangesTheCaseOfAsciiLetters)
{
    EXPECT_EQ(String("Straße Ä1").MakeUpper(), "STRAßE Ä1");
    EXPECT_EQ(String("ÄB").to_lower(), "Äb");
    EXPECT_EQ(String("hELLO\twORLD").MakeWordUpper(), "Hello\tWorld");
    EXPECT_EQ(String("a-b c").MakeWordUpper('-'), "A-B c");
}

TEST(String, WrapsAtTheLastBreakThatFits)
{
    String text = "the quick brown fox";
    EXPECT_EQ(text.Wrap(10, "\n"), 2);
    EXPECT_EQ(text, "the quick \nbrown fox");

    text = "abcdefgh,i";
    EXPECT_EQ(text.Wrap(3, "|"), 4);
    EXPECT_EQ(text, "abc|def|gh,|i");

    text = "abcdef";
    EXPECT_EQ(text.Wrap(4, "|", "b"), 2);
    EXPECT_EQ(text, "ab|cdef");
    EXPECT_EQ(text.Wrap(8, "|"), 1);
    EXPECT_EQ(text.Wrap(0, "|"), 7);
    EXPECT_EQ(String().Wrap(4, "|"), 0);

    for (const int width : {1, 5}) {
        text = "日本語";
        EXPECT_EQ(text.Wrap(width, "|"), 3);
        EXPECT_EQ(text, "日|本|語");
    }
}

TEST(String, ParsesAndClampsNumbers)
{
    struct Case {
        const char* text;
        int asInt;
        unsigned asUint;
        int64 asInt64;
        uint64 asUint64;
    };
    constexpr int64 k_Max = std::numeric_limits<int64>::max();
    for (const Case& c : {
             Case{"", 0, 0, 0, 0},
             {" 42x", 42, 42, 42, 42},
             {"abc", 0, 0, 0, 0},
             {"-1", -1, 4294967295, -1, 0},
             {"+7", 7, 7, 7, 0},
             {"0x1F", 0, 0, 0, 31},
             {"0X", 0, 0, 0, 0},
             {"017", 17, 17, 17, 15},
             {"019", 19, 19, 19, 17},
             {"2147483648", 2147483647, 2147483648, 2147483648, 2147483648},
             {"-2147483649", -2147483648, 2147483647, -2147483649, 0},
             {"-4294967296", -2147483648, 4294967295, -4294967296, 0},
             {"9223372036854775808", 2147483647, 4294967295, k_Max, 9223372036854775808u},
             {"18446744073709551617", 2147483647, 4294967295, k_Max, 1},
         }) {
        SCOPED_TRACE(c.text);
        const String text = c.text;
        EXPECT_EQ(text.Int(), c.asInt);
        EXPECT_EQ(text.Uint(), c.asUint);
        EXPECT_EQ(text.Int64(), c.asInt64);
        EXPECT_EQ(text.Uint64(), c.asUint64);
    }
    EXPECT_EQ(String("ff").Int(16), 255);

    constexpr double k_Infinity = std::numeric_limits<double>::infinity();
    EXPECT_EQ(String(" -1.5e3 s").Float64(), -1500);
    EXPECT_EQ(String("+0x1.8p1").Float64(), 3);
    EXPECT_EQ(String("1e999").Float64(), k_Infinity);
    EXPECT_EQ(String("-1e39").Float32(), -k_Infinity);
    EXPECT_TRUE(std::isnan(String("nan").Float64()));
    EXPECT_EQ(String("").Float64(), 0);
}

TEST(String, ParsesBooleans)
{
    for (const char* text : {"on", "Yes", "TRUE", "1", "0x10", "2"})
        EXPECT_TRUE(String(text).Bool()) << text;
    for (const char* text : {"", "OFF", "no", "false", "0", "maybe", "-1"})
        EXPECT_FALSE(String(text).Bool()) << text;
}

TEST(String, FormatsNumbers)
{
    EXPECT_EQ(String("n").AppendSigned(-7, 4, ' '), "n  -7");
    EXPECT_EQ(String().AppendSigned(std::numeric_limits<int64>::min()), "-9223372036854775808");
    EXPECT_EQ(String().AppendUnsigned(123, 2), "123");
    EXPECT_EQ(String("#").AppendHex(26, 8, true, true), "#0x0000001A");
    EXPECT_EQ(String().AppendHex(26), "1a");

    String text;
    EXPECT_EQ(text = 0.5, "0.5");
    EXPECT_EQ(text = 1e20, "1e+20");
    EXPECT_EQ(text = 1234567.0, "1.23457e+06");
    EXPECT_EQ(text = 0.1f, "0.1");
}

TEST(String, SupportsPerlRegularExpressions)
{
    EXPECT_TRUE(String("shot_0042").RegexMatch("shot_\\d{4}"));
    EXPECT_FALSE(String("my shot_0042").RegexMatch("shot_\\d{4}"));

    String text = "a1 b22";
    text.RegexReplace("([a-z])(\\d+)", "$2$1<$&>");
    EXPECT_EQ(text, "1a<a1> 22b<b22>");
}

TEST(String, ThrowsForUnusableRegularExpressions)
{
    String text(std::string(100, 'a'));
    for (const char* pattern : {"(", "(a*)*(a*)*(a*)*b"}) {
        try {
            text.RegexMatch(pattern);
            ADD_FAILURE() << pattern;
        } catch (const Exception& e) {
            EXPECT_EQ(e.Module(), "String");
            EXPECT_EQ(e.Error(), Err::BadArgument);
            EXPECT_TRUE(e.Message().Contains(pattern));
        }
        EXPECT_THROW(text.RegexReplace(pattern, ""), Exception);
    }
    EXPECT_EQ(text.Length(), 100);
}

}
