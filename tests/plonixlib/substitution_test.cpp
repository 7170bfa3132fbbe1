#include <gmock/gmock.h>
#include <zelk/format.h>
#include <zelk/optionsfile.h>

#include <plonix/plonixapp.h>

#include "plonixlib/testjobs.h"
#include "support/application.h"
#include "support/files.h"
#include "support/mutate.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace testing;
using namespace plonix;

namespace {

constexpr int k_JobValue = Parameter::JobParameter;

constexpr ParameterRow k_GroupRows[] = {
    {.name = "Width", .type = Parameter::Int, .defaultValue = "640"},
    {.name = "Key", .type = Parameter::Password},
};

constexpr ParameterRow k_TemplateRows[] = {
    {.name = "A", .niceName = "First", .flags = k_JobValue, .defaultValue = ""},
    {.name = "B", .flags = k_JobValue},
    {.name = "C", .flags = k_JobValue},
    {.name = "SequenceName", .flags = k_JobValue},
    {.name = "MachineName", .flags = k_JobValue},
    {.name = "Frame", .type = Parameter::Int, .flags = k_JobValue, .defaultValue = "41"},
    {.name = "Step", .type = Parameter::Uint, .flags = k_JobValue, .defaultValue = "2"},
    {.name = "Gamma", .type = Parameter::Float, .flags = k_JobValue, .defaultValue = "1"},
    {.name = "Token", .type = Parameter::Password, .flags = k_JobValue},
    {.name = "Gpu", .type = Parameter::BoolOverride, .flags = k_JobValue},
    {.name = "Size", .type = Parameter::Multi, .flags = k_JobValue, .fields = {"X", "Y"}},
    {.name = "Mode", .type = Parameter::Choice, .flags = k_JobValue, .choices = {{"q", "Quick"}}},
    {.name = "Group",
     .type = Parameter::Parameters,
     .flags = k_JobValue,
     .subParameters = k_GroupRows},
};

struct TemplateCase {
    String text;
    String expected;
    OptionMap values = {};
};

struct CommandCase {
    String value;
    String commands;
    String expected;
};

class Substitution : public Test {
protected:
    String Expand(const String& text, const OptionMap& values = {}) const
    {
        return test::NewJob(m_Type, values)->FormatStringWithParameters(text);
    }

    void Check(std::initializer_list<TemplateCase> cases) const
    {
        for (const auto& [text, expected, values] : cases)
            EXPECT_EQ(Expand(text, values), expected)
                << text << " with " << OptionsToString(values);
    }

    static void CheckCommands(std::initializer_list<CommandCase> cases)
    {
        for (const auto& [value, commands, expected] : cases) {
            EXPECT_EQ(Job::ProcessParameterNameCommands(value, commands, nullptr, nullptr),
                      expected)
                << value << " through " << commands;
        }
    }

    void SetOption(const String& name, const String& value) const
    {
        PlonixApp::GetOptions().SetValue(m_Type.ToString(), name, value);
    }

    const UID m_Type = test::InstallProduct(k_TemplateRows);
};

String Repeated(const String& text, int count)
{
    String result;
    while (count-- > 0)
        result += text;
    return result;
}

}

TEST_F(Substitution, ScansEscapesSegmentsAndReferences)
{
    Check({
        {"", ""},
        {"$$ $$(A) $[ $HOME a]b $] (x) end$", "$ $(A) [ $HOME a]b $] (x) end"},
        {"[a] [a[b] x[a", "[a] [b] x"},
        {"[$$$[$]$(A)]", "$[]5", {{"A", "5"}}},
        {"r[ -x $(a)][ -y $(B)]", "r -x 5", {{"A", "5"}}},
        {"[$(A)$(B)]|[$(B)$(A)]", "|1", {{"A", "1"}}},
        {"[$(B)[x]", "[x]"},
        {"$(Unknown)$(A(B)C)$(Unknown.Len)|$(A.Len)", "|0"},
        {"a $(A $$ [", "a $(A $$ ["},
        {"a[$(A]", "a"},
    });
}

