#include <gmock/gmock.h>
#include <plonix/json.h>
#include <plonix/stringhelpers.h>

#include "support/mutate.h"
#include "support/print.h"

using namespace plonix;
using namespace testing;

namespace {

constexpr UID k_OptionsID("11111111-1111-1111-1111-111111111111");
constexpr UID k_OptionsParent("22222222-2222-2222-2222-222222222222");

}

TEST(OptionString, WritesEachIDOnce)
{
    using enum OptionsToStringMode;
    const OptionMap options = {{"a", "x\"\\"}, {"Parent", "p"}};
    const String id = k_OptionsID.ToString();
    const String parent = k_OptionsParent.ToString();

    EXPECT_EQ(OptionsToString(options, Object), R"({"a":"x\"\\","Parent":"p"})");
    EXPECT_EQ(OptionsToString(options, Object, UID::Null, k_OptionsParent),
              OptionsToString(options, Object));
    EXPECT_EQ(OptionsToString(options, Object, k_OptionsID),
              R"({"id":")" + id + R"(","parent":")" + UID::Null.ToString() + R"(","a":"x\"\\"})");
    EXPECT_EQ(OptionsToString(options, Lines, k_OptionsID),
              "id = " + id + "\na = x\"\\\nParent = p\n");
    EXPECT_EQ(OptionsToString(options, Lines, UID::Null, k_OptionsParent),
              "parent = " + parent + "\na = x\"\\\n");
    EXPECT_EQ(OptionsToString({}, Lines), "");
}

TEST(OptionString, WritesListedNamesInTheirOrder)
{
    using enum OptionsToStringMode;
    const OptionMap options = {{"a", "1"}, {"b", "2"}};

    EXPECT_EQ(OptionsToString(options, {"B", "missing", "a"}, Object),
              R"({"B":"2","missing":"","a":"1"})");
    EXPECT_EQ(OptionsToString(options, {"PARENT", "Id"}, Lines, UID::Null, k_OptionsParent),
              "PARENT = " + k_OptionsParent.ToString() + "\nId = " + UID::Null.ToString() + "\n");
}

TEST(OptionString, ReadsBackAnyBytes)
{
    String everyByte;
    for (int byte = 0; byte < 256; ++byte)
        everyByte += static_cast<char>(byte);
    const String values[] = {everyByte, "",       " a ",       "\"",   "\\",
                             "\\\"",    "\"\\\\", "{a=b,c:d}", "\r\n", String('x', 70'000)};

    for (const String& value : values) {
        const OptionMap options = {{"a, \"b\"=", value}, {"z", value}};
        const String text =
            OptionsToString(options, OptionsToStringMode::Object, k_OptionsID, k_OptionsParent);
        UID id;
        UID parent;
        EXPECT_EQ(StringToOptions(text, &id, &parent), options);
        EXPECT_EQ(id, k_OptionsID);
        EXPECT_EQ(parent, k_OptionsParent);
    }
}

TEST(OptionString, ReadsHandWrittenForms)
{
    const std::pair<const char*, OptionMap> cases[] = {
        {"", {}},
        {" {{ a = 1 , b:2 }} ", {{"a", "1"}, {"b", "2"}}},
        {R"(a=C:/x,b="C:/x")", {{"a", "C"}, {"b", "C:/x"}}},
        {"Name=1,NAME=2", {{"Name", "2"}}},
        {",a", {{"", ""}, {"a", ""}}},
        {"ID=7", {{"ID", "7"}}},
        {"a=\"", {{"a", ""}}},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_EQ(StringToOptions(text), expected) << text;
}

TEST(OptionString, SurvivesDamage)
{
    test::Mutate(R"({"id":"11111111-1111-1111-1111-111111111111","a":"x\"\\",b=2})",
                 [](const std::string& text) {
                     UID id;
                     StringToOptions(text, &id, &id);
                     StringToStrings(text);
                     SplitSearchStrings(text);
                 });
}

TEST(StringList, EscapesSeparatorsAndDropsOuterEmptyStrings)
{
    const vector<String> strings = {"a,b", "", "c\\", "\\,"};
    EXPECT_EQ(StringsToString(strings), R"(a\,b,,c\\,\\\,)");
    EXPECT_EQ(StringToStrings(StringsToString(strings)), strings);
    EXPECT_THAT(StringToStrings(StringsToString({"", "x", ""})), ElementsAre("x"));
    EXPECT_THAT(StringToStrings(R"("a b" c\ d)", ' '), ElementsAre("\"a b\"", "c d"));
}

TEST(StringList, QuotesEncloseOnlyWholeSearchStrings)
{
    const std::pair<const char*, vector<String>> cases[] = {
        {R"(Cannot find file ";Cannot open ")", {R"(Cannot find file ")", R"(Cannot open ")"}},
        {R"(24" plate;"a ; b" ; "c";d)", {R"(24" plate)", "a ; b", "c", "d"}},
        {R"("a" or "b";"c)", {R"("a" or "b")", R"("c)"}},
        {R"(a\;b;C:\d\\;e)", {"a;b", R"(C:\d\\)", "e"}},
        {R"(";;"";" in ")", {R"(")", " in "}},
        {R"(\" not found;Cannot open ";"say \"a;b\"")",
         {R"(" not found)", R"(Cannot open ")", R"(say "a;b")"}},
        {"a; b ;", {"a", " b "}},
    };
    for (const auto& [list, strings] : cases)
        EXPECT_EQ(SplitSearchStrings(list), strings) << list;
    EXPECT_THAT(SplitSearchStrings("a;b||\"c||d\"", "||"), ElementsAre("a;b", "c||d"));
}

TEST(StringList, MergeKeepsTheRestOfTheLongerList)
{
    const char* const longer[] = {"a", "B", "x", "Y"};
    const char* const shorter[] = {"b", "C"};
    EXPECT_THAT(MergeSortedStrings(longer, shorter), ElementsAre("a", "B", "C", "x", "Y"));
    EXPECT_THAT(MergeSortedStrings(shorter, longer), ElementsAre("a", "b", "C", "x", "Y"));
}

TEST(QuoteJSON, EscapesControlCharactersButNotUTF8)
{
    EXPECT_EQ(QuoteJSON("\\\"/\b\f\n\r\t"), R"("\\\"\/\b\f\n\r\t")");
    EXPECT_EQ(QuoteJSON(String("\0\x1f \xC3\xA9", 5)), "\"\\u0000\\u001f \xC3\xA9\"");
}
