#include "themed.h"

#include <wx/textctrl.h>
#include <wx/wxpbutton.h>

namespace {

using plonix::ColorName;
using plonix::wxpButton;

class Button : public test::Themed {
protected:
    void SetUp() override
    {
        Themed::SetUp();
        m_Text = new wxTextCtrl(m_Panel, wxID_ANY, "", wxPoint(0, 0), wxSize(100, 40));
        m_OK = new wxpButton(m_Panel, wxID_OK, "OK", wxPoint(0, 50), wxSize(100, 40));
        m_Cancel = new wxpButton(m_Panel, wxID_CANCEL, "Cancel", wxPoint(0, 100), wxSize(100, 40));
        m_OK->SetDefault();
        m_Panel->Bind(wxEVT_BUTTON,
                      [this](wxCommandEvent& event) { m_Clicks.push_back(event.GetId()); });
        m_Text->SetFocus();
        Show();
    }

    bool PumpUntilClicks(size_t count)
    {
        return test::PumpUntil([=, this] { return m_Clicks.size() == count; });
    }

    wxTextCtrl* m_Text = nullptr;
    wxpButton* m_OK = nullptr;
    wxpButton* m_Cancel = nullptr;
    std::vector<int> m_Clicks;
};

TEST_F(Button, ReactsToClicksAndKeys)
{
    test::Click(*m_Cancel, wxPoint(50, 20));
    ASSERT_TRUE(PumpUntilClicks(1));
    EXPECT_TRUE(m_Cancel->HasFocus());
    test::Press(WXK_SPACE);
    ASSERT_TRUE(PumpUntilClicks(2));
    test::Press(WXK_RETURN);
    ASSERT_TRUE(PumpUntilClicks(3));
    EXPECT_EQ(m_Clicks, std::vector<int>(3, wxID_CANCEL));
}

TEST_F(Button, CountsEachOfSeveralQuickClicks)
{
    test::MoveMouse(*m_Cancel, wxPoint(50, 20));
    for (int i = 0; i < 3; ++i)
        wxUIActionSimulator().MouseClick();
    test::Press(WXK_SPACE); // the last event, with the focus in the button
    ASSERT_TRUE(test::PumpUntil([this] { return !m_Clicks.empty(); }));
    EXPECT_TRUE(PumpUntilClicks(4));
}

TEST_F(Button, IgnoresAReleaseWithoutItsPress)
{
    wxUIActionSimulator input;
    // Pressed on the button, released outside.
    input.MouseMove(m_OK->GetScreenRect().GetPosition() + wxPoint(5, 5));
    input.MouseDown();
    input.MouseMove(m_Text->GetScreenRect().GetPosition() + wxPoint(5, 5));
    input.MouseUp();
    ASSERT_TRUE(test::PumpUntil([this] { return m_OK->HasFocus(); }));

    // Pressed in the text box, which gives the focus to the button before the release.
    m_Text->SetFocus();
    m_Text->Bind(wxEVT_KEY_DOWN, [this](wxKeyEvent&) { m_OK->SetFocus(); });
    ASSERT_TRUE(test::PumpUntil([this] { return m_Text->HasFocus(); }));
    test::Press(WXK_RETURN);
    ASSERT_TRUE(test::PumpUntil([this] { return m_OK->HasFocus(); }));

    test::Click(*m_Cancel, wxPoint(50, 20));
    ASSERT_TRUE(test::PumpUntil([this] { return !m_Clicks.empty(); }));
    EXPECT_EQ(m_Clicks, std::vector<int>{wxID_CANCEL});
}

TEST_F(Button, IsTheDefaultWhileItHasTheFocus)
{
    EXPECT_TRUE(m_OK->IsDefault());
    m_Cancel->SetFocus();
    ASSERT_TRUE(test::PumpUntil([this] { return m_Cancel->IsDefault(); }));
    EXPECT_EQ(m_OK->GetBGColor(), ColorName::ButtonFace);
    EXPECT_EQ(m_Cancel->GetBGColor(), ColorName::Selected);

    m_Text->SetFocus();
    ASSERT_TRUE(test::PumpUntil([this] { return m_OK->IsDefault(); }));
    EXPECT_EQ(m_OK->GetBGColor(), ColorName::Selected);
    EXPECT_EQ(m_Cancel->GetBGColor(), ColorName::ButtonFace);
}

TEST_F(Button, CanHaveTheFocusWhileItsDialogIsDestroyed)
{
    auto* const dialog = new wxDialog(nullptr, wxID_ANY, "Dialog");
    auto* const ok = new wxpButton(dialog, wxID_OK, "OK");
    auto* const cancel = new wxpButton(dialog, wxID_CANCEL, "Cancel");
    ok->SetDefault();
    dialog->Show();
    cancel->SetFocus();
    ASSERT_TRUE(test::PumpUntil([&] { return cancel->IsDefault(); }));
    delete dialog; // a failed assertion of the toolkit fails the test
}

TEST_F(Button, IsNotTheDefaultWhileDisabled)
{
    m_OK->Enable(false);
    EXPECT_FALSE(m_OK->IsDefault());
    m_OK->Enable();
    EXPECT_TRUE(m_OK->IsDefault());
    EXPECT_FALSE(m_OK->Enable());

    // Another button that has become the default keeps the role.
    m_OK->Enable(false);
    m_Cancel->SetDefault();
    m_OK->Enable();
    EXPECT_TRUE(m_Cancel->IsDefault());
    EXPECT_EQ(m_OK->GetBGColor(), ColorName::ButtonFace);
}

}
