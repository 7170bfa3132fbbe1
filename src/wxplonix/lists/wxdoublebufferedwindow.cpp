#include <wx/wxdoublebufferedwindow.h>

#include <algorithm>
#include <set>

#include <cairo.h>
#include <wx/dcclient.h>
#include <wx/stopwatch.h>

#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {
using namespace zelk;

namespace {

std::set<wxDoubleBufferedWindow*>& Windows()
{
    static std::set<wxDoubleBufferedWindow*> windows;
    return windows;
}

/// Returns the whole steps of the wheel and keeps the rest for the next event.
int TakeSteps(int& rotation, int delta)
{
    const int steps = rotation / delta;
    rotation %= delta;
    return steps;
}

}

wxDoubleBufferedWindow::wxDoubleBufferedWindow(wxWindow* parent, int id, long style)
    : m_RefreshTimer(this)
{
    // The window draws all of its area, so the toolkit must not clear it first.
    SetBackgroundStyle(wxBG_STYLE_PAINT);
    Create(parent, id, wxDefaultPosition, wxDefaultSize,
           style | wxVSCROLL | wxHSCROLL | wxWANTS_CHARS, wxS("panel"));
    Windows().insert(this);

    Bind(wxEVT_PAINT, &wxDoubleBufferedWindow::OnPaint, this);
    Bind(wxEVT_SIZE, &wxDoubleBufferedWindow::OnSize, this);
    for (const auto& type :
         {wxEVT_SCROLLWIN_TOP, wxEVT_SCROLLWIN_BOTTOM, wxEVT_SCROLLWIN_LINEUP,
          wxEVT_SCROLLWIN_LINEDOWN, wxEVT_SCROLLWIN_PAGEUP, wxEVT_SCROLLWIN_PAGEDOWN,
          wxEVT_SCROLLWIN_THUMBTRACK, wxEVT_SCROLLWIN_THUMBRELEASE})
        Bind(type, &wxDoubleBufferedWindow::OnScroll, this);
    Bind(wxEVT_MOUSEWHEEL, &wxDoubleBufferedWindow::OnMouseWheel, this);
    Bind(wxEVT_TIMER, &wxDoubleBufferedWindow::OnRefreshTimer, this, m_RefreshTimer.GetId());
    Bind(wxEVT_SYS_COLOUR_CHANGED, &wxDoubleBufferedWindow::OnAppearanceChanged, this);
    Bind(wxEVT_SET_FOCUS, &wxDoubleBufferedWindow::OnAppearanceChanged, this);
    Bind(wxEVT_KILL_FOCUS, &wxDoubleBufferedWindow::OnAppearanceChanged, this);
}

wxDoubleBufferedWindow::~wxDoubleBufferedWindow()
{
    Windows().erase(this);
}

void wxDoubleBufferedWindow::Redraw()
{
    // Asking GTK for the size takes longer than the rest of a change.
    constexpr int k_AnySize = 100'000;
    Redraw(wxRect(0, 0, k_AnySize, k_AnySize));
}

void wxDoubleBufferedWindow::Redraw(const wxRect& area)
{
    constexpr int k_LongestPause = 250;

    m_RefreshRect.Union(area);
    // A running timer is left alone, or a stream of changes would postpone the redraw forever.
    if (!m_RefreshTimer.IsRunning())
        m_RefreshTimer.StartOnce(
            std::max(m_RefreshDelay, std::min(4 * m_DrawTime, k_LongestPause)));
}

void wxDoubleBufferedWindow::RedrawAll()
{
    for (wxDoubleBufferedWindow* window : Windows())
        window->Redraw();
}

void wxDoubleBufferedWindow::RedrawNow()
{
    // The whole window is drawn anew, which serves the waiting requests too.
    m_RefreshTimer.Stop();
    m_RefreshRect = wxRect();
    m_NeedsDraw = true;
    Refresh(false);
}

int wxDoubleBufferedWindow::SetRefreshDelay(int milliseconds)
{
    return std::exchange(m_RefreshDelay, milliseconds);
}

void wxDoubleBufferedWindow::OnRefreshTimer(wxTimerEvent&)
{
    m_NeedsDraw = true;
    RefreshRect(std::exchange(m_RefreshRect, wxRect()), false);
}

void wxDoubleBufferedWindow::OnAppearanceChanged(wxEvent& event)
{
    event.Skip();
    Redraw();
}

// Painting

void wxDoubleBufferedWindow::OnPaint(wxPaintEvent&)
{
    try {
        Paint();
    } catch (...) {
        // Draw again later. The cause may be gone by then, and the next frame would be too soon.
        m_NeedsDraw = true;
        Redraw();
    }
}

