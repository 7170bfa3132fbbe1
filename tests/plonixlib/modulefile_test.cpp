#include <gmock/gmock.h>
#include <plonix/modulefile.h>
#include <plonix/product.h>
#include <zelk/format.h>
#include <zelk/inifile.h>

#include "support/application.h"
#include "support/files.h"
#include "support/mutate.h"
#include "support/print.h"
#include "support/sandbox.h"

using namespace plonix;
using namespace testing;

namespace {

class ModuleFileTest : public Test {
protected:
    static IniFile Parse(const std::string& text)
    {
        const std::string path = test::Folder() + "/module.ini";
        test::Fill(path, text);
        return IniFile(Path(path));
    }

    /// Returns the parameter of the section "P", which `text` continues; null if there is none.
    std::shared_ptr<const Parameter> Load(const std::string& text)
    {
        IniFile file = Parse("[P]\n" + text);
        m_Product.DeleteParam(size_t{0});
        SLoadParameter("P", file, m_Product);
        return m_Product.GetParam(size_t{0});
    }

    /// Groups nested `levels` deep, each of which lists the next one `copies` times.
    static std::string NestedGroups(int levels, int copies)
    {
        String text;
        for (int level = 1; level < levels; ++level) {
            const String next = SFormat("G%d", level);
            text += "Type=Parameters\nParameters=" + JoinStrings(vector<String>(copies, next), ",")
                + "\n[" + next + "]\n";
        }
        return text + "Type=Int\n";
    }

    Product m_Product{"Class", UID(true), /*standardParameters=*/false};
};

}

TEST_F(ModuleFileTest, ReadsTheKind)
{
    EXPECT_EQ(Load("Default=1"), nullptr);
    EXPECT_EQ(Load("Type=choice")->GetType(), Parameter::Choice);
    EXPECT_EQ(Load("Type=None")->GetType(), Parameter::None);
    for (const std::string other : {"", "TextList", "LastError", "Option"})
        EXPECT_EQ(Load("Type=" + other)->GetType(), Parameter::Text) << other;
}

TEST_F(ModuleFileTest, ReadsTheCommonKeys)
{
    const auto parameter = Load("Type=Text\nRealName=-q\nNiceName=Quality\nDefault=3\n"
                                "Flags=Required, Advanced,Bogus\nHelp=One\\ntwo C:\\\\new");
    EXPECT_EQ(parameter->GetName(), "-q");
    EXPECT_EQ(parameter->GetNiceName(), "Quality");
    EXPECT_EQ(parameter->GetDefault(), "3");
    EXPECT_EQ(parameter->GetFlags(), 0x3);
    EXPECT_EQ(parameter->GetHelp(), "One\ntwo C:\\new");
}

TEST_F(ModuleFileTest, ReadsOnlyTheKeysOfTheKind)
{
    const std::string keys =
        "\nFilter=f\nPrompt=p\nChoices=Low:lo, High : C:/hi, Mid\nFields=x, y\nSeparator=/\n"
        "True=t\nOverrideText=o\nRange=1|2\nSpecial=-1=Auto;0\nNegative=n\nAlternate=a";
    const Parameter::Choices presets = {
        {"Low:lo", "Low:lo"}, {"High : C:/hi", "High : C:/hi"}, {"Mid", "Mid"}};
    struct {
        std::string kind;
        OptionMap settings;
        Parameter::Choices choices;
    } cases[] = {
        {"File", {{"Filter", "f"}, {"Prompt", "p"}}, presets},
        {"Dir", {{"Prompt", "p"}}, presets},
        {"Text", {}, presets},
        {"Choice", {}, {{"lo", "Low"}, {"C:/hi", "High"}, {"Mid", "Mid"}}},
        {"Multi", {{"Names", "x,y"}, {"Separator", "/"}}, {}},
        {"Parameters", {{"Separator", "/"}}, {}},
        {"Bool", {{"True", "t"}}, {}},
        {"BoolOverride", {{"True", "t"}, {"OverrideText", "o"}}, {}},
        {"Int", {{"Range", "1|2"}, {"NegativeCustom", "n"}}, {{"-1", "Auto"}, {"0", "0"}}},
        {"Alternate", {{"Alternate", "a"}}, {}},
        {"Password", {}, {}},
    };
    for (auto& [kind, settings, choices] : cases) {
        settings.insert({{"Name", "P"}, {"Help", ""}, {"Default", ""}});
        const auto parameter = Load("Type=" + kind + keys);
        EXPECT_EQ(parameter->GetAllSettings(), settings) << kind;
        EXPECT_EQ(parameter->GetChoices(), choices) << kind;
    }
}

TEST_F(ModuleFileTest, SkipsSubParametersThatAreMissingOrIncludeThemselves)
{
    const auto group = Load("Type=Parameters\nParameters=p, Inner, Missing, Leaf\nDefault=d\n"
                            "[Inner]\nType=Parameters\nParameters=P,Leaf\n[Leaf]\nType=Int");

    EXPECT_EQ(group->GetDefault(), "d");
    ASSERT_EQ(group->GetSubParamCount(), 2U);
    EXPECT_EQ(group->GetSubParam("Inner")->GetSubParamCount(), 1U);
    EXPECT_EQ(group->GetSubParam("Leaf")->GetType(), Parameter::Int);
    EXPECT_THAT(test::Logged(), HasSubstr("section 'Missing' of module file: " + test::Folder()));
}

TEST_F(ModuleFileTest, RejectsExcessiveNestingWithoutChangingTheProduct)
{
    EXPECT_NE(Load(NestedGroups(64, 1)), nullptr);
    EXPECT_THROW(Load(NestedGroups(65, 1)), Exception);
    EXPECT_THROW(Load(NestedGroups(60, 2)), Exception);
    EXPECT_EQ(m_Product.GetParamCount(), 0U);
}

TEST_F(ModuleFileTest, AppendsToAGroup)
{
    IniFile file = Parse("[A]\nType=Int");
    const MutableParameterInfo group = m_Product.NewParam(Parameter::Parameters);
    SLoadParameter("A", file, group);
    SLoadParameter("A", file, MutableParameterInfo());

    EXPECT_NE(group->GetSubParam("A"), nullptr);
}

TEST_F(ModuleFileTest, ReadsCommands)
{
    IniFile file = Parse("[C]\nName=View\nFlags=ForParent,forhistory, ForChild\nHelp=Opens the "
                         "images\n[NoName]\nHelp=h");

    EXPECT_EQ(SLoadCommand("NoName", file, m_Product), nullptr);
    EXPECT_EQ(SLoadCommand("Missing", file, m_Product), nullptr);
    const auto command = SLoadCommand("C", file, m_Product);

    ASSERT_EQ(m_Product.GetCommandCount(), 1U);
    EXPECT_EQ(command->GetName(), "View");
    EXPECT_EQ(command->GetFlags(), Command::ForParent | Command::ForHistory);
    EXPECT_EQ(command->GetHelp(), "Opens the images");
}

TEST_F(ModuleFileTest, SurvivesDamage)
{
    test::Mutate(
        "Type=Parameters\nParameters=A,B,P\n[A]\nType=Choice\nChoices=a:b,c\n[B]\nType="
        "Int\nSpecial=1=x;2",
        [&](const std::string& text) { Load(text); }, /*edits=*/300);
}
