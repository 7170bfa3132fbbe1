#include <wx/wxdoublebufferedwindow.h>

#include <gtk/gtk.h>
#include <wx/dcmemory.h>

#include "app/gtksettings.h"
#include "support/input.h"

namespace plonix {
namespace {

/// Shows lines of 10 pixels and counts how often it draws them.
class Lines : public wxDoubleBufferedWindow {
public:
    explicit Lines(wxWindow* parent) : wxDoubleBufferedWindow(parent, wxID_ANY, 0) {}

    void SetLines(int count)
    {
        m_LineCount = count;
        AdjustScrollbars();
        Redraw();
    }
    void FollowEnd() { m_FollowEnd = true; }

    int Position() const { return GetScrollPos(wxVERTICAL); }
    int End() const { return GetScrollRange(wxVERTICAL) - GetScrollThumb(wxVERTICAL); }

    wxColour color = *wxWHITE;
    int draws = 0;

protected:
    void DrawBitmap() override
    {
        EXPECT_EQ(m_Bitmap.GetLogicalSize(), GetClientSize());
        wxMemoryDC dc(m_Bitmap);
        dc.SetBackground(color);
        dc.Clear();
        ++draws;
    }
};

class DoubleBufferedWindow : public test::Gui {
protected:
    void SetUp() override
    {
        Gui::SetUp();
        AdjustGTKSettings(); // otherwise a scroll bar covers the window
        window = test::ShowInFrame([](wxWindow* parent) { return new Lines(parent); });
        window->SetLines(1000);
        Settle();
    }

    /// Waits until nothing has been drawn for several refresh delays.
    void Settle()
    {
        int draws = -1;
        wxStopWatch quiet;
        EXPECT_TRUE(test::PumpUntil([&] {
            if (std::exchange(draws, window->draws) != draws)
                quiet.Start();
            return quiet.Time() > 300;
        }));
        window->draws = 0;
    }

    Lines* window = nullptr;
};

TEST_F(DoubleBufferedWindow, DrawsOnceForManyRequests)
{
    for (int i = 0; i < 10; ++i)
        window->Redraw(wxRect(i, i, 10, 10));
    EXPECT_TRUE(test::PumpUntil([&] { return window->draws > 0; }));
    EXPECT_EQ(window->draws, 1);
}

TEST_F(DoubleBufferedWindow, IsVisibleInAnXWindowOfItsOwn)
{
    const auto colorOnScreen = [corner = window->ClientToScreen(wxPoint(0, 0))] {
        const std::unique_ptr<GdkPixbuf, decltype(&g_object_unref)> pixel(
            gdk_pixbuf_get_from_window(gdk_get_default_root_window(), corner.x, corner.y, 1, 1),
            g_object_unref);
        const unsigned char* const rgb = gdk_pixbuf_get_pixels(pixel.get());
        return wxColour(rgb[0], rgb[1], rgb[2]);
    };
    gdk_window_ensure_native(window->GTKGetDrawingWindow()); // as GTK's module for XIM does
    window->color = *wxBLUE;
    window->Redraw();
    EXPECT_TRUE(test::PumpUntil([&] { return colorOnScreen() == *wxBLUE; }));
}

TEST_F(DoubleBufferedWindow, DrawsOnceForEachScrollStep)
{
    for (const wxEventType step : {wxEVT_SCROLLWIN_LINEDOWN, wxEVT_SCROLLWIN_PAGEDOWN,
                                   wxEVT_SCROLLWIN_BOTTOM, wxEVT_SCROLLWIN_LINEUP}) {
        window->ScrollStep(wxVERTICAL, step);
        EXPECT_TRUE(test::PumpUntil([&] { return window->draws > 0; }));
        EXPECT_EQ(window->draws, 1) << "step " << step;
        Settle();
    }
    EXPECT_EQ(window->Position(), window->End() - 10) << "one line above the end";
}

TEST_F(DoubleBufferedWindow, StaysAtTheEndOfAGrowingContent)
{
    window->FollowEnd();
    window->SetLines(2000);
    EXPECT_EQ(window->Position(), 0) << "the view was not at the end";
    window->ScrollStep(wxVERTICAL, wxEVT_SCROLLWIN_BOTTOM);
    window->SetLines(3000);
    EXPECT_EQ(window->Position(), window->End());
}

TEST_F(DoubleBufferedWindow, FollowsADraggedScrollBar)
{
    const wxSize client = window->GetClientSize();
    const wxPoint thumb = window->ClientToScreen(wxPoint(client.x + 7, 10));
    wxUIActionSimulator mouse;
    mouse.MouseMove(thumb);
    Settle();
    mouse.MouseDown();
    for (int y = 0; y < client.y / 2; y += 5) {
        mouse.MouseMove(thumb + wxPoint(0, y));
        wxYield();
    }
    EXPECT_TRUE(test::PumpUntil([&] { return window->Position() > window->End() / 3; }));
    mouse.MouseUp();
    const int position = window->Position();
    Settle();
    EXPECT_GE(window->Position(), position) << "it does not jump back";
}

TEST_F(DoubleBufferedWindow, ScrollsWithBothAxesOfTheWheel)
{
    const auto turn = [&](wxMouseWheelAxis axis, int rotation) {
        wxMouseEvent event(wxEVT_MOUSEWHEEL);
        event.m_wheelAxis = axis;
        event.m_wheelDelta = 120;
        event.m_wheelRotation = rotation;
        event.m_linesPerAction = 3;
        event.m_columnsPerAction = 3;
        window->ProcessWindowEvent(event);
    };
    turn(wxMOUSE_WHEEL_VERTICAL, -80);
    EXPECT_EQ(window->Position(), 0) << "less than a notch";
    turn(wxMOUSE_WHEEL_VERTICAL, -80);
    EXPECT_EQ(window->Position(), 30);
    turn(wxMOUSE_WHEEL_HORIZONTAL, 120);
    EXPECT_EQ(window->Position(), 30) << "a touchpad sends both";
}

}
}
