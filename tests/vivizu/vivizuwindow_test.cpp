#include "vivizuwindow.h"

#include <gmock/gmock.h>
#include <wx/display.h>
#include <wx/modalhook.h>
#include <wx/wxpbutton.h>
#include <wx/wxplistctrl.h>
#include <zelk/commandline.h>

#include "notification.h"
#include "notificationdlg.h"
#include "plonixlib/testjobs.h"
#include "support/gui.h"
#include "vivizu.h"

namespace plonix {
namespace {

class OfflineVivizu : public Vivizu {
public:
    bool Startup(CommandLine&) override
    {
        CommandLine offline("Vivizu -DisableMessenger");
        return Vivizu::Startup(offline);
    }
};

/// Presses OK in the editor of a rule, after something else has happened.
class AcceptLater final : public wxModalDialogHook {
public:
    explicit AcceptLater(std::function<void()> before) : m_Before(std::move(before)) { Register(); }

private:
    int Enter(wxDialog* dialog) override
    {
        m_Before();
        EXPECT_TRUE(dynamic_cast<NotificationDlg&>(*dialog).TransferDataFromWindow());
        return wxID_OK;
    }

    const std::function<void()> m_Before;
};

class VivizuWindowTest : public testing::Test {
protected:
    void SetUp() override
    {
        test::StartGui(&m_Program);
        m_Program.Window().ShowConnected(true);
        ASSERT_TRUE(test::PumpUntil([this] { return m_Program.Window().IsShownOnScreen(); }));
    }

    void Press(int button)
    {
        dynamic_cast<wxpButton&>(*m_Program.Window().FindWindow(button)).EmulateClick();
    }

    wxpListCtrl& List()
    {
        for (wxWindow* page : m_Program.Window().GetChildren()) {
            for (wxWindow* control : page->GetChildren()) {
                if (auto* list = dynamic_cast<wxpListCtrl*>(control))
                    return *list;
            }
        }
        throw std::runtime_error("The window has no list");
    }

    Vivizu& m_Program = *new OfflineVivizu;
};

TEST_F(VivizuWindowTest, ARuleThatFiresWhileItIsEditedComesBack)
{
    NotificationList& rules = m_Program.Notifications();
    for (const char* value : {"first", "second", "third"}) {
        const auto rule = std::make_shared<Notification>();
        rule->Parameter = p_Name;
        rule->Value = value;
        rule->OneTime = true;
        rules.Add(rule);
    }

    List().Select(1);
    const AcceptLater user([&] {
        const auto job = test::NewJob({}, {{p_Name, "the second job"}});
        rules.Process(RuleEvent::Finished, job, FarmMirror({}));
        EXPECT_EQ(rules.Rules().size(), 2u);
    });
    Press(1003);

    vector<String> rows;
    for (int row = 0; row < List().GetItemCount(); ++row)
        rows.push_back(List().GetDisplayText(row, 0));
    EXPECT_THAT(
        rows,
        testing::ElementsAre("Name contains first", "Name contains third", "Name contains second"));
    EXPECT_EQ(rules.Rules().size(), 3u);
}

TEST_F(VivizuWindowTest, ALongConditionDoesNotPushTheWindowOffTheDisplay)
{
    const auto rule = std::make_shared<Notification>();
    rule->Parameter = p_Name;
    rule->Value = String(std::string(1000, 'w'));
    m_Program.Notifications().Add(rule);
    EXPECT_GT(List().GetColumnWidth(0), 130);
    EXPECT_LE(m_Program.Window().GetSize().x, wxDisplay().GetClientArea().width);
}

TEST_F(VivizuWindowTest, HidingWithoutATrayOnlyMinimises)
{
    VivizuWindow& window = m_Program.Window();
    Press(1005);
    EXPECT_TRUE(test::PumpUntil([&] { return window.IsIconized(); }));
    EXPECT_TRUE(window.IsShown());
    window.Restore();
    EXPECT_TRUE(test::PumpUntil([&] { return !window.IsIconized(); }));
}

}
}
