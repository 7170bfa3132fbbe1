#include <gmock/gmock.h>
#include <plonix/productmessages.h>
#include <support/application.h>
#include <support/files.h>
#include <support/print.h>
#include <support/sandbox.h>

#include "plonixlib/testjobs.h"
#include "switchtable.h"

namespace plonix {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

constexpr ParameterRow k_OptionRows[] = {
    {.name = "Threads", .flags = Parameter::Option, .defaultValue = "1", .help = "How many"},
    {.name = "Order",
     .type = Parameter::Choice,
     .flags = Parameter::Option,
     .choices = {{"1", "Forward"}, {"2", "Reverse"}}}};

class WardletSwitches : public testing::Test {
protected:
    bool Parse(const vector<String>& words)
    {
        m_Requests = {};
        testing::internal::CaptureStdout();
        testing::internal::CaptureStderr();
        const bool used = ParseCommandLine(words, m_Requests);
        m_Errors = testing::internal::GetCapturedStderr();
        m_Output = testing::internal::GetCapturedStdout();
        return used;
    }

    const UID m_Type = test::InstallProduct(k_OptionRows);
    const String m_Product = m_Type.ToString();
    const String m_File = test::Folder() + "/" + m_Product.c_str();
    WardletRequests m_Requests;
    std::string m_Output;
    std::string m_Errors;
};

TEST_F(WardletSwitches, TakeArgumentsByPositionAndTheLastOneWins)
{
    ASSERT_TRUE(Parse({"stray",
                       "-Option",
                       "DeleteAfter",
                       "1",
                       "-option",
                       "deleteafter",
                       "0",
                       "-Option",
                       "ArchiveFolder",
                       "-Info",
                       "-Limit",
                       m_Product,
                       "3",
                       "-Limit",
                       m_Product,
                       "-1",
                       "-AddRestriction",
                       "A",
                       "-AddRestriction",
                       "a",
                       "-RemoveRestriction",
                       "A",
                       "-SetUserLimit",
                       "bob",
                       "0",
                       "-Reboot",
                       "-RemoveUserLimit"}));

    EXPECT_THAT(m_Requests.distributionOptions,
                ElementsAre(Pair("ArchiveFolder", "-Info"), Pair("DeleteAfter", "0")));
    EXPECT_THAT(m_Requests.limits, ElementsAre(Pair(m_Type, -1)));
    EXPECT_THAT(m_Requests.restrictions, ElementsAre(Pair("A", false), Pair("a", true)));
    ASSERT_EQ(m_Requests.userLimits.size(), 2u);
    EXPECT_EQ(m_Requests.userLimits[1].action, UserLimitRequest::RemoveAll);
    EXPECT_TRUE(m_Requests.reboot);
    EXPECT_FALSE(m_Requests.showInfo || m_Requests.shutdown);
}

TEST_F(WardletSwitches, StoreTheValueOfANamedChoice)
{
    const std::pair<String, String> cases[] = {
        {"reverse", "2"}, {"1", "1"}, {"Sideways", "Sideways"}};
    for (const auto& [word, value] : cases) {
        ASSERT_TRUE(Parse({"-TypeOption", m_Product, "Order", word}));
        EXPECT_THAT(m_Requests.productOptions[m_Type].values, ElementsAre(Pair("Order", value)));
    }
}

TEST_F(WardletSwitches, StoreAnUnknownOptionOfAProductWithAWarning)
{
    const std::pair<String, bool> cases[] = {
        {"Thread", true}, {"threads", false}, {"priorityboost", false}};
    for (const auto& [name, warns] : cases) {
        EXPECT_TRUE(Parse({"-TypeOption", m_Product, name, "2"}));
        EXPECT_THAT(m_Requests.productOptions[m_Type].values, ElementsAre(Pair(name, "2")));
        EXPECT_EQ(m_Errors.find("'" + name + "'") != std::string::npos, warns) << m_Errors;
    }
}

TEST_F(WardletSwitches, ReportBadSettingsOnStandardError)
{
    const char* const badName =
        "Cannot set limits for Creator user names that contain ';', '=' or an unmatched '\"'";
    const std::pair<vector<String>, std::string> cases[] = {
        {{"-option", "A"}, "Not enough parameters for commandline switch -Option"},
        {{"-Option", "", "-Info"},
         "Empty option names are not allowed for commandline switch -Option"},
        {{"-Option", "MaxJobFailure", "1"}, "The Master has no option 'MaxJobFailure'"},
        {{"-Option", "MaxJobFailures", "x"}, "The option 'MaxJobFailures' cannot be 'x'"},
        {{"-TypeOption", "X", "-Info", "1"},
         "Could not determine Product type from X for -TypeOption"},
        {{"-Limit", "X", "1"}, "Could not determine Product type from 'X' for -Limit"},
        {{"-RemoveRestriction", ""}, "Cannot remove empty restriction name"},
        {{"-SetUserLimit", "", "1"}, "Cannot set limits for empty Creator user names"},
        {{"-SetUserLimit", "", "-1"}, "Cannot set limits without a valid (positive) limit value"},
        {{"-SetUserLimit", "alice", "abc"},
         "Cannot set limits without a valid (positive) limit value"},
        {{"-SetUserLimit", "a;b", "1"}, badName},
        {{"-SetUserLimit", "a=b", "1"}, badName},
        {{"-SetUserLimit", "a\"b", "1"}, badName},
        {{"-RemoveUserLimit", ""}, "Cannot remove limits for empty Creator user names"},
        {{"-RemoveUserLimit", "-SetUserLimit", "x", "3"},
         "Cannot remove limits for '-SetUserLimit', because no Creator user name begins with '-'"},
        {{"-PathTranslation", "A", "B"}, "Not enough roots supplied to add a path translation"},
        {{"-RemovePathTranslation"}, "No root supplied to remove"},
        {{"-CopyFile"}, "Not enough parameters for commandline switch -CopyFile"},
        {{"-CopyFile", m_File}, "File not found"},
    };
    for (const auto& [words, error] : cases) {
        EXPECT_FALSE(Parse(words)) << error;
        EXPECT_EQ(m_Errors, error + "\n");
    }

    EXPECT_TRUE(Parse({"-Option", "MaxJobFailures", ""})) << "the default";
    EXPECT_TRUE(Parse({"-Option", "-Info"})) << "too few arguments must not be consumed";
    EXPECT_TRUE(Parse({"-CopyFile", "-Info"}));
}

TEST_F(WardletSwitches, ALimitIsANumberOrNone)
{
    const std::pair<const char*, int> numbers[] = {
        {" 4", 4}, {"+4", 4}, {"4.0", 4}, {"0", 0}, {"none", 0}};
    for (const auto& [word, limit] : numbers) {
        EXPECT_TRUE(Parse({"-Limit", m_Product, word}));
        EXPECT_THAT(m_Requests.limits, ElementsAre(Pair(m_Type, limit))) << word;
    }

    for (const char* word : {"four", "", "-", "-Info"}) {
        EXPECT_FALSE(Parse({"-Limit", m_Product, word})) << word;
        EXPECT_EQ(m_Errors, "-Limit needs a number, and got '" + std::string(word) + "'\n");
        EXPECT_TRUE(m_Requests.failed);
    }
}

TEST_F(WardletSwitches, ReportBadProductSwitchesOnStandardOutput)
{
    test::Fill(m_File.c_str(), "not a product");
    const String exporting = "Could not export product: ";
    const String importing = "Could not import product: ";
    const std::pair<vector<String>, String> cases[] = {
        {{"-ExportProduct", m_Product}, exporting + "Not enough arguments\n"},
        {{"-ExportProduct", "", "x"}, exporting + "You must supply a product name\n"},
        {{"-ExportProduct", m_Product, ""}, exporting + "File does not exist: \n"},
        {{"-ExportProduct", "X", "x"}, exporting + "Product not installed: X\n"},
        {{"-ExportProduct", m_Product, m_File + "/below"},
         exporting + m_File + "/below.json: Not a directory\n"},
        {{"-ImportProduct", "-JSON"}, importing + "Not enough arguments\n"},
        {{"-ImportProduct", m_File + "x"},
         importing + "Filename does not exist: " + m_File + "x\n"},
        {{"-ImportProduct", m_File}, importing + "Failed to load product file: " + m_File + "\n"},
        {{"-RemoveProduct"}, "Not enough arguments\n"},
        {{"-RemoveProduct", "X"}, "Product not installed: X\n"},
    };
    for (const auto& [words, output] : cases) {
        EXPECT_TRUE(Parse(words) && m_Requests.failed) << output.c_str();
        EXPECT_THAT(m_Output, testing::StartsWith(output));
        EXPECT_THAT(m_Requests.productMessages, IsEmpty());
    }
}

TEST_F(WardletSwitches, CopyFileSortsValuesBySection)
{
    test::Fill(m_File.c_str(),
               "[distribution]\nFIFO=1\nPackEngine=1\n[Restrictions]\nR=yes\nS=\n[Unknown]\nC=1\n"
               "[Limit]\nUnknown=2\n"
                   + m_Product + "=x\n[" + m_Product + "]\nThreads=1\nExtra=2\n");
    ASSERT_TRUE(Parse({"-Option", "FIFO", "0", "-CopyFile", m_File, "-Option", "PackEngine", "0"}));

    EXPECT_THAT(m_Requests.distributionOptions,
                ElementsAre(Pair("FIFO", "1"), Pair("PackEngine", "0")));
    EXPECT_THAT(m_Requests.restrictions, ElementsAre(Pair("R", true), Pair("S", false)));
    EXPECT_THAT(m_Requests.limits, ElementsAre(Pair(m_Type, 0)));
    ASSERT_EQ(m_Requests.productOptions.size(), 1u);
    EXPECT_THAT(m_Requests.productOptions[m_Type].values, ElementsAre(Pair("Extra", "2")));
    EXPECT_FALSE(m_Requests.productOptions[m_Type].keepOthers);
}

TEST_F(WardletSwitches, AnExportedProductCanBeImported)
{
    ASSERT_TRUE(Parse({"-ExportProduct", m_Product, m_File, "-RemoveProduct", UID::Null.ToString(),
                       "-ImportProduct", m_File + ".json"}));

    EXPECT_THAT(test::Content((m_File + ".json").c_str()), testing::HasSubstr("How many"));
    ASSERT_EQ(m_Requests.productMessages.size(), 2u) << m_Output;
    EXPECT_EQ(RemoveProductMsg::From(m_Requests.productMessages[0])->m_ID, UID::Null);
    EXPECT_EQ(ProductMsg::From(m_Requests.productMessages[1])->m_Product->GetType(), m_Type);
}

}
}
