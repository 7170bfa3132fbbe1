#include <plonix/poolmessages.h>
#include <plonix/settingmessages.h>
#include <plonix/setupoptions.h>
#include <wx/uiaction.h>
#include <wx/wxpchoice.h>
#include <wx/wxplistctrl.h>

#include "clientfarm.h"
#include "farm/mastersettings.h"
#include "findwindow.h"
#include "settings/administrateoptionsdlg.h"
#include "settings/masteroptionsdlg.h"
#include "support/gui.h"

using namespace plonix;
using namespace testing;

namespace {

class MasterOptions : public test::ClientFarm {
protected:
    MasterOptions()
    {
        if (!wxTheApp)
            test::StartGui(new wxApp);
        EndRefresh();
    }
};

bool Choose(wxWindow& window, const wxString& entry)
{
    auto* const choice = dynamic_cast<wxpChoice*>(&window);
    if (const int index = choice ? choice->FindString(entry) : wxNOT_FOUND; index >= 0) {
        choice->SetSelection(index);
        return true;
    }
    return std::ranges::any_of(window.GetChildren(),
                               [&](wxWindow* child) { return Choose(*child, entry); });
}

/// Types into the text box whose tooltip contains `help`.
bool Type(wxWindow& window, const wxString& help, const wxString& value)
{
    auto* const text = dynamic_cast<wxTextCtrl*>(&window);
    if (text && text->GetToolTipText().Contains(help)) {
        text->SetValue(value);
        return true;
    }
    return std::ranges::any_of(window.GetChildren(),
                               [&](wxWindow* child) { return Type(*child, help, value); });
}

TEST_F(MasterOptions, AreSentOnlyAfterAnEdit)
{
    // The list is not in the order in which the dialog would write it.
    MasterSettings::SetOptions(o_Distribution,
                               {{o_UserLimits, "b=3;A=-2;"},
                                {"AutoDelete", "0"},
                                {"DeleteAfter", "24"},
                                {"CreatorMode", "7"}});
    DiscardSent();
    MasterOptionsDlg dialog(nullptr);
    dialog.SendOptions();
    EXPECT_THAT(TakeSent<SetMasterOptionsMsg>(), IsEmpty());
    EXPECT_THAT(TakeSent<SetMasterLimitsMsg>(), IsEmpty());
    EXPECT_THAT(TakeSent<SetMasterRestrictionsMsg>(), IsEmpty());

    EXPECT_TRUE(Choose(dialog, "Delete the Job immediately"));
    dialog.SendOptions();
    const auto sent = TakeSent<SetMasterOptionsMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_THAT(sent[0]->m_Values,
                ElementsAre(Pair("AutoDelete", "yes"), Pair("DeleteAfter", "0")));
}

TEST_F(MasterOptions, KeepTheOtherPatternsOfCreators)
{
    MasterSettings::SetOptions(o_Distribution, {{o_UserLimits, R"(a\\b=1;bob=2;)"}});
    DiscardSent();
    MasterOptionsDlg dialog(nullptr);
    EXPECT_TRUE(Type(dialog, "regular expression matched", "bob"));
    EXPECT_TRUE(Type(dialog, "will be applied to matching jobs", "3"));
    test::Press(dialog, "Add/Update Limit");
    dialog.SendOptions();
    const auto sent = TakeSent<SetMasterOptionsMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_EQ(sent[0]->m_Values[o_UserLimits], R"(a\\b=1;bob=3;)");
}

TEST_F(MasterOptions, IncludeThePasswordAsTypedAfterAClick)
{
    AdministrateOptionsDlg dialog(nullptr, {}, String());
    dialog.Show();
    wxTextCtrl* password = nullptr;
    test::FindIn(dialog, [&](wxWindow& window) {
        password = dynamic_cast<wxTextCtrl*>(&window);
        return password && password->HasFlag(wxTE_PASSWORD);
    });
    ASSERT_TRUE(password && test::PumpUntil([&] { return dialog.IsActive(); }));

    wxUIActionSimulator input;
    auto nextClick = std::chrono::steady_clock::now();
    const auto hasFocusFromClick = [&] {
        // A click misses if the dialog is still being laid out.
        if (!password->HasFocus() && std::chrono::steady_clock::now() >= nextClick) {
            const wxPoint placeholder(20, password->GetSize().y / 2);
            input.MouseMove(password->ClientToScreen(placeholder));
            input.MouseClick();
            nextClick += std::chrono::seconds(5);
        }
        return password->HasFocus();
    };
    ASSERT_TRUE(test::PumpUntil(hasFocusFromClick));
    ASSERT_TRUE(test::PumpUntil([&] { return !password->GetStringSelection().empty(); }));
    input.Text("new");
    EXPECT_TRUE(test::PumpUntil([&] { return password->GetValue().EndsWith("new"); }));
    EXPECT_EQ(password->GetValue(), "new");
}

TEST_F(MasterOptions, LeaveOutNumbersThatWouldStopTheFarm)
{
    struct Case {
        const char* help;
        const char* typed;
        const char* key;
        bool isSent;
    };
    constexpr const char* k_Start = "timeout period for an Engine to start work";
    constexpr const char* k_Failures = "single Job can fail on a single Engine";
    constexpr Case k_Cases[] = {
        {k_Start, "", "StartWorkTimeout", false},
        {k_Start, "0", "StartWorkTimeout", false},
        {k_Start, "7 min", "StartWorkTimeout", false},
        {k_Start, " 2.5", "StartWorkTimeout", true},
        {k_Failures, "0", "MaxJobFailures", false},
        {k_Failures, "0.5", "MaxJobFailures", false},
        {k_Failures, "-1", "MaxJobFailures", true},
        {"how long to keep output", "99999999999", "OutputFileCleanup", false}};
    for (const Case& row : k_Cases) {
        SCOPED_TRACE(String(row.key) + " = " + row.typed);
        DiscardSent();
        MasterOptionsDlg dialog(nullptr);
        EXPECT_TRUE(Type(dialog, row.help, row.typed));
        dialog.SendOptions();
        const auto sent = TakeSent<SetMasterOptionsMsg>();
        ASSERT_EQ(sent.size(), row.isSent);
        if (row.isSent) {
            EXPECT_THAT(sent[0]->m_Values, ElementsAre(Pair(row.key, String(row.typed).Trim())));
        }
    }
}

TEST_F(MasterOptions, DeleteNoJobsBeforeTheTypedTime)
{
    MasterOptionsDlg dialog(nullptr);
    EXPECT_TRUE(Choose(dialog, "Delete the Job after")); // the master's time is 0
    dialog.SendOptions();
    EXPECT_THAT(TakeSent<SetMasterOptionsMsg>(), IsEmpty());
}

/// Another administrator may have changed the second value meanwhile.
TEST_F(MasterOptions, AreSentWithTheValuesThatBelongToThem)
{
    MasterSettings::SetOptions(
        o_Distribution,
        {{"DeleteAfter", "24"}, {"GlobalStaggerCount", "3"}, {"GlobalStaggerDelay", "9"}});
    constexpr const char* k_Count = "work units in one stagger period";
    constexpr const char* k_Delay = "number of work units started within";
    const struct {
        std::function<void(wxWindow& dialog)> edit;
        OptionMap sent;
    } cases[] = {{[](wxWindow& dialog) { Choose(dialog, "Leave the Job in the system"); },
                  {{"AutoDelete", "no"}, {"DeleteAfter", "0"}}},
                 {[](wxWindow& dialog) { Type(dialog, "number of hours to keep a job", "48"); },
                  {{"AutoDelete", "yes"}, {"DeleteAfter", "48"}}},
                 {[](wxWindow& dialog) { Type(dialog, k_Count, "4"); },
                  {{"GlobalStaggerCount", "4"}, {"GlobalStaggerDelay", "9"}}},
                 {[](wxWindow& dialog) {
                      Type(dialog, k_Count, "4");
                      Type(dialog, k_Delay, "soon");
                  },
                  {}}};
    for (const auto& row : cases) {
        DiscardSent();
        MasterOptionsDlg dialog(nullptr);
        row.edit(dialog);
        dialog.SendOptions();
        const auto sent = TakeSent<SetMasterOptionsMsg>();
        EXPECT_EQ(sent.empty() ? OptionMap() : sent[0]->m_Values, row.sent);
    }
}

TEST_F(MasterOptions, KeepWhatOthersChangeMeanwhile)
{
    const UID pool(/*generate=*/true);
    const auto pools = PoolMsg::Create();
    pools->m_Pools[pool] = "Night";
    Receive(pools);
    MasterOptionsDlg dialog(nullptr);
    EXPECT_TRUE(Type(dialog, "maximum limit on the number of workers that can be started", "4"));
    MasterSettings::SetOptions("PoolExtInfo",
                               {{pool.ToString(), OptionsToString({{"StaggerCount", "2"}})}});
    MasterSettings::SetRestrictions({{"VNC", true}});
    DiscardSent();
    dialog.SendOptions();
    const auto sent = TakeSent<plonix::Message>();
    ASSERT_EQ(sent.size(), 1u);
    const auto& values = dynamic_cast<const SetMasterOptionsMsg&>(*sent[0]).m_Values;
    EXPECT_THAT(StringToOptions(values.at(pool.ToString())),
                IsSupersetOf({Pair("Limit", "4"), Pair("StaggerCount", "2")}));
}

TEST_F(MasterOptions, KeepPathTranslationsThatOthersAddMeanwhile)
{
    const auto at = [](const char* root) { return Path::Translation{{1, Path(root)}}; };
    Path::SetAllTranslations({at("/mnt/old"), at("/mnt/shows")});
    MasterOptionsDlg dialog(nullptr);
    Path::SetAllTranslations({at("/mnt/old"), at("/mnt/shows"), at("/mnt/new")});
    EXPECT_TRUE(test::FindIn(dialog, [](wxWindow& window) {
        auto* const list = dynamic_cast<wxpListCtrl*>(&window);
        if (!list || !list->GetToolTipText().Contains("path translation"))
            return false;
        list->Select(0);
        return true;
    }));
    test::Press(dialog, "Remove");
    DiscardSent();
    dialog.SendOptions();
    const auto sent = TakeSent<PathTranslationsMsg>();
    ASSERT_EQ(sent.size(), 1u);
    EXPECT_THAT(sent[0]->m_Translations, ElementsAre(at("/mnt/shows"), at("/mnt/new")));
}

}