TEST_F(Substitution, ExpandsValuesTwiceExceptTheSequenceName)
{
    Check({
        {"$(B)", "5", {{"A", "5"}, {"B", "$$(A)"}}},
        {"$(B)", "$(A)", {{"A", "5"}, {"B", "$$$$(A)"}}},
        {"$(B.Len)", "3", {{"A", "abc"}, {"B", "$(A)"}}},
        {"$(sequencename)", "$(A)", {{"A", "5"}, {"SequenceName", "$$(A)"}}},
        {"$(SequenceName.File)", "5", {{"A", "5"}, {"SequenceName", "$$(A)"}}},
        {"$(Frame)", "41+1", {{"Frame", "$(Frame.Default)+1"}}},
        {"$(A)$(A)", "xxxx", {{"A", "$(B)$(B)"}, {"B", "x"}}},
    });
}

TEST_F(Substitution, FallsBackToOptions)
{
    SetOption("A", "option $(Frame)");
    SetOption("Gpu", "yes");
    SetOption("Extra", "x");
    Check({
        {"$(A) $(Extra.MakeUpper)", "option 41 X"},
        {"$(A)", "own", {{"A", "own"}}},
        {"$(Gpu)", "yes", {{"Gpu", "Engine Default"}}},
        {"$(Gpu)", "no", {{"Gpu", "no"}}},
    });

    const auto job = test::NewJob(m_Type, {{"B", "own $(Frame)"}});
    EXPECT_EQ(job->GetParameterOrOption("A", /*expand=*/true, /*optionIfEmpty=*/false), "");
    EXPECT_EQ(job->GetParameterOrOption("B", /*expand=*/false), "own $(Frame)");
    EXPECT_EQ(job->GetOption("A"), "option 41");
    EXPECT_EQ(job->GetOption("A", /*expand=*/false), "option $(Frame)");
    EXPECT_EQ(job->GetOption("B.Empty"), "1");
}

TEST_F(Substitution, PrefersMachineValues)
{
    Platform::TempEnvMap environment;
    environment.Set("SHOT", "s01");
    Check({
        {"$(Environment:SHOT) $(:SHOT.MakeUpper) $(:UNSET_VARIABLE.Len)", "s01 S01 "},
        {"$(MachineName)", Application::GetMachineName(), {{"MachineName", "hidden"}}},
        {"$(currentprocessid)", std::to_string(getpid())},
        {"$(TempDir.IsDir) $(SystemID.Len) $(CurrentDate:%Y.Len) $(CurrentTime.Len)", "1 36 4 8"},
        {"$(TempDir.CopyLocally)", File::GetTempDir()},
    });
}

TEST_F(Substitution, ExpandsAgainstAMap)
{
    const OptionMap values = {
        {"Host", "node$(N.+:N)"}, {"N", "7"}, {"None", ""}, {"Me", "<$(Me)>"}};
    EXPECT_EQ(Job::FormatStringWithParameters("$(HOST)|$(None.Empty)|$(X.Empty)|$(Me)", values),
              "node7|||<<$(Me)>>");
}

TEST_F(Substitution, CutsCycles)
{
    Check({
        {"$(A)", "x x $(A) y y", {{"A", "x $(A) y"}}},
        {"$(A)", "$(B)", {{"A", "$(B)"}, {"B", "$(A)"}}},
        {"$(C)", "2", {{"B", "1"}, {"C", "$(B.+:C)"}}},
    });
    EXPECT_THAT(Expand("$(A)", {{"A", "$(AB)x$(A)"}}).c_str(), HasSubstr("xx$(A"));

    EXPECT_TRUE(Job::_IsRecursive("x $(OUT.Left:2)", "Out"));
    EXPECT_FALSE(Job::_IsRecursive("$(Output) $(Out", "Out"));
}

