#include <wx/filedialogs.h>
#include <wx/uiaction.h>
#include <wx/weakref.h>
#include <wx/wxpbutton.h>
#include <wx/wxpchoice.h>
#include <wx/wxplonixdlg.h>
#include <wx/wxptextctrl.h>

#include "base/heldkey.h"
#include "dialogs/modaldialogs.h"
#include "support/application.h"
#include "support/gui.h"
#include "support/sandbox.h"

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
    int repeated = 0;
    dialog->Bind(wxEVT_CHAR_HOOK, [&](wxKeyEvent& event) {
        event.Skip();
        repeated += !dialog->m_Choice->IsPopupShown();
    });
    user.KeyDown(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return !dialog || repeated > 2; }));
    ASSERT_TRUE(dialog);
    EXPECT_EQ(dialog->m_Choice->GetSelection(), 1);

    user.KeyUp(WXK_RETURN);
    user.Char(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([&] { return !dialog; }));
}

TEST_F(DialogKeysTest, HeldKeysClickAButtonOnce)
{
    const wxWeakRef<ChoiceDialog> dialog(new ChoiceDialog);
    auto* const button = new wxpButton(dialog, wxID_ANY, "Su&bmit");
    int clicks = 0;
    button->Bind(wxEVT_BUTTON, [&](wxCommandEvent&) { ++clicks; });
    int keys = 0;
    dialog->Bind(wxEVT_CHAR_HOOK, [&](wxKeyEvent& event) {
        event.Skip();
        ++keys;
    });
    dialog->Show();
    ASSERT_TRUE(test::PumpUntil([&] { return dialog->IsActive(); }));

    wxUIActionSimulator user;
    for (const auto& [key, modifiers] : {std::pair<int, int>{'B', wxMOD_ALT}, {WXK_RETURN, 0}}) {
        clicks = 0;
        keys = 0;
        user.KeyDown(key, modifiers);
        EXPECT_TRUE(test::PumpUntil([&] { return keys > 4; }));
        user.KeyUp(key, modifiers);
        EXPECT_TRUE(test::PumpUntil([&] { return clicks > 0; }));
        EXPECT_EQ(clicks, 1);
    }
    dialog->Destroy();
}

TEST_F(DialogKeysTest, RepetitionsDoNothingAlthoughTheKeyIsUpAlready)
{
    const wxWeakRef<ChoiceDialog> dialog(new ChoiceDialog);
    auto* const button = new wxpButton(dialog, wxID_ANY, "Submit");
    int clicks = 0;
    button->Bind(wxEVT_BUTTON, [&](wxCommandEvent&) { ++clicks; });
    wxUIActionSimulator user;
    int keys = 0;
    dialog->Bind(wxEVT_CHAR_HOOK, [&](wxKeyEvent& event) {
        event.Skip();
        if (++keys != 2)
            return;
        // A busy program, which finds repetitions, a release and a timer when it continues.
        wxMilliSleep(300);
        user.KeyUp(WXK_RETURN);
        wxMilliSleep(50);
    });
    dialog->Show();
    ASSERT_TRUE(test::PumpUntil([&] { return dialog->IsActive(); }));
    button->SetFocus();

    user.KeyDown(WXK_RETURN);
    ASSERT_TRUE(test::PumpUntil([&] { return keys > 1 && !IsIgnoredWhileHeld(WXK_RETURN); }));
    EXPECT_EQ(clicks, 1);
    dialog->Destroy();
}

TEST_F(DialogKeysTest, AKeyCountsAgainAlthoughItsReleaseNeverArrived)
{
    /// The release goes to another program.
    struct LostRelease : wxEventFilter {
        LostRelease() { wxEvtHandler::AddFilter(this); }
        ~LostRelease() override { wxEvtHandler::RemoveFilter(this); }
        int FilterEvent(wxEvent& event) override
        {
            return event.GetEventType() == wxEVT_KEY_UP ? Event_Ignore : Event_Skip;
        }
    };
    wxUIActionSimulator user;
    user.KeyDown(WXK_RETURN);
    ASSERT_TRUE(test::PumpUntil([] { return wxGetKeyState(WXK_RETURN); }));
    IgnoreWhileHeld(WXK_RETURN);
    ASSERT_TRUE(IsIgnoredWhileHeld(WXK_RETURN));

    const LostRelease lost;
    user.KeyUp(WXK_RETURN);
    EXPECT_TRUE(test::PumpUntil([] { return !IsIgnoredWhileHeld(WXK_RETURN); }));
}

TEST_F(DialogKeysTest, TypedNamesChooseFilesThatDoNotExistYet)
{
    ModalDialogs::Get(); // follows the dialogs from now on
    wxTimer timer;
    timer.Bind(wxEVT_TIMER, [&](wxTimerEvent&) {
        if (!ModalDialogs::Get().IsActive())
            return;
        timer.Stop();
        wxUIActionSimulator user;
        user.Text("new");
        user.Char(WXK_RETURN);
    });
    timer.Start(1);
    const Path folder = Path(test::Folder());
    EXPECT_EQ(AskForFile(nullptr, FilePurpose::Name, {.folder = folder, .name = "old.png"}),
              folder / "new.png");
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