void wxDoubleBufferedWindow::Paint()
{
    wxPaintDC dc(this);
    const wxSize size = GetClientSize();
    if (size.x < 1 || size.y < 1)
        return;

    if (!BitmapFits()) {
        m_Bitmap.CreateScaled(size.x, size.y, wxBITMAP_SCREEN_DEPTH, GetContentScaleFactor());
        m_NeedsDraw = true;
    }
    if (m_NeedsDraw) {
        const wxStopWatch time;
        DrawBitmap();
        m_DrawTime = static_cast<int>(time.Time());
        m_NeedsDraw = false;
    }
    dc.DrawBitmap(m_Bitmap, 0, 0);
    // Cairo delays an image that covers a whole X window, and GTK would not see it. The X input method
    // gives windows with the focus X windows of their own.
    cairo_surface_flush(cairo_get_target(static_cast<cairo_t*>(dc.GetHandle())));
}

bool wxDoubleBufferedWindow::BitmapFits() const
{
    return m_Bitmap.IsOk() && m_Bitmap.GetScaleFactor() == GetContentScaleFactor()
        && m_Bitmap.GetLogicalSize() == GetClientSize();
}

// GTK sends two events for a change of a scroll bar, the first with an intermediate size. Adjusting
// the scroll bars to that size would move the view.
void wxDoubleBufferedWindow::OnSize(wxSizeEvent&)
{
    if (!std::exchange(m_SizePending, true))
        CallAfter(&wxDoubleBufferedWindow::FitToClientSize);
}

void wxDoubleBufferedWindow::FitToClientSize()
{
    m_SizePending = false;
    const wxSize size = GetClientSize();
    if (std::exchange(m_FittedSize, size) == size)
        return;
    AdjustScrollbars();
    RedrawNow();
    // A wider window may have scrolled back horizontally.
    if (m_CoScroll)
        m_CoScroll->RedrawNow();
}

// Positions

int wxDoubleBufferedWindow::MouseToLine(int y) const
{
    return (m_Vertical.Position() + y) / m_LineHeight;
}

int wxDoubleBufferedWindow::LineToMouse(int line) const
{
    return line * m_LineHeight - m_Vertical.Position();
}

int wxDoubleBufferedWindow::MouseToChar(int x) const
{
    return (m_Horizontal.Position() + x) / m_CharWidth;
}

int wxDoubleBufferedWindow::CharToMouse(int column) const
{
    return column * m_CharWidth - m_Horizontal.Position();
}

int wxDoubleBufferedWindow::GetViewStart(int orientation) const
{
    return Axis(orientation).Position() / Unit(orientation);
}

int wxDoubleBufferedWindow::GetViewOffset(int orientation) const
{
    return Axis(orientation).Position() % Unit(orientation);
}

int wxDoubleBufferedWindow::GetScrollPos(int orientation) const
{
    return Axis(orientation).Position();
}

int wxDoubleBufferedWindow::GetScrollThumb(int orientation) const
{
    return Axis(orientation).Thumb();
}

int wxDoubleBufferedWindow::GetScrollRange(int orientation) const
{
    return Axis(orientation).Range();
}

int wxDoubleBufferedWindow::Unit(int orientation) const
{
    return orientation == wxVERTICAL ? m_LineHeight : m_CharWidth;
}

/// Returns the length of a page: the completely visible lines, or three columns less than visible.
int wxDoubleBufferedWindow::Page(int orientation) const
{
    const wxSize size = GetClientSize();
    const int units = orientation == wxVERTICAL ? size.y / m_LineHeight : size.x / m_CharWidth - 3;
    return std::max(units, 1) * Unit(orientation);
}

ScrollPosition& wxDoubleBufferedWindow::Axis(int orientation)
{
    return orientation == wxVERTICAL ? m_Vertical : m_Horizontal;
}

const ScrollPosition& wxDoubleBufferedWindow::Axis(int orientation) const
{
    return orientation == wxVERTICAL ? m_Vertical : m_Horizontal;
}

// Scrolling

void wxDoubleBufferedWindow::AdjustScrollbars()
{
    const wxSize size = m_FittedSize == wxSize() ? GetClientSize() : m_FittedSize;
    if (size.x < 1 || size.y < 1)
        return;

    const bool follow = m_FollowEnd && m_Vertical.IsAtEnd();
    m_Horizontal.SetContent(m_VirtualWidth, size.x);
    m_Vertical.SetContent(m_LineCount * m_LineHeight, size.y);
    if (follow)
        m_Vertical.MoveTo(m_Vertical.Last());
    ScrollbarsChanged();
    if (m_DebugScroll)
        LogScrollbars();
}

