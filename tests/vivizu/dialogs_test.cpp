#include <gmock/gmock.h>
#include <wx/modalhook.h>
#include <wx/textctrl.h>
#include <wx/wxpbutton.h>

#include "actionsettingsdlg.h"
#include "notification.h"
#include "notificationdlg.h"
#include "support/application.h"
#include "support/gui.h"
#include "support/print.h"

namespace plonix {
namespace {

/// Answers a modal dialog instead of the user, without showing it.
class Answer final : public wxModalDialogHook {
public:
    Answer(int result, std::function<void(ActionSettingsDlg&)> use)
        : m_Result(result),
          m_Use(std::move(use))
    {
        Register();
    }

private:
    int Enter(wxDialog* dialog) override
    {
        m_Use(dynamic_cast<ActionSettingsDlg&>(*dialog));
        return m_Result;
    }

    const int m_Result;
    const std::function<void(ActionSettingsDlg&)> m_Use;
};

class DialogTest : public test::Gui {
protected:
    static wxTextCtrl& TextBox(wxWindow& dialog, int id)
    {
        return dynamic_cast<wxTextCtrl&>(*dialog.FindWindow(id));
    }
    static void PressSettings(wxWindow& dialog)
    {
        dynamic_cast<wxpButton&>(*dialog.FindWindow(111)).EmulateClick();
    }
};

TEST_F(DialogTest, SettingsKeepWhatTheUserDoesNotChange)
{
    const Settings settings[] = {
        {{"DisplayMessage", "a\nb \xFF"}, {"DoTimeout", "1"}, {"Timeout", "soon"}},
        {{"SoundFile", "/x.wav"}, {"Default", "0"}},
        {{"To", "a"},
         {"From", "b"},
         {"Subject", "c"},
         {"Host", "d"},
         {"Port", "e"},
         {"Username", "f"},
         {"Password", "g"},
         {"EmailMessage", "h"}},
        {{"Command", "run \"$(Name)\""}, {"Priority", "7"}, {"Visible", "1"}, {"WaitFor", "0"}},
        {{"SaveFilename", "$(ID)"},
         {"SaveAppend", "1"},
         {"SaveCustom", "1"},
         {"SaveCustomFormat", "\t$(Name)"}},
    };
    for (int action = 0; action < std::ssize(settings); ++action) {
        const auto dialog = ActionSettingsDlg::Create(action, nullptr);
        dialog->SetSettings(settings[action]);
        EXPECT_EQ(dialog->GetSettings(), settings[action]);
        EXPECT_TRUE(dialog->TransferDataFromWindow());

        Settings remembered = settings[action];
        if (remembered.contains("Password"))
            remembered["Password"] = "";
        EXPECT_EQ(ActionSettings::Find(action)->Remembered(), remembered);
    }
}

TEST_F(DialogTest, RulesKeepWhatTheUserDoesNotChange)
{
    const auto rule = std::make_shared<Notification>();
    rule->Enabled = false;
    rule->Parameter = "Scene";
    rule->Comparison = 17;
    rule->Value = "caf\xE9";
    rule->Event = 99;
    rule->OneTime = true;
    rule->Action = RuleAction::Command;
    rule->Settings = {{"Command", "x"}, {"SoundFile", "y"}};
    const Notification before = *rule;

    EXPECT_TRUE(NotificationDlg(nullptr, rule).TransferDataFromWindow());
    EXPECT_EQ(rule->Describe(), before.Describe());
    EXPECT_EQ(rule->Comparison, before.Comparison);
    EXPECT_EQ(rule->Event, before.Event);
    EXPECT_EQ(rule->Enabled, before.Enabled);
    EXPECT_EQ(rule->OneTime, before.OneTime);
    EXPECT_EQ(rule->Settings, before.Settings);
}

TEST_F(DialogTest, NewRulesStartWithTheLastValues)
{
    NotificationDlg first(nullptr, nullptr);
    ASSERT_TRUE(first.TransferDataFromWindow());
    EXPECT_EQ(first.Rule()->Describe(), "All Jobs Job Finished Send an Email");
    EXPECT_EQ(first.Rule()->Settings.at("Port"), "25");

    const auto edited = std::make_shared<Notification>(*first.Rule());
    edited->AllJobs = false;
    edited->Parameter = "Name";
    edited->OneTime = true;
    edited->Action = RuleAction::Save;
    ASSERT_TRUE(NotificationDlg(nullptr, edited).TransferDataFromWindow());

    NotificationDlg next(nullptr, nullptr);
    ASSERT_TRUE(next.TransferDataFromWindow());
    EXPECT_EQ(next.Rule()->Describe(), "Name contains  Job Finished Save the Job");
    EXPECT_TRUE(next.Rule()->OneTime);
    EXPECT_EQ(next.Rule()->Settings.at("SaveFilename"), "$(LogDir)/Jobs/$(Name.Safe)");
}

TEST_F(DialogTest, OnlyEmailRulesSayThatTheyNeedAMailProgram)
{
    for (const int action : {RuleAction::Email, RuleAction::Command}) {
        const auto rule = std::make_shared<Notification>();
        rule->Action = action;
        const NotificationDlg dialog(nullptr, rule);
        const bool hasHint = std::ranges::any_of(dialog.GetChildren(), [](const wxWindow* child) {
            return child->IsShown() && child->GetLabel().Contains("mail program");
        });
        EXPECT_EQ(hasHint, action == RuleAction::Email);
    }
}

TEST_F(DialogTest, SettingsDialogContinuesWithTheTypedText)
{
    const auto rule = std::make_shared<Notification>();
    rule->AllJobs = true;
    rule->Action = RuleAction::Command;
    NotificationDlg dialog(nullptr, rule);
    TextBox(dialog, 110).ChangeValue("typed");
    {
        const Answer cancel(0, [](auto& settings) { settings.SetSettings({}); });
        PressSettings(dialog);
        EXPECT_EQ(TextBox(dialog, 110).GetValue(), "typed");
    }
    {
        const Answer ok(wxID_OK, [](auto& settings) {
            Settings values = settings.GetSettings();
            EXPECT_EQ(values["Command"], "typed");
            values["Command"] += " and completed";
            values["WaitFor"] = "1";
            settings.SetSettings(values);
        });
        PressSettings(dialog);
    }
    ASSERT_TRUE(dialog.TransferDataFromWindow());
    EXPECT_THAT(rule->Settings,
                testing::ElementsAre(testing::Pair("Command", "typed and completed"),
                                     testing::Pair("Priority", "0"), testing::Pair("Visible", "0"),
                                     testing::Pair("WaitFor", "1")));
}

TEST_F(DialogTest, SettingsOfAnotherActionKeepTheirLastValues)
{
    const auto rule = std::make_shared<Notification>();
    rule->AllJobs = true;
    rule->Action = RuleAction::Message;
    rule->Settings = {{k_Command, "of the former action"}};
    NotificationDlg dialog(nullptr, rule);
    const Answer ok(wxID_OK, [](auto& settings) {
        EXPECT_EQ(settings.GetSettings().at(k_Timeout), "10");
        EXPECT_TRUE(settings.TransferDataFromWindow());
    });
    PressSettings(dialog);
    EXPECT_EQ(ActionSettings::Find(RuleAction::Message)->Remembered().at(k_Timeout), "10");
}

TEST_F(DialogTest, TypingASoundFileReplacesTheBuiltInSound)
{
    const auto rule = std::make_shared<Notification>();
    rule->AllJobs = true;
    rule->Action = RuleAction::Sound;
    NotificationDlg dialog(nullptr, rule);
    TextBox(dialog, 110).ChangeValue("/sounds/done.wav");
    ASSERT_TRUE(dialog.TransferDataFromWindow());
    EXPECT_EQ(rule->Settings, (Settings{{"Default", "0"}, {"SoundFile", "/sounds/done.wav"}}));
}

}
}
