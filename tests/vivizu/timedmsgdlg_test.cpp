#include "timedmsgdlg.h"

#include <wx/button.h>
#include <wx/textctrl.h>
#include <wx/wxplonixdlg.h>

#include "support/application.h"
#include "support/input.h"

namespace plonix {
namespace {

class TimedMsgDlgTest : public test::Gui {
protected:
    void SetUp() override
    {
        Gui::SetUp();
        // All other frames close with the first one, and appear over its center. In the corner of the
        // screen, the window manager would first place them elsewhere.
        (new wxPlonixFrame("main window"))->CentreOnScreen();
    }

    static size_t CountBoxes() { return wxTopLevelWindows.size() - 1; }
    static wxString TextOf(wxWindow* box)
    {
        for (wxWindow* child : box->GetChildren()) {
            if (const auto* text = dynamic_cast<wxTextCtrl*>(child))
                return text->GetValue();
        }
        return {};
    }
};

TEST_F(TimedMsgDlgTest, ClosesWhenItsTimeIsUp)
{
    TimedMsgDlg::ShowMessage("closes", Time::CurrentTime() + std::chrono::milliseconds(500));
    TimedMsgDlg::ShowMessage("stays", Time());
    EXPECT_EQ(CountBoxes(), 2u);
    const wxWindow* const stays = wxTopLevelWindows.back();
    EXPECT_NE(stays->GetPosition(), wxTopLevelWindows[1]->GetPosition());
    EXPECT_TRUE(test::PumpUntil([] { return CountBoxes() == 1; }));
    EXPECT_EQ(TextOf(wxTopLevelWindows.back()), "stays");

    TimedMsgDlg::ShowMessage("next", Time());
    EXPECT_TRUE(test::PumpUntil(
        [&] { return stays->GetPosition() != wxTopLevelWindows.back()->GetPosition(); }));
}

TEST_F(TimedMsgDlgTest, LiesBelowADialogAndCanBeClosedMeanwhile)
{
    wxPlonixDlg dialog(nullptr, "dialog", /*positionName=*/{}, /*modal=*/true);
    auto* const button = new wxButton(&dialog, wxID_ANY, "covered by the box");
    bool clicked = false;
    button->Bind(wxEVT_BUTTON, [&](wxCommandEvent&) { clicked = true; });
    dialog.Fit();

    dialog.CallAfter([&] {
        EXPECT_TRUE(test::PumpUntil([&] { return dialog.IsActive(); }));
        TimedMsgDlg::ShowMessage("both are centered", Time());
        wxWindow* const box = wxTopLevelWindows.back();
        EXPECT_TRUE(test::PumpUntil([&] { return !box->HasFlag(wxSTAY_ON_TOP); }));
        test::Click(*button, {10, 10});
        EXPECT_TRUE(test::PumpUntil([&] { return clicked; }));

        test::Click(*box->FindWindow(601), {10, 10}); // "Close"
        EXPECT_TRUE(test::PumpUntil([&] { return !wxTopLevelWindows.Find(box); }));
        dialog.EndModal(0);
    });
    dialog.ShowModal();
}

TEST_F(TimedMsgDlgTest, DoesNotCountDownBelowADialog)
{
    const Time now = Time::CurrentTime();
    TimedMsgDlg* box = nullptr;
    wxPlonixDlg dialog(nullptr, "dialog", /*positionName=*/{}, /*modal=*/true);
    dialog.CallAfter([&] {
        EXPECT_TRUE(test::PumpUntil([&] { return dialog.IsActive(); }));
        TimedMsgDlg::ShowMessage("closes in a minute", now + std::chrono::minutes(1));
        box = dynamic_cast<TimedMsgDlg*>(wxTopLevelWindows.back());
        box->Tick(now + std::chrono::hours(1));
        EXPECT_TRUE(box->IsShown());
        dialog.EndModal(0);
    });
    dialog.ShowModal();
    box->Tick(now + std::chrono::hours(2));
    EXPECT_TRUE(test::PumpUntil([&] { return !wxTopLevelWindows.Find(box); }));
}

TEST_F(TimedMsgDlgTest, FurtherMessagesShareTheNewestBox)
{
    const Time past = Time::CurrentTime() - std::chrono::seconds(1);
    for (size_t i = 0; i < TimedMsgDlg::k_MaxBoxes; ++i)
        TimedMsgDlg::ShowMessage("first", past);
    TimedMsgDlg::ShowMessage("second", Time());
    TimedMsgDlg::ShowMessage("third", past);
    EXPECT_EQ(CountBoxes(), TimedMsgDlg::k_MaxBoxes);

    // The newest box stays as long as the longest of its messages.
    EXPECT_TRUE(test::PumpUntil([] { return CountBoxes() == 1; }));
    EXPECT_EQ(TextOf(wxTopLevelWindows.back()), "first\n\nsecond\n\nthird");
}

}
}
