// The program Wardlet against a real master.

#include <plonix/poolmessages.h>
#include <plonix/product.h>
#include <plonix/productmessages.h>
#include <plonix/settingmessages.h>
#include <support/files.h>

#include "farm/fixture/toolrun.h"

namespace test {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

class WardletTool : public testing::Test {
protected:
    WardletTool() { m_Farm.StartMaster(); }

    ToolResult Run(const vector<String>& arguments, int exitCode = 0)
    {
        ToolResult result = RunTool(m_Farm, "Wardlet", arguments);
        EXPECT_EQ(result.exitCode, exitCode)
            << JoinStrings(arguments, " ").c_str() << result.errors;
        return result;
    }

    // Changes are not acknowledged, so these ask until the master has handled them.

    bool Prints(const vector<String>& arguments, const std::string& output)
    {
        return WaitFor([&] { return Run(arguments).output == output; });
    }

    template <class Answer>
    bool Answers(const std::shared_ptr<plonix::Message>& question,
                 const std::function<bool(Answer&)>& isExpected)
    {
        FarmClient& client = m_Farm.Client();
        return WaitFor([&] {
            // A question about settings that do not exist yet gets no answer; this one always does.
            client.Send(question);
            client.Send(GetPoolsMsg::Create());
            client.Await<PoolMsg>();
            return std::ranges::any_of(client.TakeReceived(), [&](const auto& message) {
                return message->Type() == Answer::TYPE() && isExpected(*Answer::From(message));
            });
        });
    }

    bool HasScriptOptions(const OptionMap& expected)
    {
        const auto question = GetMasterOptionsMsg::Create();
        question->m_Names = {k_GenericScriptType.ToString()};
        return Answers<SetMasterOptionsMsg>(
            question, [&](auto& answer) { return answer.m_Values == expected; });
    }

