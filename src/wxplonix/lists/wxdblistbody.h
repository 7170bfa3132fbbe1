#pragma once

#include <optional>

#include <wx/wxdblistctrl.h>
#include <wx/wxdoublebufferedwindow.h>
#include <wx/wxfixedtimer.h>

#include "lists/displaytext.h"
#include "lists/listselection.h"

namespace plonix {

/// The window that shows the rows of a list and turns mouse and keys into list events.
class wxDBListBody : public wxDoubleBufferedWindow, private ListSelection::Owner {
public:
    wxDBListBody(wxDBListCtrl& list, wxDoubleBufferedWindow* header, int lineHeight, int charWidth,
                 bool single);
    ~wxDBListBody() override;

    int RowCount() const override { return m_LineCount; }
    int RowHeight() const { return m_LineHeight; }
    void SetRowCount(int count);
    /// Changes the width of the content, which is that of the columns.
    void Widen(int change);
    void ResetWidth();

    void Select(int row, int column);
    void DeselectAll(bool resetAnchor);
    /// Scrolls until the row is completely visible.
    void EnsureVisible(int row);

    wxRect CellRect(int row, int column) const;
    wxRect RowRect(int row) const;
    wxRect ColumnRect(int column) const;
    /// Returns the column at a position in the window, or -1, and the distance from its left edge.
    int ColumnAt(int x, int* offset = nullptr) const;

    /// Draws a string inside `rect` and shortens it if necessary.
    void DrawText(wxDC& dc, const String& text, const wxRect& rect, Align::Mode align);

    void SetOverlay(wxWindow* window, int row, int column);
    void MoveOverlay(int row);
    /// Called when the size of its cell has changed.
    void FitOverlay();
    bool HasOverlay() const { return m_Overlay; }

    const wxCursor* m_Cursor = wxSTANDARD_CURSOR;
    DisplayTexts m_Texts;

    using wxDoubleBufferedWindow::m_DebugScroll;

protected:
    void DrawBitmap() override;
    void PostScroll(wxScrollWinEvent& event) override;

private:
    int Anchor() const override;
    void SetAnchor(int row) override;
    bool IsSelected(int row) const override;
    std::vector<int> Selected() const override;
    void OnSelect(int row, const Modifiers& modifiers) override;
    void OnDeselect(int row, const Modifiers& modifiers) override;

    void OnLeftDown(wxMouseEvent& event);
    void OnLeftUp(wxMouseEvent& event);
    void OnDoubleClick(wxMouseEvent& event);
    void OnRightDown(wxMouseEvent& event);
    void OnMotion(wxMouseEvent& event);
    void OnLeave(wxMouseEvent& event);
    void OnTipTimer(wxTimerEvent& event);
    void OnKey(wxKeyEvent& event);
    void OnMenuKey();
    void OnSize(wxSizeEvent& event);

    void Drag(const wxPoint& mouse);
    void Hover(const wxPoint& mouse);
    void RestartTip(const wxPoint& mouse);
    void RemoveTip();
    void MoveSelection(int direction, const wxKeyEvent& event);
    void Send(wxEventType type, const wxPoint& point, int row, const Modifiers& modifiers = {});

    int HotRow() const;
    void DrawRow(wxDC& dc, int row, int endRow, int hotRow);

    wxDBListCtrl& m_List;
    ListSelection m_Selection;
    /// Where the current selection events come from: the mouse, or else a column.
    std::optional<wxPoint> m_Mouse;
    int m_Column = 0;

    int m_HoverRow = -1;
    wxPoint m_TipPosition = wxDefaultPosition;
    wxFixedTimer m_TipTimer;

    wxWindow* m_Overlay = nullptr;
    int m_OverlayRow = -1;
    int m_OverlayColumn = -1;
};

}
