#include "support/print.h"

#include <gtest/gtest.h>
#include <zelk/commandline.h>

using namespace zelk;

namespace {

CommandLine Make(std::initializer_list<const char*> arguments)
{
    return CommandLine(static_cast<int>(arguments.size()), arguments.begin());
}

TEST(CommandLine, AssignsArgumentsToThePrecedingSwitch)
{
    const CommandLine line = Make({"prog", "a", "b", "-X", "1", "-y", "-x", "2", "--version"});
    vector<String> switches;
    line.GetSwitches(switches);
    EXPECT_EQ(switches, vector<String>({" ", "-version", "X", "y"}));

    EXPECT_EQ(line.HasSwitch(" "), 1);
    EXPECT_EQ(line.HasSwitch("x"), 3);
    EXPECT_EQ(line.HasSwitch("Y"), 5);
    EXPECT_EQ(line.HasSwitch("-VERSION"), 8);
    EXPECT_EQ(line.HasSwitch("version"), 0);

    EXPECT_EQ(line.GetAllArguments(" "), "a b");
    EXPECT_EQ(line.GetAllArguments("x"), "1 2");
    EXPECT_EQ(line.GetArgumentCount("y"), 0);
    EXPECT_EQ(line.GetArgumentCount("z"), -1);
}

TEST(CommandLine, DistinguishesSwitchesFromArguments)
{
    const CommandLine line = Make({"prog", "-5", "-", "-a b", "", "-x5"});
    EXPECT_EQ(line.GetSwitchCount(), 2);
    EXPECT_EQ(line.GetArgumentCount(" "), 4);
    EXPECT_EQ(line.HasSwitch("X5"), 5);
}

TEST(CommandLine, ReturnsDefaultsForMissingArguments)
{
    const CommandLine line = Make({"prog", "first", "-n", "12x", "abc", ""});
    EXPECT_EQ(line.GetArgumentCount(nullptr), 5);
    EXPECT_EQ(line.GetArgument(nullptr, -1), "prog");
    EXPECT_EQ(line.GetArgument(nullptr, 0), "first");
    EXPECT_EQ(line.GetArgument(nullptr, 5, "def"), "def");
    EXPECT_EQ(line.GetArgument(nullptr, -2, "def"), "def");
    EXPECT_EQ(line.GetArgument("n", -1, "def"), "def");
    EXPECT_EQ(line.GetArgument("n", 3, "def"), "def");
    EXPECT_EQ(line.GetArgument("m", 0, "def"), "def");

    EXPECT_EQ(line.GetArgument("n", 0, 7), 12);
    EXPECT_EQ(line.GetArgument("n", 1, 7), 0);
    EXPECT_EQ(line.GetArgument("n", 2, 7), 0);
    EXPECT_EQ(line.GetArgument("n", 3, 7), 7);
}

TEST(CommandLine, SplitsAndRejoinsAString)
{
    const String text = "prog \"a b\" -o \"c d\" e";
    const CommandLine line(text);
    EXPECT_EQ(line.Argv(), vector<String>({"prog", "a b", "-o", "c d", "e"}));
    EXPECT_EQ(line.GetFullCommandLine(), text);
    EXPECT_EQ(line.GetCurrentCommandLine(), "a b -o c d e");

    const CommandLine gap("prog  a ");
    EXPECT_EQ(gap.Argv(), vector<String>({"prog", "", "a"}));
    EXPECT_EQ(gap.GetCurrentCommandLine(), "a");
    EXPECT_EQ(CommandLine("").Argc(), 0);
    EXPECT_EQ(CommandLine("").GetFullCommandLine(), "");
}

TEST(CommandLine, EditingSwitchesKeepsTheOriginalArguments)
{
    CommandLine line = Make({"prog", "-a", "1", "-b"});
    EXPECT_TRUE(line.AddSwitch("Foo"));
    EXPECT_FALSE(line.AddSwitch("A"));
    EXPECT_EQ(line.HasSwitch("foo"), -1);
    EXPECT_TRUE(line.RemoveSwitch("A"));
    EXPECT_FALSE(line.RemoveSwitch("a"));
    EXPECT_EQ(line.GetCurrentCommandLine(), "-b -Foo");
    EXPECT_EQ(line.GetFullCommandLine(), "prog -a 1 -b");
}

TEST(CommandLine, MasksPasswords)
{
    const CommandLine line =
        Make({"prog", "-InstallService", "-password", "open sesame", "-User", "me"});
    EXPECT_EQ(line.GetPrintableCommandLine(), "prog -InstallService -password **** -User me");
    EXPECT_EQ(line.GetArgument("Password", 0), "open sesame");

    EXPECT_EQ(Make({"prog", "-Set", "Type", "Password", "sesame", "-v"}).GetPrintableCommandLine(),
              "prog -Set Type Password **** -v");
}

}
