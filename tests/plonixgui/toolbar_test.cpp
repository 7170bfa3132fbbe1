#include "shell/toolbar.h"

#include <wx/frame.h>
#include <wx/log.h>

#include "farm/commands.h"
#include "support/gui.h"

using namespace plonix;

namespace {

using Toolbar = test::Gui;

TEST_F(Toolbar, DoesNotCaptureTheMouse)
{
    const wxLogNull silent; // the toolkit would show that the images are missing
    auto* const frame = new wxFrame(nullptr, wxID_ANY, "Toolbar");
    auto* const toolbar = new wxPlonixToolbar(frame);
    toolbar->Rebuild({.connected = false});
    frame->Show();
    wxWindow* const button = toolbar->FindWindow(k_StartRamparo);
    ASSERT_TRUE(button);

    // A button that is disabled while it is pressed receives no release that could end the capture.
    wxMouseEvent press(wxEVT_LEFT_DOWN);
    press.SetEventObject(button);
    EXPECT_TRUE(button->HandleWindowEvent(press));
    EXPECT_FALSE(wxWindow::GetCapture());
}

}
