#include <wx/uiaction.h>
#include <wx/weakref.h>
#include <wx/wxpchoice.h>
#include <wx/wxplonixdlg.h>
#include <wx/wxptextctrl.h>

#include "support/application.h"
#include "support/gui.h"

namespace plonix {
namespace {

class ChoiceDialog : public wxPlonixDlg {
public:
    ChoiceDialog() : wxPlonixDlg(nullptr, "Choice", "Choice", /*modal=*/false)
    {
        wxBoxSizer* sizer = StartControls();
        const wxString entries[] = {"first", "second"};
        m_Choice = new wxpChoice(this, wxID_ANY, wxDefaultPosition, wxDefaultSize, 2, entries);
        m_Choice->SetSelection(0);
        sizer->Add(m_Choice);
        AddButtons(sizer);
    }

    wxpChoice* m_Choice;
};

class DialogKeysTest : public test::Gui {};

TEST_F(DialogKeysTest, EnterBelongsToAnOpenList)
{
    const wxWeakRef<ChoiceDialog> dialog(new ChoiceDialog);
    dialog->Show();
    ASSERT_TRUE(test::PumpUntil([&] { return dialog->IsActive(); }));
    dialog->m_Choice->SetFocus();
    dialog->m_Choice->Popup();
    ASSERT_TRUE(test::PumpUntil([&] { return dialog->m_Choice->IsPopupShown(); }));

    wxUIActionSimulator user;
    user.Char(WXK_DOWN);
    user.Char(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return !dialog || !dialog->m_Choice->IsPopupShown(); }));
    ASSERT_TRUE(dialog);
    EXPECT_EQ(dialog->m_Choice->GetSelection(), 1);

    user.Char(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return !dialog; }));
}

TEST_F(DialogKeysTest, EscapeEmptiesAFilterBeforeItClosesTheDialog)
{
    const wxWeakRef<ChoiceDialog> dialog(new ChoiceDialog);
    auto* const filter = new wxpTextCtrl(dialog, wxID_ANY, "text");
    filter->EmptyWithEscape();
    dialog->Show();
    ASSERT_TRUE(test::PumpUntil([&] { return dialog->IsActive(); }));
    filter->SetFocus();

    wxUIActionSimulator user;
    user.Char(WXK_ESCAPE);
    EXPECT_TRUE(test::PumpUntil([&] { return !dialog || filter->IsEmpty(); }));
    ASSERT_TRUE(dialog);
    user.Char(WXK_ESCAPE);
    EXPECT_TRUE(test::PumpUntil([&] { return !dialog; }));
}

}
}
