#include <wx/wxplonixdlg.h>

#include <wx/display.h>
#include <wx/sizer.h>
#include <wx/uiaction.h>

#include <plonix/plonixapp.h>
#include <wx/wxbarhistoryctrl.h>
#include <wx/wxconfirmdlg.h>
#include <wx/wxpbutton.h>
#include <wx/wxpgettextfromuser.h>
#include <wx/wxpline.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxptextctrl.h>

#include "support/gui.h"

using namespace plonix;

namespace {

class Dialog : public wxPlonixDlg {
public:
    explicit Dialog(const String& positionName = "", bool modal = true)
        : wxPlonixDlg(nullptr, "Dialog", positionName, modal)
    {
        auto* sizer = StartControls();
        text = new wxpTextCtrl(this, wxID_ANY, "", wxDefaultPosition, wxSize(300, 100),
                               wxTE_MULTILINE);
        sizer->Add(text);
        AddButtons(sizer);
        text->SetFocus();
    }

    wxpTextCtrl* text;
};

class Dialogs : public test::Gui {
protected:
    void SetUp() override
    {
        Gui::SetUp();
        m_Main = new wxFrame(nullptr, wxID_ANY, "Main", wxPoint(100, 100), wxSize(600, 400));
        m_Main->Show();
        ASSERT_TRUE(test::PumpUntil([&] { return m_Main->IsActive(); }));
    }

    /// Calls `act` as soon as a new window is active.
    void WhenShown(std::function<void()> act)
    {
        m_Main->CallAfter([this, act] {
            EXPECT_TRUE(test::PumpUntil([&] {
                auto* window = dynamic_cast<wxDialog*>(wxGetTopLevelParent(wxWindow::FindFocus()));
                return window && window->IsActive();
            }));
            act();
        });
    }

    int Press(wxPlonixDlg& dialog, int key)
    {
        WhenShown([=] { wxUIActionSimulator().Char(key); });
        return dialog.ShowModal();
    }

