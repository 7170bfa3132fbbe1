#include "notificationstore.h"

#include <gmock/gmock.h>

#include "notification.h"
#include "support/application.h"
#include "support/bytes.h"
#include "support/files.h"
#include "support/print.h"
#include "support/unprivileged.h"

namespace plonix {
namespace {

using test::Fields;

/// The rest of a record that begins with a version and, since version 5, with "Enabled".
std::string Record(unsigned int version, int event)
{
    return Fields(version) + (version < 5 ? "" : Fields(false))
        + Fields(false, "Name", 3, "shot", event, true, 3, 2u, "Command", "say hello", "Priority",
                 "2");
}

std::string StoreOf(const vector<std::string>& records)
{
    std::string bytes = Fields(0u, static_cast<int>(records.size()));
    for (const std::string& record : records)
        bytes += record;
    return bytes;
}

class NotificationStoreTest : public testing::Test {
protected:
    static Notifications Loaded()
    {
        Notifications rules;
        NotificationStore().Load(rules);
        return rules;
    }

    const std::string m_Folder = File::GetUserDir();
    const std::string m_File = m_Folder + "/Notifications.dat";
};

TEST_F(NotificationStoreTest, ReadsEveryVersion)
{
    // The present numbers of the events that each version knew, in its own order.
    const vector<int> eventsOfVersion[] = {
        {0, 4, 6, 8, 9, 10, 11, 12},
        {0, 1, 4, 6, 8, 9, 10, 11, 12},
        {0, 1, 2, 3, 4, 6, 8, 9, 10, 11, 12},
        {0, 1, 2, 3, 4, 6, 7, 8, 9, 10, 11, 12},
        {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12},
        {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12},
    };
    for (unsigned int version = 0; version < std::size(eventsOfVersion); ++version) {
        SCOPED_TRACE(version);
        const vector<int>& events = eventsOfVersion[version];
        vector<std::string> records;
        while (records.size() < events.size())
            records.push_back(Record(version, static_cast<int>(records.size())));
        test::Fill(m_File, StoreOf(records));

        const Notifications rules = Loaded();
        ASSERT_EQ(rules.size(), events.size());
        for (size_t i = 0; i < events.size(); ++i) {
            const Notification& rule = *rules[i];
            EXPECT_EQ(rule.Event, events[i]) << "stored as " << i;
            EXPECT_EQ(rule.Enabled, version < 5);
            EXPECT_FALSE(rule.AllJobs);
            EXPECT_EQ(rule.GetJobsString(), "Name starts with shot");
            EXPECT_TRUE(rule.OneTime);
            EXPECT_EQ(rule.Action, RuleAction::Command);
            EXPECT_THAT(rule.Settings,
                        testing::ElementsAre(testing::Pair("Command", "say hello"),
                                             testing::Pair("Priority", "2")));
        }
    }
}

TEST_F(NotificationStoreTest, KeepsRulesButNoPassword)
{
    const auto rule = std::make_shared<Notification>();
    rule->Enabled = false;
    rule->Parameter = "Creator";
    rule->Value = "Zo\xC3\xAB \"x\"";
    rule->Event = RuleEvent::WorkAssigned;
    rule->OneTime = true;
    rule->Settings = {{"Password", "secret"}, {"To", "a\r\nb"}};
    NotificationStore().Save({rule, std::make_shared<Notification>()});

    const Notifications rules = Loaded();
    ASSERT_EQ(rules.size(), 2u);
    EXPECT_EQ(rules[0]->Describe(), rule->Describe());
    EXPECT_FALSE(rules[0]->Enabled);
    EXPECT_TRUE(rules[0]->OneTime);
    EXPECT_THAT(rules[0]->Settings,
                testing::ElementsAre(testing::Pair("Password", ""), testing::Pair("To", "a\r\nb")));
    EXPECT_TRUE(rules[1]->Enabled);
    EXPECT_FALSE(rules[1]->OneTime);

    NotificationStore().Save({});
    EXPECT_EQ(test::Content(m_File), std::string(8, '\0'));
}

TEST_F(NotificationStoreTest, MissingFileHoldsNoRules)
{
    EXPECT_TRUE(Loaded().empty());
}

TEST_F(NotificationStoreTest, CopiesWhatItCannotReadBeforeReplacingIt)
{
    const std::string good = Record(5, 1);
    const std::string cases[] = {
        StoreOf({good, good.substr(0, good.size() / 2)}), // cut short
        StoreOf({good, Fields(6u) + good, good}), // written by a later version
        StoreOf({good, Fields(5u, true, true, -1)}), // an impossible length
    };
    for (int i = 0; i < std::ssize(cases); ++i) {
        SCOPED_TRACE(i);
        test::Fill(m_File, cases[i]);

        NotificationStore store;
        Notifications rules;
        EXPECT_THROW(store.Load(rules), Exception);
        EXPECT_EQ(rules.size(), 1u);
        store.Save(rules);
        store.Save(rules);

        EXPECT_EQ(test::Content(m_File), StoreOf({good}));
        const std::string copy = "Notifications.dat" + (i == 0 ? "" : "." + std::to_string(i + 1));
        EXPECT_EQ(test::Content(m_Folder + "/invalid/" + copy), cases[i]);
        EXPECT_EQ(test::Entries(m_Folder + "/invalid").size(), i + 1);
    }
}

TEST_F(NotificationStoreTest, DoesNotReplaceAFileThatItCouldNotOpen)
{
    const std::string stored = StoreOf({Record(5, 1)});
    test::Fill(m_File, stored);
    chmod(m_File.c_str(), 0);
    {
        const test::Unprivileged user(m_Folder);
        NotificationStore store;
        Notifications rules;
        EXPECT_THROW(store.Load(rules), FileException);
        EXPECT_THROW(store.Save(rules), FileException);
    }
    EXPECT_EQ(test::Content(m_File), stored);
}

}
}