    LocalFarm m_Farm;
};

TEST_F(WardletTool, ExitCodesTellWhetherASwitchWasUsable)
{
    EXPECT_THAT(Run({"-Info", "-help"}, 2).output,
                StartsWith("\nWardlet \n\nGet Current Values:\n"));
    EXPECT_THAT(Run({"-JSON"}, 1).output, HasSubstr("\n-Limit <type> <limit>\n       This will"));
    EXPECT_EQ(Run({"-RemoveProduct", "Nope", "-DumpLogs"}, 1).output,
              "Product not installed: Nope\n");

    const ToolResult info = Run({"-Limit", "Nope", "1", "-Info"});
    EXPECT_EQ(info.errors, "Could not determine Product type from 'Nope' for -Limit\n");
    ASSERT_EQ(info.Lines().size(), 7u);
    EXPECT_EQ(info.Lines()[0], "Master ID:\t" + m_Farm.Master().ID().ToString());
    EXPECT_EQ(info.Lines()[5], "Default Idle Timeout:\t5 minutes");
    EXPECT_NE(RunToolIntoClosedPipe(m_Farm, "Wardlet", {"-Info"}), 0);
}

TEST_F(WardletTool, SetsLimitsAndRestrictions)
{
    Run({"-Limit", "Generic", "3", "-AddRestriction", "Custom"});

    const auto limits = GetMasterLimitsMsg::Create();
    limits->m_Types = {k_GenericScriptType};
    EXPECT_TRUE(Answers<SetMasterLimitsMsg>(
        limits, [](auto& answer) { return answer.m_Limits[k_GenericScriptType] == 3; }));
    EXPECT_TRUE(
        Answers<SetMasterRestrictionsMsg>(GetMasterRestrictionsMsg::Create(), [](auto& answer) {
            return answer.m_Restrictions["Custom"];
        }));
}

TEST_F(WardletTool, ATypeOptionKeepsTheOthersButAFileReplacesThem)
{
    FarmProgram& first =
        m_Farm.RunTool("Wardlet", {"-TypeOption", "Generic", "Password", "-sesame"});
    ASSERT_TRUE(HasScriptOptions({{"Password", "-sesame"}}));
    EXPECT_THAT(first.Log(), AllOf(HasSubstr("option 'Password'"), Not(HasSubstr("sesame"))));

    // Both switches are answered with the same kind of message.
    EXPECT_EQ(Run({"-TypeOption", "Generic", "B", "2", "-GetUserLimits"}).output, "\n\n");
    ASSERT_TRUE(HasScriptOptions({{"B", "2"}, {"Password", "-sesame"}}));

    const Path file = m_Farm.Directory() / "options.ini";
    Fill(file.c_str(), "[Generic]\nC=3\n");
    Run({"-CopyFile", file});
    EXPECT_TRUE(HasScriptOptions({{"C", "3"}}));
}

TEST_F(WardletTool, EditsUserLimits)
{
    const std::string jimbob = "\nUser: 'jimbob' with a worker limit of '4'\n";

    Run({"-Option", "UserLimits", "jimbob=1;", "-SetUserLimit", "jimbob", "4", "-SetUserLimit",
         "bob", "2"});
    ASSERT_TRUE(Prints({"-GetUserLimits"}, jimbob + "User: 'bob' with a worker limit of '2'\n\n"));
    Run({"-RemoveUserLimit", "bob"});
    EXPECT_TRUE(Prints({"-GetUserLimits"}, jimbob + "\n"));
    Run({"-SetUserLimit", "bob", "1", "-SetUserLimit", "jimbob", "abc"}, 1);
    EXPECT_TRUE(Prints({"-GetUserLimits"}, jimbob + "User: 'bob' with a worker limit of '1'\n\n"));
}

TEST_F(WardletTool, EditsPathTranslations)
{
    const vector<String> list = {"-JSON", "-GetPathTranslations"};
    const auto waitForCount = [&](size_t count) {
        return WaitFor([&] { return Run(list).JSON().get<picojson::array>().size() == count; });
    };

    EXPECT_EQ(
        Run({"-PathTranslation", "S:\\", "/mnt/\"größe\"", "", "-GetPathTranslations"}).output,
        "\n\n");
    ASSERT_TRUE(waitForCount(1));
    Run({"-PathTranslation", "T:", "/t", "/Volumes/t"});
    ASSERT_TRUE(waitForCount(2));
    EXPECT_THAT(Run(list).JSON().get(0).get(1).to_str(), StartsWith("/mnt/\"größe\""));

    Run({"-RemovePathTranslation", Run(list).JSON().get(0).get(0).to_str()});
    ASSERT_TRUE(waitForCount(1));
    EXPECT_THAT(Run(list).JSON().get(0).get(0).to_str(), StartsWith("T:"));
}

TEST_F(WardletTool, ExportsImportsAndRemovesProducts)
{
    const Path file = m_Farm.Directory() / "product.json";
    Run({"-ExportProduct", "Generic", file});
    EXPECT_THAT(ContentsOf(file), HasSubstr("Distribute any commandline"));

    const UID type(true);
    Fill(file.c_str(),
         String(ContentsOf(file)).Replace(k_GenericScriptType.ToString(), type.ToString()));
    Run({"-ImportProduct", file});
    m_Farm.Client().Await<ProductMsg>(
        [&](const ProductMsg& message) { return message.m_Product->GetType() == type; });

    Run({"-RemoveProduct", type.ToString()});
    EXPECT_EQ(m_Farm.Client().Await<RemoveProductMsg>()->m_ID, type);
}

TEST_F(WardletTool, SuperExitStopsTheFarmAfterTheOtherChanges)
{
    Run({"-SuperExit", "-SetUserLimit", "bob", "2"});
    m_Farm.Disconnect();
    EXPECT_EQ(m_Farm.Master().Result(), 0);

    m_Farm.StartMaster();
    EXPECT_THAT(Run({"-GetUserLimits"}).output, HasSubstr("'bob'"));
}

}
}
