#pragma once

#include <wx/frame.h>
#include <wx/uiaction.h>

#include "support/gui.h"

/// Real mouse and keyboard input for tests with windows.
namespace test {

/// Shows the frame and waits until input can reach its child.
inline void Show(wxFrame& frame)
{
    frame.Show();
    // The first frame of a process is tiny until the window manager has sent the width of its border.
    EXPECT_TRUE(PumpUntil([&] {
        return frame.IsActive() && frame.GetChildren().front()->GetSize().x > frame.GetMinWidth();
    }));
}

/// Opens another window of the same program, and waits until it is active.
inline void ShowAnother(wxFrame& frame)
{
    auto* const window = new wxFrame(&frame, wxID_ANY, "Another");
    window->Show();
    EXPECT_TRUE(PumpUntil([window] { return window->IsActive(); }));
}

/// Opens a frame with a window, made by `create` from its parent, and waits until it is active.
template <class Create>
auto* ShowInFrame(Create create, const wxSize& size = {600, 400})
{
    auto* frame = new wxFrame(nullptr, wxID_ANY, "Test", wxDefaultPosition, size);
    auto* window = create(frame);
    frame->SetMinSize(size / 2);
    Show(*frame);
    return window;
}

/// Returns after the window has received the event of the mouse at that point.
inline void MoveMouse(wxWindow& window, const wxPoint& point)
{
    bool arrived = false;
    const auto notice = [&arrived, point](wxMouseEvent& event) {
        event.Skip();
        arrived |= event.GetPosition() == point;
    };
    window.Bind(wxEVT_MOTION, notice);
    EXPECT_TRUE(PumpUntil([&] {
        // GTK drops a motion that comes while it reports another one, and the window manager can move a
        // new window once more.
        if (!arrived) {
            const wxPoint target = window.ClientToScreen(point);
            // The same position again would cause no event.
            wxUIActionSimulator().MouseMove(target + wxPoint(1, 0));
            wxUIActionSimulator().MouseMove(target);
        }
        return arrived;
    }));
    window.Unbind(wxEVT_MOTION, notice);
}

inline void Click(wxWindow& window, const wxPoint& point)
{
    MoveMouse(window, point);
    wxUIActionSimulator().MouseClick();
}

inline void Press(int key, int modifiers = wxMOD_NONE)
{
    wxUIActionSimulator().Char(key, modifiers);
}

}
