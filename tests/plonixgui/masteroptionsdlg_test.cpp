#include <plonix/settingmessages.h>
#include <plonix/setupoptions.h>
#include <wx/wxpchoice.h>

#include "farm/mastersettings.h"
#include "settings/masteroptionsdlg.h"
#include "support/gui.h"
#include "testfarm.h"

using namespace plonix;
using namespace testing;

namespace {

using MasterOptions = test::ClientFarm;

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

TEST_F(MasterOptions, AreSentOnlyAfterAnEdit)
{
    if (!wxTheApp)
        test::StartGui(new wxApp);
    EndRefresh();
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

}