TEST_F(Substitution, ThrowsInsteadOfExhaustingResources)
{
    const test::MemoryLimit limit(256 << 20);
    const auto chain = [](int levels, int fanOut, const char* leaf) {
        OptionMap values = {{SFormat("V%d", levels), leaf}};
        for (int i = 0; i < levels; ++i)
            values[SFormat("V%d", i)] = Repeated(SFormat("$(V%d)", i + 1), fanOut);
        return values;
    };
    EXPECT_EQ(Job::FormatStringWithParameters("$(V0)", chain(50, 1, "x")), "x");
    EXPECT_THROW(Job::FormatStringWithParameters("$(V0)", chain(50'000, 1, "x")), Exception);
    EXPECT_THROW(Job::FormatStringWithParameters("$(V0)", chain(40, 4, "")), Exception);

    const String large('a', 60'000);
    for (const String& text :
         {Repeated("$(A)", 100), "$(A.Replace:a|" + large.Left(9000) + ")",
          "$(A.ReplaceAny:a|" + large.Left(9000) + ")", String("$(A.ReplaceRegex:a|$')"),
          String("$(A.Replace:a|aa.ReplaceRegex:a(?=a*$)|b)"),
          "$(A" + Repeated(".Replace:a|aa", 40) + ")", "$(A" + Repeated(".MakeUpper", 5000) + ")"})
        EXPECT_THROW(Expand(text, {{"A", large}}), Exception) << text.Left(40);

    EXPECT_EQ(Expand("$(A)$(Frame.Pad:2000000000)", {{"A", large}}).Length(), 61'024);
}

TEST_F(Substitution, SurvivesDamagedTemplates)
{
    const auto job = test::NewJob(m_Type, {{"B", "$(A.?:\"$(B)|C\"|A)"}, {"Size", "1 2"}});
    const char* text = "[-s $(A.Pad:4.i/:Step)] $$$(B.ReplaceRegex:(a+)|$1$1.Right:3)"
                       "$(Size.Y.FormatSpan:%9D.Format:%9Y)$(Group.Width.^:9.Hex)";
    test::Mutate(
        text,
        [&](const std::string& damaged) {
            job->Set("A", damaged);
            job->FormatStringWithParameters(damaged);
        },
        500);
}

TEST_F(Substitution, KeepsSecretsOutOfTheLog)
{
    Log::s_GlobalLog->SetFile(test::Folder() + "/secrets.log", LogLevel::Debug);
    const OptionMap values = {{"A", "-p $(Token)"}, {"Token", "hunter2"}, {"Group", "Key hunter2"}};
    Check({
        {"$(A.Dequote)", "-p hunter2", values},
        {"$(Step.?:Token)", "hunter2", values},
        {"$(Group.Key)", "hunter2", values},
        {"$(Frame.Pad:3)", "041"},
    });
    Job::FormatStringWithParameters("$(Password.Dequote)", {{"Password", "hunter2"}});

    const std::string log = test::Logged();
    Log::s_GlobalLog->SetFileLevel(LogLevel::Status);
    EXPECT_THAT(log, Not(HasSubstr("hunter2")));
    EXPECT_THAT(log, HasSubstr("GetParameterOrOption( Token ) found '**********'"));
    EXPECT_THAT(log, HasSubstr("Parameter command 'Pad:3' updated value '41' to '041'"));
}

TEST_F(Substitution, SplitsCommandChains)
{
    CheckCommands({
        {"abc", "LEN.", "3"},
        {"abc", "Left:2..NoSuchCommand.Length", "2"},
        {"a.b.c", "Replace:\".|_\".MakeUpper", "A_B_C"},
        {"a.b.c", "\"Replace:.|_\"", "a_b_c"},
        {"abc", "Default:$(A.Left:2).Len", "0"},
        {"abc", "Default:(x).Len", ""},
    });

    const vector<String> names = Job::ParameterCommandNames();
    EXPECT_THAT(names, AllOf(Contains("Pad"), Not(Contains("i/"))));
    EXPECT_EQ(names.front(), "Abs");
    EXPECT_EQ(names.back(), "Display");
}

TEST_F(Substitution, TransformsPathsAndStrings)
{
    const String path = "C:/a/b.0001.exr";
    CheckCommands({
        {path, "File.CutExtension", "b.0001"},
        {path, "Path.CutRoot", "a"},
        {path, "Root", "C:"},
        {path, "Extension", "exr"},
        {path, "SwapExtension:\".png\"", "C:/a/b.0001.png"},
        {"C:/a?b", "Safe", "C__a_b"},
        {"a b", "Enquote", "\"a b\""},
        {"/a/../b", "Absolute", "/b"},
        {"-5-10", "Start", "-5"},
        {"1,3,5", "End", "3,5"},
        {"7", "Start.End", "7"},
        {"aA", "Replace:a", "aA"},
        {"aAa", "Replace:a|", "A"},
        {"cab", "ReplaceAny:ab", "cabab"},
        {"v12", "ReplaceRegex:v(\\d)|$1_", "1_2"},
        {"oNE two", "WordUpper", "One Two"},
        {"ab", "Left:3", "ab"},
        {"ab", "Right:3", ""},
        {"a_b_c", "LeftLast:_", "a_b"},
        {"a_b_c", "RightFirst:_", "b_c"},
        {"a_b-c", "LeftFirstOneOf:-_", "a"},
        {"a_b-c", "RightLastOneOf:-_", "c"},
        {"12a34b56", "LeftFirstNotOf:123456", "12"},
        {"12a34b56", "RightLastNotOf:123456", "56"},
        {"abc", "RightLast:x", "abc"},
        {"abc", "Contains:B", "0"},
        {"abc", "ContainsOneNotOf:ab", "1"},
        {"abc", "MatchRegex:b", "0"},
    });
}

TEST_F(Substitution, FormatsTimes)
{
    CheckCommands({
        {"0", "Format", "Never"},
        {"1", "Format:", ""},
        {"5400000", "FormatSpan:%M", "90"},
        {"5400000", "FormatDuration", "1 hour 30 minutes"},
        {"45000", "FormatDuration", "0 minutes 45 seconds"},
        {"86400000001", "FormatDuration", "a lot"},
        {std::to_string(Time(1970, 1, 2, 0, 0, 0, 999).TotalMilliseconds()), "UnixEpoch", "86400"},
    });
}

TEST_F(Substitution, ReadsFiles)
{
    const std::string scene = test::Folder() + "/scenes/a b.scene";
    test::Fill(scene, "load Z:/show/x");
    CheckCommands(
        {{scene, "FileSize", "14"}, {scene + "x", "FileSize", "-1"}, {scene, "IsDir", "0"}});

    Path::AddTranslation({{0, "Z:/show"}, {1, "/mnt/show"}});
    const String copy = Expand("$(A.CopyLocally)", {{"A", scene}});
    const String translated = Expand("$(A.Enquote.TranslateContents.Dequote)", {{"A", scene}});
    Path::RemoveAllTranslations();

    EXPECT_NE(copy, String(scene));
    EXPECT_EQ(test::Content(copy.c_str()), "load Z:/show/x");
    EXPECT_THAT(test::Content(translated.c_str()), StartsWith("load /mnt/show/x"));
}

TEST_F(Substitution, UsesTheParameterDescription)
{
    Check({
        {"$(A.NiceName) $(Step.Type) $(Step.Default)", "First Uint 2", {{"Step", "9"}}},
        {"$(Size.Y)|$(Size.Separator)|$(Size.Z)", "2| |1 2", {{"Size", "1 2"}}},
        {"$(Mode.DISPLAY)", "Quick", {{"Mode", "q"}}},
        {"$(Group.Width) $(Group.Width.Default)", "800 640", {{"Group", "Width 800"}}},
    });
}

TEST_F(Substitution, Calculates)
{
    CheckCommands({
        {"999999", "+:1", "1e+06"},
        {"7", "/:2", "3.5"},
        {"007", "/:0", "007"},
        {"-7", "i/:2", "-3"},
        {"7", "/i:0", "7"},
        {"-9223372036854775808", "i/:-1", "-9223372036854775808"},
        {"7", "%:4.^:2.*:2.-:1", "17"},
        {"-3.9", "Trunc", "-3"},
        {"-3.5", "Floor.Abs", "4"},
        {"3.1", "Ceil", "4"},
        {"7", "Pad", "0007"},
        {"123", "Pad:2", "123"},
        {"4000000000", "PadUnsigned:11", "04000000000"},
        {"255", "Hex", "ff"},
    });
    Check({{"$(Frame.-:Step) $(Frame.*:$(Step)0) $(Frame.+:\"Step.*:2\") $(Frame.+:A)",
            "39 820 45 41"}});
}

TEST_F(Substitution, ComparesAndChooses)
{
    CheckCommands({
        {"abc", "=:ABC", "1"},
        {"10", "<:9", "1"},
        {"Yes", "?:a|b", "a"},
        {"abc", "?:a|b|c", "b"},
        {"0", "?:a", ""},
        {"1", "?:|b", ""},
        {"1", "?:\"a|b\"|c", "\"a|b\""},
    });
    Check({
        {"$(Frame.=:041)$(Frame.>:9)$(Frame.=<:9)$(Step.>=:0x2)$(Step.<>:2)", "11010"},
        {"$(Gamma.=:\"1.0\")$(Gamma.>=:nan)$(Gamma.!=:nan)", "101"},
        {"$(A.=:$(B))", "0", {{"A", "x"}, {"B", "x"}}},
        {"$(Step.?:\"a|b\"|c) $(A.?:x|Frame)", "a|b 41"},
    });
}
