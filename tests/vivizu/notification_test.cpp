#include "notification.h"

#include <clocale>

#include <gmock/gmock.h>
#include <plonix/poolmessages.h>
#include <plonix/secrets.h>
#include <zelk/inifile.h>

#include "farmmirror.h"
#include "plonixlib/testjobs.h"
#include "support/application.h"
#include "support/files.h"
#include "support/print.h"

namespace plonix {
namespace {

constexpr ParameterRow k_Scene = {.name = "Scene"};

Notification Rule(const String& parameter, int comparison, const String& value)
{
    Notification rule;
    rule.Parameter = parameter;
    rule.Comparison = comparison;
    rule.Value = value;
    return rule;
}

TEST(Notification, ComparesWithoutCase)
{
    setlocale(LC_CTYPE, "C.UTF-8"); // as the program does
    const FarmMirror farm({});
    const auto job = test::NewJob({k_Scene}, {{"Scene", "/shots/Ä10.scene"}});

    struct Case {
        String value;
        vector<int> matching; // comparisons
    };
    const Case cases[] = {
        {"/SHOTS/ä10.scene", {0, 2, 3, 4}},
        {"", {1, 2, 3, 4}},
        {"Shots", {1, 2}},
        {"/shots", {1, 2, 3}},
        {".Scene", {1, 2, 4}},
        {"other", {1}},
    };
    for (const auto& [value, matching] : cases) {
        for (int comparison = -1; comparison <= 5; ++comparison) {
            const bool matches =
                Rule("scene", comparison, value).Matches(RuleEvent::Finished, *job, farm);
            EXPECT_EQ(matches, testing::Matches(testing::Contains(comparison))(matching))
                << value.c_str() << ", comparison " << comparison;
        }
    }

    EXPECT_FALSE(Rule("Missing", 1, "x").Matches(RuleEvent::Finished, *job, farm));
    EXPECT_FALSE(Rule("Scene", 2, "").Matches(RuleEvent::Created, *job, farm));

    Notification all = Rule("Missing", 1, "x");
    all.AllJobs = true;
    EXPECT_TRUE(all.Matches(RuleEvent::Finished, *job, farm));
    all.Enabled = false;
    EXPECT_FALSE(all.Matches(RuleEvent::Finished, *job, farm));
}

TEST(Notification, ComparesThePoolByNameOrID)
{
    const UID night(/*generate=*/true);
    FarmMirror farm({});
    farm.ConnectHandlers();
    const auto pools = PoolMsg::Create();
    pools->m_Pools[night] = "Night";
    pools->CallHandlers();

    const auto job = test::NewJob();
    const auto matches = [&](const String& value, int comparison = 0) {
        return Rule("pool", comparison, value).Matches(RuleEvent::Finished, *job, farm);
    };
    EXPECT_TRUE(matches("whole system")); // the job was never given a pool
    EXPECT_TRUE(matches(UID::Null.ToString()));
    EXPECT_FALSE(matches("Night"));

    job->SetPool(UID::Null);
    EXPECT_TRUE(matches("Whole System"));

    job->SetPool(night);
    EXPECT_TRUE(matches("Nig", 3));
    EXPECT_TRUE(matches(night.ToString()));
    EXPECT_TRUE(matches("Whole System", 1));

    job->SetPool(UID(/*generate=*/true));
    EXPECT_FALSE(matches("Whole System", 1)); // a pool without a known name
}

TEST(Notification, DescribesUnknownNumbers)
{
    Notification rule = Rule("Name", 9, "x");
    rule.Event = 13;
    rule.Action = -1;
    EXPECT_EQ(rule.Describe(), "Name compared with x Unknown Event Unknown Action");
}

TEST(Notification, ActionFilesHoldOneSectionForEachRule)
{
    Notification rule = Rule("Creator", 4, " a = b ");
    rule.Enabled = false;
    rule.OneTime = true;
    rule.Event = RuleEvent::WorkFailed;
    rule.Action = RuleAction::Save;
    rule.Settings = {{"SaveFilename", "$(Name)\\x"}, {"Password", "secret"}};

    const Path path = File::GetUserDir() / "rules.pa";
    IniFile written;
    rule.Save(written);
    Notification().Save(written);
    written.Save(path);
    EXPECT_THAT(test::Content(path.c_str()), testing::Not(testing::HasSubstr("secret")));

    IniFile file(path);
    ASSERT_TRUE(file.SetSection("0"));
    Notification read;
    read.Load(file);
    EXPECT_EQ(read.Describe(),
              "Creator ends with  a = b  Work Finished Unsuccessfully Save the Job");
    EXPECT_FALSE(read.Enabled);
    EXPECT_FALSE(read.OneTime); // not part of the file
    EXPECT_THAT(read.Settings,
                testing::ElementsAre(testing::Pair("Password", ""),
                                     testing::Pair("SaveFilename", "$(Name)\\x")));
    EXPECT_TRUE(file.HasSection("1"));
}

TEST(Notification, ActionFilesMayOmitAndAddKeys)
{
    IniFile file;
    file.InsertSection("rule");
    file.SetValue("ENABLED", "off");
    file.SetValue("allJobs", "1");
    file.SetValue("OneTime", "yes");

    Notification rule;
    rule.Load(file);
    EXPECT_EQ(rule.Describe(), "All Jobs Job Finished Send an Email");
    EXPECT_FALSE(rule.Enabled);
    EXPECT_FALSE(rule.OneTime);
    EXPECT_THAT(rule.Settings, testing::ElementsAre(testing::Pair("OneTime", "yes")));
}

}
}
