#include <gmock/gmock.h>
#include <support/print.h>

#include "commandtable.h"

namespace plonix {
namespace {

using testing::ElementsAre;

constexpr UID k_NamedJob("11111111-2222-3333-4444-555555555555");

struct ParsedLine {
    /// "JOB" stands for an ID.
    explicit ParsedLine(String line)
    {
        testing::internal::CaptureStdout();
        line.Replace("JOB", k_NamedJob.ToString());
        usable = DetermineCommand(CommandLine("Job " + line), request);
        output = testing::internal::GetCapturedStdout();
    }

    JobRequest request;
    bool usable;
    std::string output;
};

TEST(JobCommandLine, RefusesUnusableLines)
{
    const std::pair<const char*, const char*> cases[] = {
        {"", ""},
        {"Lis", ""},
        {"HistoryDump JOB", ""},
        {"-Tab List", ""},
        {"Status JOB", "error: Missing status value to set Jobs to\n"},
        {"Save JOB", "error: Missing filename to save\n"},
        {"Command JOB", "error: Missing command to use\n"},
        {"Count -Name not", "error: Missing Name filter arguments.\n"},
        {"List ID -Name -Tab", "error: Missing Name filter arguments.\n"},
        {"List ID -Nmae shot", "error: Unknown switch: -Nmae\n"},
        {"Delete JOB -Name shot", "error: Unknown switch: -Name\n"},
        {"Delete -MasterPort 5 6", "error: Unexpected word after -MasterPort: 6\n"},
        {"WaitFor shot", "error: 'shot' is not a valid ID\n"},
        {"WaitFor \"\"", "error: '' is not a valid ID\n"},
    };
    for (const auto& [line, output] : cases) {
        const ParsedLine parsed(line);
        EXPECT_FALSE(parsed.usable) << line;
        EXPECT_EQ(parsed.output, output) << line;
    }

    const ParsedLine query("Query [oops");
    EXPECT_FALSE(query.usable);
    EXPECT_THAT(query.output, testing::StartsWith("Query invalid: [oops\n"));
}

TEST(JobCommandLine, AcceptsWhatScriptsUse)
{
    for (const char* line :
         {"Delete JOB -header -GroupByEngine -master one two -ConnectTimeout 5 -connecttimeout 6",
          "Count -ANY -Heartbeat 5 10 -noudp -NoDefaultMaster", "List -Status -1 -Name a b",
          "History JOB -ByEngine", "WaitFor", "WaitFor No Jobs found"})
        EXPECT_TRUE(ParsedLine(line).usable) << line;
}

TEST(JobCommandLine, OnlyTheFirstWordCanBeTheArgument)
{
    const ParsedLine first("delete yes JOB JOB");
    EXPECT_EQ(first.request.argument, "yes");
    EXPECT_THAT(first.request.ids, ElementsAre(k_NamedJob));

    const ParsedLine later("Delete JOB yes");
    EXPECT_TRUE(later.usable);
    EXPECT_EQ(later.request.argument, "");
    EXPECT_EQ(later.output, "warning: 'yes' is not a valid ID\n");

    EXPECT_EQ(ParsedLine("Status -1 JOB").request.argument, "-1");
    EXPECT_THAT(ParsedLine("Info Name JOB Note").request.parameterNames,
                ElementsAre("Name", "Note"));
}

TEST(JobCommandLine, OneWordCanHoldSeveralIDs)
{
    constexpr UID k_OtherJob("22222222-2222-3333-4444-555555555555");

    const std::pair<String, bool> cases[] = {
        {"JOB,OTHER", true},         {"\"JOB, OTHER,\"", true},      {"\"JOB\nOTHER\"", true},
        {"\"JOB shot 010\"", false}, {"JOB,shot,OTHER,Maya", false}, {"JOB\r", false},
        {"\"JOB\tOTHER\"", false},
    };
    for (auto [word, both] : cases) {
        word.Replace("OTHER", k_OtherJob.ToString());
        set<UID> expected = {k_NamedJob};
        if (both)
            expected.insert(k_OtherJob);
        for (const char* command : {"Resume ", "Info ", "History "})
            EXPECT_EQ(ParsedLine(command + word).request.ids, expected) << command << word;
    }
}

TEST(JobCommandLine, ReadsNumbers)
{
    EXPECT_EQ(UsurpPriority(ParsedLine("Usurp 250").request), 100);
    EXPECT_EQ(UsurpPriority(ParsedLine("Usurp -5").request), 0);
    EXPECT_EQ(PreemptStatus(ParsedLine("Preempt JOB").request), 4);
    EXPECT_EQ(PreemptStatus(ParsedLine("Preempt 5 JOB").request), 5);
}

TEST(JobCommandLine, FormatSwitchesHaveAPrecedence)
{
    const std::pair<const char*, Format> cases[] = {
        {"List", Format::Line},
        {"List -json", Format::JSON},
        {"List -JSON -Line", Format::Line},
        {"List -Line -Comma", Format::Comma},
        {"List -Comma -Tab", Format::Tab},
        {"History JOB -Line", Format::Tab},
    };
    for (const auto& [line, format] : cases)
        EXPECT_EQ(ParsedLine(line).request.layout.format, format) << line;
}

}
}