    wxFrame* m_Main = nullptr;
};

TEST_F(Dialogs, AreAnsweredWithTheKeyboard)
{
    Dialog dialog;
    EXPECT_EQ(Press(dialog, WXK_ESCAPE), 0);

    dialog.FindWindow(wxID_OK)->SetFocus();
    EXPECT_EQ(Press(dialog, WXK_RETURN), wxID_OK);
    dialog.FindWindow(wxID_CANCEL)->SetFocus();
    EXPECT_EQ(Press(dialog, WXK_RETURN), 0);

    dialog.FindWindow(wxID_CANCEL)->Disable();
    EXPECT_EQ(Press(dialog, WXK_ESCAPE), wxID_OK) << "Escape answers a dialog that only has OK";
}

TEST_F(Dialogs, IgnoreTheKeysOfTheirQuestions)
{
    Dialog dialog;
    int clicks = 0;
    (new wxpButton(&dialog, wxID_ANY, "&Load"))->Bind(wxEVT_BUTTON, [&](wxCommandEvent&) {
        ++clicks;
    });
    wxConfirmDlg question(&dialog, "Discard the edits?", "Discard", /*withCancel=*/true);
    for (wxPlonixDlg* const focused : std::initializer_list<wxPlonixDlg*>{&question, &dialog}) {
        EXPECT_EQ(clicks, 0);
        wxKeyEvent key(wxEVT_CHAR_HOOK);
        key.m_keyCode = 'L';
        key.SetAltDown(true);
        key.SetEventObject(focused);
        focused->ProcessWindowEvent(key);
    }
    EXPECT_EQ(clicks, 1);
}

TEST_F(Dialogs, LetEnterStartANewLine)
{
    Dialog dialog;
    WhenShown([&] {
        wxUIActionSimulator().Char(WXK_RETURN);
        EXPECT_TRUE(test::PumpUntil([&] { return dialog.text->GetValue() == "\n"; }));
        dialog.Close();
    });
    EXPECT_EQ(dialog.ShowModal(), 0);
}

TEST_F(Dialogs, ReturnToTheirPlace)
{
    const wxRect place(200, 150, 500, 300);
    wxRect closedAt;
    // The window manager can still report an older size just before the dialog closes.
    for (int tries = 0; tries < 20 && closedAt != place; ++tries) {
        Dialog dialog("Place");
        WhenShown([&] {
            dialog.SetSize(place);
            EXPECT_TRUE(test::PumpUntil([&] { return dialog.GetRect() == place; }));
            wxUIActionSimulator().Char(WXK_ESCAPE);
        });
        dialog.ShowModal();
        closedAt = dialog.GetRect();
    }

    Dialog first("Place", /*modal=*/false);
    Dialog second("Place", /*modal=*/false);
    first.Show();
    second.Show();
    EXPECT_TRUE(test::PumpUntil([&] { return first.GetRect() == place; }));
    EXPECT_TRUE(test::PumpUntil([&] {
        const wxPoint offset = second.GetPosition() - first.GetPosition();
        return offset.x == offset.y && offset.x > 0;
    }));
}

TEST_F(Dialogs, OpenOverTheirParentWithAllTheirControls)
{
    WhenShown([&] {
        wxWindow* dialog = wxGetTopLevelParent(wxWindow::FindFocus());
        wxWindow* cancel = dialog->FindWindow(wxID_CANCEL);
        EXPECT_TRUE(test::PumpUntil([&] { return m_Main->GetRect().Contains(dialog->GetRect()); }));
        EXPECT_TRUE(test::PumpUntil(
            [&] { return wxRect(dialog->GetClientSize()).Contains(cancel->GetRect()); }));
        wxUIActionSimulator().Char(WXK_ESCAPE);
    });
    EXPECT_FALSE(wxConfirmDlg(nullptr, "Delete?", "Delete", true).Confirm());
}

TEST_F(Dialogs, OpenWhereADisplayShowsThem)
{
    for (const char* stored : {"5000, 100, 400, 300", "100, -500, 400, 300", "10, 20, 300", "x"}) {
        PlonixApp::GetOptions().SetValue("Lost", "Window", String(stored));
        Dialog dialog("Lost", /*modal=*/false);
        dialog.Show();
        const wxRect area = wxDisplay(0u).GetClientArea();
        EXPECT_TRUE(test::PumpUntil([&] { return area.Contains(dialog.GetRect()); })) << stored;
    }
}

TEST_F(Dialogs, RememberAnAnswerOnlyIfAskedTo)
{
    const auto ask = [] { return wxConfirmDlg(nullptr, "Delete?", "Delete", true).Confirm(); };
    WhenShown([] { wxUIActionSimulator().Char(WXK_ESCAPE); });
    EXPECT_FALSE(ask());
    EXPECT_FALSE(PlonixApp::GetOptions().HasKey("Confirm", "Delete"));

    WhenShown([] {
        wxUIActionSimulator input;
        input.Char(WXK_TAB);
        input.Char(WXK_TAB); // from OK over Cancel to the check box
        input.Char(WXK_SPACE);
        input.Char(WXK_RETURN);
    });
    EXPECT_TRUE(ask());
    EXPECT_TRUE(ask()) << "nothing is shown any more";

    wxConfirmDlg::ResetAll();
    WhenShown([] { wxUIActionSimulator().Char(WXK_ESCAPE); });
    EXPECT_FALSE(ask());
}

TEST_F(Dialogs, ShowAMessageAsItIs)
{
    const wxString message = "The folder /jobs/R&D does not exist";
    WhenShown([&] {
        wxWindow* dialog = wxGetTopLevelParent(wxWindow::FindFocus());
        const wxString label = dialog->FindWindow("staticText")->GetLabel();
        EXPECT_EQ(wxControl::GetLabelText(label), message);
        wxUIActionSimulator().Char(WXK_RETURN);
    });
    EXPECT_TRUE(wxPlonixMessageBox(message, "Folder"));
}

TEST_F(Dialogs, ShowALongMessageWithItsButton)
{
    wxString lines;
    for (int line = 0; line < 500; ++line)
        lines +=
            wxString::Format("Line %d of a very long message ", line) + wxString('x', line) + "\n";
    const wxString path = "The file could not be written:\n/" + wxString('x', 1000) + ".pj";
    for (const wxString& message : {lines, path}) {
        WhenShown([] {
            wxWindow* const dialog = wxGetTopLevelParent(wxWindow::FindFocus());
            EXPECT_TRUE(test::PumpUntil(
                [&] { return wxDisplay(0u).GetClientArea().Contains(dialog->GetScreenRect()); }));
            wxUIActionSimulator().Char(WXK_RETURN);
        });
        EXPECT_TRUE(wxPlonixMessageBox(message, "Long"));
    }
}

TEST_F(Dialogs, GiveTheFocusToTheFirstControlThatUsesKeys)
{
    class Decorated : public wxPlonixDlg {
    public:
        Decorated() : wxPlonixDlg(nullptr, "Decorated", "", /*modal=*/true)
        {
            auto* const sizer = StartControls();
            sizer->Add(NewLine());
            sizer->Add(new wxpLine(this));
            sizer->Add(new wxBarHistoryCtrl(this, wxID_ANY));
            sizer->Add(text = new wxpTextCtrl(this, wxID_ANY, ""));
            AddButtons(sizer);
        }

        wxpTextCtrl* text;
    };
    Decorated dialog;
    WhenShown([&] {
        wxUIActionSimulator().Text("abc");
        wxUIActionSimulator().Char(WXK_RETURN);
    });
    EXPECT_EQ(dialog.ShowModal(), wxID_OK);
    EXPECT_EQ(dialog.text->GetValue(), "abc");
}

TEST_F(Dialogs, AskForText)
{
    WhenShown([] {
        wxUIActionSimulator().Text("abc");
        wxUIActionSimulator().Char(WXK_RETURN);
    });
    EXPECT_EQ(wxpGetTextFromUser("Name:", "Text", "old"), "abc");
    WhenShown([] { wxUIActionSimulator().Char(WXK_ESCAPE); });
    EXPECT_EQ(wxpGetTextFromUser("Name:", "Text", "old"), "");
    WhenShown([] {
        dynamic_cast<wxTextCtrl&>(*wxWindow::FindFocus()).SetValue(wxString::FromUTF8("１-５"));
        wxUIActionSimulator().Char(WXK_RETURN);
    });
    EXPECT_EQ(wxpAskForText("Range:", "Text", "", /*parent=*/nullptr, TextKind::Numbers), "1-5");
}

}
