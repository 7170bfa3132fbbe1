#include <gmock/gmock.h>
#include <plonix/groupvalues.h>
#include <plonix/parametervalues.h>

#include "support/mutate.h"
#include "support/print.h"

using namespace plonix;
using namespace testing;

namespace {

Parameter WithSettings(Parameter::TYPE kind, OptionMap settings)
{
    return Parameter(kind, 0, std::move(settings), {}, {});
}

/// A group with the sub-parameters -x, -y (quoted) and -p:low, which is also spelt -p:high.
Parameter SwitchGroup(const char* internalSeparator)
{
    Parameter group =
        WithSettings(Parameter::Parameters, {{"InternalSeparator", internalSeparator}});
    MutableParameterInfo editor(group);
    editor.NewParam(Parameter::Text).SetName("-x");
    MutableParameterInfo quoted = editor.NewParam(Parameter::File);
    quoted.SetName("-y");
    quoted.SetFlags(Parameter::Enquote);
    MutableParameterInfo priority = editor.NewParam(Parameter::Alternate);
    priority.SetName("-p:low");
    priority.SetAlternate("-p:high");
    return group;
}

}

TEST(ListValue, KeepsEmptyItemsOnlyIfAllowed)
{
    const Parameter strict(Parameter::TextList);
    EXPECT_EQ(strict.List_Pack({"a", "", "b"}), "a;b");
    EXPECT_THAT(strict.List_Unpack(" a ; ; \"b;c\" "), ElementsAre("a", "\"b;c\""));

    const Parameter lenient =
        WithSettings(Parameter::TextList, {{"AllowEmpty", "yes"}, {"Separator", "||"}});
    EXPECT_EQ(lenient.List_Pack({"", "a", "", "b", ""}), "a||||b||");
    EXPECT_THAT(lenient.List_Unpack("a||||b|c||"), ElementsAre("a", "", "b|c"));
}

TEST(MultiValue, AddressesFieldsByPositionAndName)
{
    const Parameter size = WithSettings(Parameter::Multi, {{"Names", R"(W,H\,h,D)"}});

    EXPECT_THAT(size.Multi_GetFields(), ElementsAre("W", "H,h", "D"));
    EXPECT_TRUE(size.Multi_HasField("d"));
    EXPECT_FALSE(size.Multi_HasField("X"));
    EXPECT_EQ(size.Multi_Assemble({"", "2", "3"}), " 2 3");
    EXPECT_THAT(size.Multi_Disassemble("1 2"), ElementsAre("1", "2", ""));
    EXPECT_THAT(size.Multi_Disassemble("1 2 3 4"), SizeIs(4));
    EXPECT_EQ(size.Multi_GetField("1 2", "h,H"), "2");
    EXPECT_EQ(size.Multi_GetField("1 2 3 4", "X"), "");
    EXPECT_EQ(size.Multi_GetField("1 2", 7), "");
}

TEST(GroupValue, UnpacksAndPacksBack)
{
    const struct {
        const char* internalSeparator;
        const char* text;
        OptionMap values;
    } cases[] = {
        {" ", "-x 5 6 -y", {{"-x", "5 6"}, {"-y", ""}}},
        {" ", "7 -x 1", {{"", "7"}, {"-x", "1"}}},
        {" ", "-x \"a -y\"", {{"-x", "\"a -y\""}}},
        {":", R"(-x:C:\a.exr)", {{"-x", R"(C:\a.exr)"}}},
        {":", R"(-p:low -x:1 S:\a -5 -)", {{"-p:low", ""}, {"-x", R"(1 S:\a -5 -)"}}},
        {":", "-p:high", {{"-p:high", ""}}},
        {"::", "-x::a::b", {{"-x", "a::b"}}},
    };
    for (const auto& [internalSeparator, text, values] : cases) {
        const Parameter group = SwitchGroup(internalSeparator);
        EXPECT_EQ(group.SubParam_StringToMap(text), values) << text;
        EXPECT_EQ(group.SubParam_MapToString(values), text);
    }
    EXPECT_EQ(SwitchGroup(":").SubParam_GetValue("-x:1 -X:2", "-x"), "2");
}

TEST(GroupValue, EndsAnOptionBeforeOneThatIsUnknown)
{
    const struct {
        const char* internalSeparator;
        const char* text;
        OptionMap values;
    } cases[] = {
        {" ", R"(-x S:\out\ -proj beauty)", {{"", "-proj beauty"}, {"-x", R"(S:\out\)"}}},
        {":", "-x:1 width:5 6 -y:2", {{"", "width:5 6"}, {"-x", "1"}, {"-y", "2"}}},
        {":", "-x:1 \"width:5\"", {{"-x", "1 \"width:5\""}}},
    };
    for (const auto& [internalSeparator, text, values] : cases)
        EXPECT_EQ(SwitchGroup(internalSeparator).SubParam_StringToMap(text), values) << text;
}

TEST(GroupValue, KeepsWhatAnEditLeavesAlone)
{
    const Parameter group = SwitchGroup(" ");
    const auto edit = [&](const char* text, const std::optional<String>& replacement) {
        return EditGroupValue(group, text, [&](auto&, auto&, const String& value) {
            return value == "old" ? replacement : std::optional(value);
        });
    };
    EXPECT_EQ(edit("7  -x  old  -mine \"a  b\" -y old  -X 1 ", "n w"),
              "7  -x n w  -mine \"a  b\" -y \"n w\"  -X 1 ");
    EXPECT_EQ(edit("-x old -mine 1 -y old", std::nullopt), "-mine 1");
    EXPECT_EQ(edit("-x old", std::nullopt), "");
}

TEST(GroupValue, QuotesOnlyFlaggedValuesThatNeedIt)
{
    const Parameter group = SwitchGroup(" ");
    EXPECT_EQ(group.SubParam_MapToString({{"-x", "a b"}, {"-y", "c d"}}), "-x a b -y \"c d\"");
    EXPECT_EQ(group.SubParam_MapToString({{"-y", "\"c d\""}}), "-y \"c d\"");
    EXPECT_EQ(group.SubParam_MapToString({{"-y", "/a/\"c d\" e"}}), "-y /a/\"c d\" e");
    EXPECT_EQ(group.SubParam_MapToString({{"-y", "c"}}), "-y c");
}

TEST(GroupValue, SurvivesDamage)
{
    for (const char* internalSeparator : {":", ""}) {
        const Parameter group = SwitchGroup(internalSeparator);
        test::Mutate(R"(7 -p:low -x:C:\a -y:"b c")", [&](const std::string& text) {
            group.SubParam_MapToString(group.SubParam_StringToMap(text));
            EXPECT_EQ(EditGroupValue(group, text, [](auto&, auto&, auto& value) { return value; }),
                      text);
        });
    }
}

TEST(IDList, SkipsItemsThatAreNotIDs)
{
    const String text = UID::Full.ToString() + ", word, " + UID::Null.ToString();
    EXPECT_THAT(StringToUIDs(text), ElementsAre(UID::Full, UID::Null));
    EXPECT_THAT(StringToUIDSet(text + ',' + text), ElementsAre(UID::Null, UID::Full));
}
