#pragma once

#include <wx/bitmap.h>
#include <wx/event.h>
#include <wx/timer.h>
#include <wx/window.h>

#include <wx/scrollposition.h>

namespace plonix {

/// Base of the windows that draw everything themselves, such as lists, charts and text viewers.
///
/// A derived class draws its whole visible area into a bitmap. The window paints that bitmap, and
/// has it redrawn only after Redraw, scrolling or a change of size. It scrolls in pixels: one step
/// is a line of `m_LineHeight` or a character of `m_CharWidth`.
///
/// After each change of the content, a derived class sets `m_LineCount` and `m_VirtualWidth` and
/// calls AdjustScrollbars and Redraw.
class wxDoubleBufferedWindow : public wxWindow {
public:
    wxDoubleBufferedWindow(wxWindow* parent, int id, long style);
    ~wxDoubleBufferedWindow() override;

    /// Requests a redraw. All requests within the refresh delay are served by one DrawBitmap.
    void Redraw();
    void Redraw(const wxRect& area);
    /// Redraws every window of this kind in the program.
    static void RedrawAll();
    /// Sets the time from the first request to the redraw, normally 75 ms, and returns the old one.
    /// A slow drawing makes the next one wait longer, so that a busy program reacts to input.
    int SetRefreshDelay(int milliseconds);

    // Lines and character columns at positions in the window, and the reverse. The lines of the
    // content may end earlier.

    int MouseToLine(int y) const;
    int LineToMouse(int line) const;
    int MouseToChar(int x) const;
    int CharToMouse(int column) const;
    /// Returns the first visible line or character column.
    int GetViewStart(int orientation) const;
    /// Returns how many pixels of that line or column are scrolled out of the window.
    int GetViewOffset(int orientation) const;

    bool ScrollLines(int lines) override;
    bool ScrollPages(int pages) override;
    /// Scrolls to a position in pixels, clamped to the content.
    void ScrollTo(int orientation, int position);
    /// Scrolls no further than necessary to show a line completely.
    void ScrollToLine(int line);
    /// Scrolls by one step of a scroll bar, such as wxEVT_SCROLLWIN_PAGEDOWN.
    void ScrollStep(int orientation, wxEventType step);

    int GetScrollPos(int orientation) const override;
    int GetScrollThumb(int orientation) const override;
    int GetScrollRange(int orientation) const override;
    /// As ScrollTo, but does not call PostScroll.
    void SetScrollPos(int orientation, int position, bool refresh = true) override;

protected:
    /// Draws the whole client area into `m_Bitmap`, for example through a wxMemoryDC. Coordinates
    /// are those of the client area, also on a high-resolution display.
    virtual void DrawBitmap() = 0;
    /// Called after each scroll event, before the window is redrawn.
    virtual void PostScroll(wxScrollWinEvent&) {}

    /// Makes the scroll bars fit `m_LineCount`, `m_VirtualWidth` and the size of the window.
    void AdjustScrollbars();
    /// Redraws in the next frame instead of after the refresh delay, to follow the user's input.
    void RedrawNow();
    /// Sets a window that is redrawn whenever this one scrolls, such as a list's header.
    void CoScrollWindow(wxDoubleBufferedWindow* window) { m_CoScroll = window; }

    /// Has the size of the client area while DrawBitmap runs.
    wxBitmap m_Bitmap;

    int m_LineHeight = 10; ///< never 0
    int m_CharWidth = 10; ///< never 0
    int m_VirtualWidth = 0;
    int m_LineCount = 0;
    /// Keeps the end of a growing content visible while the view is at the end.
    bool m_FollowEnd = false;
    /// Logs every change of the scroll bars.
    bool m_DebugScroll = false;

private:
    void OnPaint(wxPaintEvent& event);
    void OnSize(wxSizeEvent& event);
    void OnScroll(wxScrollWinEvent& event);
    void OnMouseWheel(wxMouseEvent& event);
    void OnRefreshTimer(wxTimerEvent& event);
    void OnAppearanceChanged(wxEvent& event);

    void Paint();
    void Scroll(wxScrollWinEvent& event);
    bool BitmapFits() const;
    void FitToClientSize();
    void ScrollbarsChanged();
    void ShowScrollbars();
    void LogScrollbars() const;

    int Unit(int orientation) const;
    int Page(int orientation) const;
    ScrollPosition& Axis(int orientation);
    const ScrollPosition& Axis(int orientation) const;

    ScrollPosition m_Horizontal;
    ScrollPosition m_Vertical;
    bool m_ScrollbarsPending = false;
    bool m_SizePending = false;
    wxSize m_FittedSize;
    wxPoint m_WheelRotation; ///< not yet scrolled

    bool m_NeedsDraw = false;
    wxTimer m_RefreshTimer;
    int m_RefreshDelay = 75;
    int m_DrawTime = 0; ///< of the last drawing, in milliseconds
    wxRect m_RefreshRect;
    wxDoubleBufferedWindow* m_CoScroll = nullptr;
};

}
