#include <gmock/gmock.h>
#include <plonix/jobfile.h>
#include <zelk/libstatic.h>
#include <zelk/trigger.h>

#include <csignal>

#include "actionqueue.h"
#include "farmmirror.h"
#include "notification.h"
#include "notificationlist.h"
#include "plonixlib/testjobs.h"
#include "support/application.h"
#include "support/eventually.h"
#include "support/files.h"
#include "support/print.h"
#include "support/sandbox.h"

namespace plonix {
namespace {

class NotificationActionsTest : public testing::Test {
protected:
    // Otherwise an exception ends the queue's thread.
    void SetUp() override { LibStatic::g_ZelkStarted = true; }
    void TearDown() override { LibStatic::g_ZelkStarted = false; }

    static std::shared_ptr<Notification> Rule(int action, map<String, String> settings)
    {
        const auto rule = std::make_shared<Notification>();
        rule->AllJobs = true;
        rule->Action = action;
        rule->Settings = std::move(settings);
        return rule;
    }

    void Run(int action, const map<String, String>& settings)
    {
        EXPECT_TRUE(Rule(action, settings)->Notify(RuleEvent::Finished, m_Job, m_Farm));
    }

    /// Returns what the test's file contains after all actions.
    std::string Result() const
    {
        Trigger done;
        ActionQueue::Instance().Add([done]() mutable { done.Signal(); });
        done.Wait();
        return test::Content(m_File.c_str());
    }

    const FarmMirror m_Farm{{}};
    const std::shared_ptr<Job> m_Job = test::NewJob({{.name = "Scene"}}, {{"Name", "a \"b\""}});
    const String m_Folder = test::Folder();
    const String m_File = m_Folder + "/new/result.txt";
};

TEST_F(NotificationActionsTest, SavesLines)
{
    map<String, String> settings = {{k_SaveFilename, m_File}, {k_SaveCustom, "yes"}};
    settings[k_SaveCustomFormat] = "$(Name),$(Missing)";
    Run(RuleAction::Save, settings);
    EXPECT_EQ(Result(), "a \"b\",\r\n");
    Run(RuleAction::Save, settings);
    EXPECT_EQ(Result(), "a \"b\",\r\n");

    settings[k_SaveAppend] = "1";
    settings[k_SaveCustomFormat] = "next";
    Run(RuleAction::Save, settings);
    EXPECT_EQ(Result(), "a \"b\",\r\nnext\r\n");
}

TEST_F(NotificationActionsTest, SavesJobFiles)
{
    const auto savedJobs = [&](const char* append) {
        Run(RuleAction::Save, {{k_SaveFilename, m_File}, {k_SaveAppend, append}});
        // A later change of the job does not count.
        m_Job->SetName("changed");
        Result();
        m_Job->SetName("a \"b\"");
        return JobFile(m_File);
    };

    EXPECT_EQ(savedJobs("1").size(), 1u); // creates the file
    m_Job->SetID(UID(/*generate=*/true));
    const JobFile two = savedJobs("1");
    ASSERT_EQ(two.size(), 2u);
    EXPECT_EQ(two.back()->Name(), "a \"b\"");
    EXPECT_EQ(savedJobs("0").size(), 1u);
}

TEST_F(NotificationActionsTest, LaterActionsWaitForACommand)
{
    // The command cannot end before all rules have been run.
    const String go = m_Folder + "/go";
    Run(RuleAction::Command,
        {{k_Command,
          "sh -c \"until [ -e '" + go + "' ]; do sleep 0.01; done; echo '$(Name)' > '" + m_File
              + "'\""},
         {k_WaitFor, "1"}});
    Run(RuleAction::Save,
        {{k_SaveFilename, m_File},
         {k_SaveCustom, "1"},
         {k_SaveAppend, "1"},
         {k_SaveCustomFormat, "second"}});
    test::Fill(m_File.c_str(), "");
    test::Fill(go.c_str(), "");
    EXPECT_EQ(Result(), "a \"b\"\nsecond\r\n");
}

TEST_F(NotificationActionsTest, ClosingDoesNotWaitForACommand)
{
    const String pidFile = m_Folder + "/pid";
    Run(RuleAction::Command,
        {{k_Command, "sh -c \"echo $$$$ > '" + pidFile + "'; exec sleep 1000\""},
         {k_WaitFor, "1"}});
    Run(RuleAction::Save,
        {{k_SaveFilename, m_File}, {k_SaveCustom, "1"}, {k_SaveCustomFormat, "saved"}});
    const auto pid = [&] { return String(test::Content(pidFile.c_str())); };
    ASSERT_TRUE(test::Eventually([&] { return pid().EndsWith("\n"); }));

    ActionQueue::Instance().Close(std::chrono::minutes(2));
    EXPECT_EQ(kill(pid().Int(), SIGKILL), 0);
    EXPECT_EQ(Result(), "saved\r\n");
}

TEST_F(NotificationActionsTest, FailuresDoNotStopOtherActions)
{
    Run(RuleAction::Command, {{k_Command, "/missing/program"}});
    Run(RuleAction::Command, {});
    Run(RuleAction::Save, {{k_SaveFilename, "/dev/null/x"}});
    Run(RuleAction::Email, {});
    Run(7, {});
    Run(RuleAction::Save,
        {{k_SaveFilename, m_File}, {k_SaveCustom, "1"}, {k_SaveCustomFormat, "saved"}});
    EXPECT_EQ(Result(), "saved\r\n");
}

TEST_F(NotificationActionsTest, RulesThatFireOnceDisappear)
{
    vector<int> removed;
    vector<std::shared_ptr<Notification>> shown;
    NotificationList list({.added = [&](auto& rule) { shown.push_back(rule); },
                           .removed = [&](int index) { removed.push_back(index); },
                           .failed = [](auto& problem) { ADD_FAILURE() << problem; }});

    for (const bool oneTime : {false, true, true, false, true}) {
        list.Add(Rule(/*action=*/7, {}));
        shown.back()->OneTime = oneTime;
    }
    shown.back()->Event = RuleEvent::Created;

    list.Process(RuleEvent::Finished, m_Job, m_Farm);
    EXPECT_THAT(removed, testing::ElementsAre(1, 1));
    EXPECT_THAT(list.Rules(), testing::ElementsAre(shown[0], shown[3], shown[4]));
    EXPECT_EQ(list.Find(shown[1]), -1);
    EXPECT_EQ(list.Find(shown[4]), 2);

    Notifications stored;
    NotificationStore().Load(stored);
    EXPECT_EQ(stored.size(), 3u);
}

}
}