/// Passes the new positions to GTK once for any number of changes, since that is slow.
void wxDoubleBufferedWindow::ScrollbarsChanged()
{
    if (!std::exchange(m_ScrollbarsPending, true))
        CallAfter(&wxDoubleBufferedWindow::ShowScrollbars);
}

void wxDoubleBufferedWindow::ShowScrollbars()
{
    m_ScrollbarsPending = false;
    for (const int orientation : {wxHORIZONTAL, wxVERTICAL}) {
        const ScrollPosition& axis = Axis(orientation);
        SetScrollbar(orientation, axis.Position(), axis.Thumb(), axis.Range());
    }
}

void wxDoubleBufferedWindow::LogScrollbars() const
{
    const auto describe = [this](const char* name, int orientation, int total) {
        const ScrollPosition& axis = Axis(orientation);
        const int length = orientation == wxVERTICAL ? m_FittedSize.y : m_FittedSize.x;
        const int visible = length / Unit(orientation) + 2;
        return SFormat("   %s: %d %d %d   first: %d -%d (%d / %d x %d)", name, axis.Position(),
                       axis.Thumb(), axis.Range(), GetViewStart(orientation),
                       GetViewOffset(orientation), total, visible, Unit(orientation));
    };
    LogInfo(SFormat("wxDoubleBufferedWindow %p ", static_cast<const void*>(this))
            + describe("H", wxHORIZONTAL, m_VirtualWidth) + describe("V", wxVERTICAL, m_LineCount));
}

void wxDoubleBufferedWindow::OnScroll(wxScrollWinEvent& event)
{
    // The toolkit takes the position of its event from our GetScrollPos, which is still the old one.
    if (event.GetEventObject() == this)
        event.SetPosition(wxWindow::GetScrollPos(event.GetOrientation()));
    Scroll(event);
}

void wxDoubleBufferedWindow::Scroll(wxScrollWinEvent& event)
{
    const int orientation = event.GetOrientation();
    Axis(orientation).Move(event, m_LineHeight, Page(orientation));
    // Setting a scroll bar would end its animation.
    if (GetScrollPos(orientation) != wxWindow::GetScrollPos(orientation))
        ScrollbarsChanged();
    PostScroll(event);
    RedrawNow();
    if (m_CoScroll)
        m_CoScroll->RedrawNow();
}

void wxDoubleBufferedWindow::ScrollTo(int orientation, int position)
{
    wxScrollWinEvent event(wxEVT_SCROLLWIN_THUMBRELEASE, position, orientation);
    Scroll(event);
}

void wxDoubleBufferedWindow::ScrollToLine(int line)
{
    const int position = m_Vertical.PositionToShow(line, m_LineHeight);
    if (position != m_Vertical.Position())
        ScrollTo(wxVERTICAL, position);
}

void wxDoubleBufferedWindow::ScrollStep(int orientation, wxEventType step)
{
    wxScrollWinEvent event(step, 0, orientation);
    Scroll(event);
}

bool wxDoubleBufferedWindow::ScrollLines(int lines)
{
    ScrollTo(wxVERTICAL, m_Vertical.Position() + lines * m_LineHeight);
    return true;
}

bool wxDoubleBufferedWindow::ScrollPages(int pages)
{
    ScrollTo(wxVERTICAL, m_Vertical.Position() + pages * m_Vertical.Thumb());
    return true;
}

void wxDoubleBufferedWindow::SetScrollPos(int orientation, int position, bool refresh)
{
    if (!Axis(orientation).MoveTo(position))
        return;
    ScrollbarsChanged();
    if (refresh)
        RedrawNow();
}

void wxDoubleBufferedWindow::OnMouseWheel(wxMouseEvent& event)
{
    const int delta = event.GetWheelDelta();
    if (event.GetWheelAxis() == wxMOUSE_WHEEL_HORIZONTAL) {
        m_WheelRotation.x += event.GetWheelRotation();
        if (const int steps = TakeSteps(m_WheelRotation.x, delta))
            ScrollTo(wxHORIZONTAL,
                     m_Horizontal.Position() + steps * event.GetColumnsPerAction() * m_CharWidth);
        return;
    }
    m_WheelRotation.y -= event.GetWheelRotation();
    if (const int steps = TakeSteps(m_WheelRotation.y, delta))
        ScrollLines(steps * event.GetLinesPerAction());
}

}
