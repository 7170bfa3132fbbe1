#include <gmock/gmock.h>
#include <plonix/parameterrows.h>
#include <plonix/plonixobject.h>
#include <plonix/product.h>
#include <zelk/exception.h>

#include "support/print.h"

using namespace plonix;
using namespace testing;

namespace {

Parameter ParameterFromRow(const ParameterRow& row)
{
    Product product("", UID::Null, /*standardParameters=*/false);
    return **AddRow(product, row);
}

String SubParamNames(const Parameter& group)
{
    String names;
    for (const Parameter& parameter : group.GetSubParams())
        names += parameter.GetName();
    return names;
}

constexpr ChoiceRows k_LowAndHigh = {{"lo", "Low"}, {"hi", "High"}};

TEST(Parameter, TranslatesFlagAndKindNames)
{
    const std::pair<const char*, int> cases[] = {{"pARAMETER", 0x400}, {"JobParameter", 0x400},
                                                 {"Command", 0x20000}, {"Text", 1},
                                                 {"Choice", 11},       {"Alternate", 20},
                                                 {"LastError", 21},    {" Required", 0},
                                                 {"Invalid", 0},       {"", 0}};
    for (const auto& [name, number] : cases)
        EXPECT_EQ(STranslateParameterFlag(name), number) << name;

    const std::pair<int, const char*> kinds[] = {
        {-2, "Unknown!"}, {-1, "Invalid"}, {0, "None"}, {20, "Alternate"}, {21, "Unknown!"}};
    for (const auto& [number, name] : kinds)
        EXPECT_STREQ(Parameter(static_cast<Parameter::TYPE>(number)).GetTypeString(), name);
}

TEST(Parameter, AValueThatIsNoChoiceIsReadAsAPosition)
{
    const Parameter choice = ParameterFromRow({.name = "Q", .choices = k_LowAndHigh});
    const std::pair<String, const char*> cases[] = {
        {"hi", "High"}, {"1", "High"}, {"2", "2"}, {"HI", "Low"}};
    for (const auto& [value, display] : cases)
        EXPECT_EQ(choice.GetDisplay(value), display) << value;

    const Parameter strict = ParameterFromRow(
        {.name = "Q", .flags = Parameter::NoParamDefault, .choices = k_LowAndHigh});
    EXPECT_EQ(strict.GetDisplay("1"), "1");
    EXPECT_EQ(strict.GetChoice("High"), "hi");
    EXPECT_EQ(strict.GetChoice("high"), "");
    EXPECT_EQ(strict.GetChoice(2), "");
}

TEST(Parameter, CustomBooleanStringsTakePrecedence)
{
    const Parameter inverted = ParameterFromRow(
        {.name = "B", .settings = {{Setting::True, "-skip"}, {Setting::False, "on"}}});
    const std::tuple<const char*, bool, BoolOverride> cases[] = {
        {"-SKIP", true, BoolOverride::True},      {"On", false, BoolOverride::False},
        {"1", true, BoolOverride::True},          {"0", false, BoolOverride::False},
        {"yes", true, BoolOverride::UseOverride}, {"", false, BoolOverride::UseOverride}};
    for (const auto& [text, isTrue, state] : cases) {
        EXPECT_EQ(inverted.Bool_IsTrue(text), isTrue) << text;
        EXPECT_EQ(inverted.BoolOverride_FromString(text), state) << text;
    }
    EXPECT_EQ(inverted.BoolOverride_ToString(BoolOverride::True), "-skip");
    EXPECT_EQ(inverted.BoolOverride_ToString(BoolOverride::UseOverride), "Engine Default");
}

TEST(Parameter, ReadsNumberRanges)
{
    const std::tuple<const char*, double, double> cases[] = {
        {"-5|100", -5, 100}, {"5", 5, 5}, {"0.5|2.5", 0.5, 2.5}, {"", 0, 0}};
    for (const auto& [range, lowest, highest] : cases) {
        const Parameter number =
            ParameterFromRow({.name = "N", .settings = {{Setting::Range, range}}});
        std::pair<double, double> real;
        std::pair<int, int> whole;
        number.Number_GetRange(real.first, real.second);
        number.Number_GetRange(whole.first, whole.second);
        EXPECT_THAT(real, Pair(lowest, highest)) << range;
        EXPECT_THAT(whole, Pair(int(lowest), int(highest))) << range;
    }
}

TEST(Parameter, RecognisesItsDefaultByKind)
{
    const struct {
        Parameter::TYPE type;
        const char* standard;
        const char* value;
        bool isDefault;
    } cases[] = {
        {Parameter::Int, "10", "010", true},
        {Parameter::Uint, "10", "010", false}, // octal
        {Parameter::Float, "1.5", "1.50", true},
        {Parameter::Uint, "", "0", false},
        {Parameter::Int, "0", "", true},
        {Parameter::ID, "ab", "AB", true},
        {Parameter::Text, "ab", "AB", false},
        {Parameter::Choice, "lo", "Low", true},
        {Parameter::Bool, "no", "false", true},
        {Parameter::Bool, "", "no", true},
        {Parameter::Bool, "", "-enable", false},
        {Parameter::BoolOverride, "no", "0", true},
        {Parameter::BoolOverride, "", "Engine Default", true},
        {Parameter::BoolOverride, "Engine Default", "no", false},
    };
    for (const auto& [type, standard, value, isDefault] : cases) {
        const Parameter parameter = ParameterFromRow({.name = "P",
                                                      .type = type,
                                                      .defaultValue = standard,
                                                      .choices = k_LowAndHigh,
                                                      .settings = {{Setting::True, "-enable"}}});
        EXPECT_EQ(parameter.IsDefault(value), isDefault) << standard << " and " << value;
    }
}

TEST(Parameter, OnlyJobParametersFallBackToTheirDefault)
{
    const std::pair<int, const char*> cases[] = {
        {Parameter::JobParameter, "lo"},
        {Parameter::JobParameter | Parameter::NoParamDefault, ""},
        {Parameter::Option, ""}};
    for (const auto& [flags, value] : cases) {
        const Parameter quality =
            ParameterFromRow({.name = "Q", .flags = flags, .defaultValue = "lo"});
        PlonixObject object;
        quality.Set(object, "LO");
        EXPECT_EQ(quality.Get(object), "LO");
        quality.Set(object, "lo");
        EXPECT_FALSE(object.Has("Q"));
        EXPECT_EQ(quality.Get(object), value) << flags;
    }
}

TEST(Parameter, UsesTheLatestHandlerOfItsName)
{
    Product::InstallGetHandler("Bracket", [](auto&, auto&) { return "replaced"; });
    Product::InstallSetHandler("Double", [](PlonixObject& object, auto& name, const String& value) {
        object.Set(name, value + value);
    });
    const Parameter handled =
        ParameterFromRow({.name = "P", .getHandler = "Bracket", .setHandler = "Double"});
    Product::InstallGetHandler("Bracket", [](const PlonixObject& object, const String& name) {
        return "[" + object.Get(name) + "]";
    });

    PlonixObject object;
    handled.Set(object, "ab");
    EXPECT_EQ(handled.Get(object), "[abab]");

    // The setters reject unknown names, but a product from another program can still have them.
    EXPECT_THAT(ParameterFromRow({.name = "P", .getHandler = "bracket", .setHandler = "double"})
                    .GetAllSettings(),
                SizeIs(1));
    const Parameter unknown = ParameterFromRow(
        {.name = "P", .settings = {{Setting::GetHandler, "?"}, {Setting::SetHandler, "?"}}});
    unknown.Set(object, "direct");
    EXPECT_EQ(object.Get("P"), "direct");
    EXPECT_EQ(unknown.Get(object), "");
}

constexpr ParameterRow k_SwitchRows[] = {
    {.name = "A", .type = Parameter::Multi, .fields = {"x,y", "z"}},
    {.name = "B", .type = Parameter::Alternate, .settings = {{Setting::Alternate, "NotB"}}},
    {.name = "C", .choices = {{"even"}, {"", "None"}}, .settings = {{Setting::Alternate, "NotC"}}},
    {.name = "D", .niceName = "D", .defaultValue = ""},
};

TEST(ParameterRows, StoreOnlyWhatTheyName)
{
    const Parameter group = ParameterFromRow({.name = "G",
                                              .niceName = "Group",
                                              .type = Parameter::Parameters,
                                              .flags = -1,
                                              .help = "Help that is longer than an ID",
                                              .subParameters = k_SwitchRows});

    EXPECT_EQ(group.GetNiceName(), "Group");
    EXPECT_EQ(group.GetFlags(), 0x7FFFFFFF);
    EXPECT_EQ(group.GetHelp(), "Help that is longer than an ID");
    EXPECT_THAT(group.GetSubParam("a")->Multi_GetFields(), ElementsAre("x,y", "z"));
    EXPECT_EQ(group.GetSubParam("notb"), group.GetSubParam(1));
    EXPECT_EQ(group.GetSubParam("NotC"), nullptr);
    EXPECT_THAT(group.GetSubParam("C")->GetChoices(),
                ElementsAre(Pair("even", "even"), Pair("", "None")));
    EXPECT_THAT(group.GetSubParam("D")->GetAllSettings(),
                ElementsAre(Pair("Default", ""), Pair("Name", "D")));
}

TEST(ParameterEditing, MovesAndDeletesSubParameters)
{
    Parameter group = ParameterFromRow({.name = "G", .subParameters = k_SwitchRows});
    MutableParameterInfo editor(group);

    editor.MoveParam(0, 2);
    EXPECT_EQ(SubParamNames(group), "BCAD");
    editor.MoveParam(3, 1);
    editor.MoveParam(0, 4);
    editor.DeleteParam(4);
    EXPECT_EQ(SubParamNames(group), "BDCA");
    EXPECT_FALSE(editor.DeleteParam("NotB"));
    EXPECT_TRUE(editor.DeleteParam("c"));
    EXPECT_EQ(SubParamNames(group), "BDA");
}

TEST(ParameterEditing, ClonesShareSubParametersAndDeepCopiesDoNot)
{
    Parameter group = ParameterFromRow({.name = "G", .subParameters = k_SwitchRows});
    Parameter clone(Parameter::None);
    MutableParameterInfo editor(group);
    MutableParameterInfo(clone).Clone(editor);
    const auto deepCopy = group.DeepCopy();

    editor.GetMutableSubParam(0).SetName("X");
    EXPECT_EQ(SubParamNames(clone), "XBCD");
    EXPECT_EQ(SubParamNames(*deepCopy), "ABCD");
}

TEST(ParameterEditing, AnEmptyHandleIgnoresEditsButCannotBeCloned)
{
    Parameter parameter(Parameter::Text);
    MutableParameterInfo empty;
    AddRows(empty, k_SwitchRows);

    EXPECT_FALSE(empty.GetMutableSubParam(0));
    EXPECT_THROW(empty.GetSubParameters(), Exception);
    EXPECT_THROW(empty.Clone(MutableParameterInfo(parameter)), Exception);
    EXPECT_THROW(MutableParameterInfo(parameter).Clone(empty), Exception);
}

}
