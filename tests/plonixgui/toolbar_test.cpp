#include "shell/toolbar.h"

#include "support/input.h"

using namespace plonix;

namespace {

using Toolbar = test::Gui;

TEST_F(Toolbar, LeavesTheMouseToOthersWhenAPressedButtonIsDisabled)
{
    auto* const toolbar =
        test::ShowInFrame([](wxFrame* frame) { return new wxPlonixToolbar(frame); });
    toolbar->Rebuild({.connected = false});
    toolbar->Layout();
    wxWindow* const first = toolbar->FindWindow(10028);
    wxWindow* const second = toolbar->FindWindow(10029);
    ASSERT_TRUE(first && second);

    bool pressed = false;
    first->Bind(wxEVT_LEFT_DOWN, [&pressed](wxMouseEvent& event) {
        event.Skip();
        pressed = true;
    });
    int command = 0;
    toolbar->Bind(wxEVT_MENU, [&command](wxCommandEvent& event) { command = event.GetId(); });

    test::MoveMouse(*first, {5, 5});
    wxUIActionSimulator().MouseDown();
    ASSERT_TRUE(test::PumpUntil([&pressed] { return pressed; }));
    first->Disable();
    wxUIActionSimulator().MouseUp();
    test::Click(*second, {5, 5});
    EXPECT_TRUE(test::PumpUntil([&command] { return command != 0; }));
    EXPECT_EQ(command, second->GetId());
}

}
