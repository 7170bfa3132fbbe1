#include "lists/wxdblistbody.h"

#include <gtk/gtk.h>

#include <wx/activewindow.h>
#include <wx/app.h>
#include <wx/wxdblistctrl.h>
#include <wx/wxpstring.h>

#include "lists/listcolumns.h"

namespace plonix {
namespace {

/// True if the window gets the keys once its top-level window is active again.
bool IsFocusOfInactiveWindow(const wxWindow& window)
{
    GtkWidget* widget = window.GetHandle();
    GtkWidget* focus = gtk_window_get_focus(GTK_WINDOW(gtk_widget_get_toplevel(widget)));
    return focus && (focus == widget || gtk_widget_is_ancestor(focus, widget));
}

}

wxDBListBody::wxDBListBody(wxDBListCtrl& list, wxDoubleBufferedWindow* header, int lineHeight,
                           int charWidth, bool single)
    : wxDoubleBufferedWindow(&list, wxID_ANY, 0),
      m_List(list),
      m_Selection(*this, single),
      m_TipTimer(this)
{
    m_LineHeight = lineHeight;
    m_CharWidth = charWidth;
    m_VirtualWidth = 2;
    CoScrollWindow(header);

    Bind(wxEVT_LEFT_DOWN, &wxDBListBody::OnLeftDown, this);
    Bind(wxEVT_LEFT_UP, &wxDBListBody::OnLeftUp, this);
    Bind(wxEVT_LEFT_DCLICK, &wxDBListBody::OnDoubleClick, this);
    Bind(wxEVT_RIGHT_DOWN, &wxDBListBody::OnRightDown, this);
    Bind(wxEVT_MOTION, &wxDBListBody::OnMotion, this);
    Bind(wxEVT_LEAVE_WINDOW, &wxDBListBody::OnLeave, this);
    // A dialog that was closed here has kept the event of leaving this window.
    Bind(wxEVT_ENTER_WINDOW, [this](wxMouseEvent& event) {
        event.Skip();
        RemoveTip();
    });
    Bind(wxEVT_MOUSE_CAPTURE_LOST, [](wxMouseCaptureLostEvent&) {});
    Bind(wxEVT_TIMER, &wxDBListBody::OnTipTimer, this, m_TipTimer.GetId());
    Bind(wxEVT_KEY_DOWN, &wxDBListBody::OnKey, this);
    Bind(wxEVT_CONTEXT_MENU, [this](wxContextMenuEvent&) { OnMenuKey(); });
    Bind(wxEVT_SIZE, &wxDBListBody::OnSize, this);
}

wxDBListBody::~wxDBListBody()
{
    if (HasCapture())
        ReleaseMouse();
}

// Rows and geometry

void wxDBListBody::SetRowCount(int count)
{
    m_LineCount = count;
    AdjustScrollbars();
}

void wxDBListBody::Widen(int change)
{
    m_VirtualWidth += change;
    AdjustScrollbars();
}

void wxDBListBody::ResetWidth()
{
    m_VirtualWidth = 0;
    AdjustScrollbars();
}

wxRect wxDBListBody::CellRect(int row, int column) const
{
    const ListColumns& columns = *m_List.m_Columns;
    return {columns.Left(column) - GetScrollPos(wxHORIZONTAL), LineToMouse(row),
            column < columns.Count() ? columns[column].m_Width : 0, m_LineHeight};
}

wxRect wxDBListBody::RowRect(int row) const
{
    return {0, LineToMouse(row), GetClientSize().x, m_LineHeight};
}

wxRect wxDBListBody::ColumnRect(int column) const
{
    const wxRect cell = CellRect(0, column);
    return {cell.x, 0, cell.width, GetClientSize().y};
}

int wxDBListBody::ColumnAt(int x, int* offset) const
{
    return m_List.m_Columns->At(x + GetScrollPos(wxHORIZONTAL), offset);
}

void wxDBListBody::EnsureVisible(int row)
{
    // A row above the view appears below two others, which show the user where it is.
    constexpr int k_RowsAbove = 2;
    if (LineToMouse(row) < 0)
        ScrollTo(wxVERTICAL, (row - k_RowsAbove) * m_LineHeight);
    ScrollToLine(row); // a low list has no room for the others
}

// Selection

void wxDBListBody::Select(int row, int column)
{
    m_Mouse.reset();
    m_Column = column;
    m_Selection.Select(row);
}

void wxDBListBody::DeselectAll(bool resetAnchor)
{
    m_Selection.DeselectAll(resetAnchor);
}

int wxDBListBody::Anchor() const
{
    return m_List.GetLastSelect();
}

void wxDBListBody::SetAnchor(int row)
{
    m_List.SetLastSelect(row);
}

bool wxDBListBody::IsSelected(int row) const
{
    return m_List.IsRowSelected(row);
}

std::vector<int> wxDBListBody::Selected() const
{
    return m_List.GetSelection();
}

void wxDBListBody::OnSelect(int row, const Modifiers& modifiers)
{
    if (m_Mouse)
        Send(wxEVT_LIST_ITEM_SELECTED, *m_Mouse, row, modifiers);
    else
        m_List.SendListEvent(wxEVT_LIST_ITEM_SELECTED, CellRect(row, m_Column).GetTopLeft(), row,
                             m_Column);
}

void wxDBListBody::OnDeselect(int row, const Modifiers& modifiers)
{
    const bool toggled = m_Mouse && modifiers.control;
    Send(wxEVT_LIST_ITEM_DESELECTED, toggled ? *m_Mouse : wxPoint(), row, modifiers);
}

void wxDBListBody::Send(wxEventType type, const wxPoint& point, int row, const Modifiers& modifiers)
{
    m_List.SendListEvent(type, point, row, ColumnAt(point.x), Letters(modifiers));
}

// Mouse

void wxDBListBody::OnLeftDown(wxMouseEvent& event)
{
    m_List.CommitEdit();
    if (!HasCapture())
        CaptureMouse(); // first, so that handlers of the focus know that the mouse was pressed
    SetFocus();
    m_Mouse = event.GetPosition();
    const int row = MouseToLine(event.GetY());
    m_Selection.LeftPress(row, ModifiersOf(event));

    int offset = 0;
    const int column = ColumnAt(event.GetX(), &offset);
    if (row < m_LineCount && column >= 0)
        m_List.OnCellPressed(row, column, offset, event.GetY() - LineToMouse(row), event);
}

void wxDBListBody::OnLeftUp(wxMouseEvent&)
{
    if (HasCapture())
        ReleaseMouse();
}

void wxDBListBody::OnRightDown(wxMouseEvent& event)
{
    m_List.CommitEdit();
    const Modifiers modifiers = ModifiersOf(event);
    m_Mouse = event.GetPosition();
    const int row = m_Selection.RightPress(MouseToLine(event.GetY()), modifiers);
    RemoveTip(); // it would cover the menu
    Send(wxEVT_LIST_ITEM_RIGHT_CLICK, event.GetPosition(), row, modifiers);
}

void wxDBListBody::OnDoubleClick(wxMouseEvent& event)
{
    const int row = MouseToLine(event.GetY());
    if (row < m_LineCount)
        Send(wxEVT_LIST_ITEM_ACTIVATED, event.GetPosition(), row, ModifiersOf(event));
}

void wxDBListBody::OnMotion(wxMouseEvent& event)
{
    const wxPoint mouse = event.GetPosition();
    if (!m_Overlay) {
        if (HasCapture())
            Drag(mouse);
        else
            Hover(mouse);
    }
    if (mouse != m_TipPosition)
        RestartTip(mouse);
}

void wxDBListBody::Drag(const wxPoint& mouse)
{
    m_Mouse = mouse;
    m_Selection.Drag(MouseToLine(mouse.y));
    if (mouse.y < 0)
        ScrollStep(wxVERTICAL, wxEVT_SCROLLWIN_LINEUP);
    else if (mouse.y > GetClientSize().y)
        ScrollStep(wxVERTICAL, wxEVT_SCROLLWIN_LINEDOWN);
}

void wxDBListBody::Hover(const wxPoint& mouse)
{
    const int row = MouseToLine(mouse.y);
    int offset = 0;
    const int column = ColumnAt(mouse.x, &offset);
    const wxCursor* cursor =
        m_List.CustomizeCursor(row, column, offset, mouse.y - LineToMouse(row));
    if (std::exchange(m_Cursor, cursor) != cursor)
        SetCursor(*cursor);

    // The row drawn as the one under the mouse can be any, because the list may have been scrolled.
    if (std::exchange(m_HoverRow, row) != row)
        Redraw();
}

/// Also called when the mouse moves onto the overlay, which would show the tooltip of its cell.
void wxDBListBody::OnLeave(wxMouseEvent&)
{
    RemoveTip();
    m_HoverRow = -1;
    Redraw();
}

void wxDBListBody::RestartTip(const wxPoint& mouse)
{
    constexpr int k_TipDelay = 1500;
    m_TipPosition = mouse;
    UnsetToolTip();
    m_TipTimer.StartOnce(k_TipDelay);
}

void wxDBListBody::RemoveTip()
{
    m_TipTimer.Stop();
    UnsetToolTip();
    m_TipPosition = wxDefaultPosition;
}

void wxDBListBody::OnTipTimer(wxTimerEvent&)
{
    if (!ParentIsActive(this))
        return; // it would cover the dialog or menu that has opened
    const int row = MouseToLine(m_TipPosition.y);
    const int column = ColumnAt(m_TipPosition.x);
    if (row >= 0 && row < m_LineCount && column >= 0)
        SetToolTip(ToWx(m_List.GetCellToolTip(row, column)));
}

// Keys

// GTK moves the focus with Tab and scrolls with Page Up, Page Down, Home and End. It would also move
// the focus with the arrow keys.
void wxDBListBody::OnKey(wxKeyEvent& event)
{
    switch (event.GetKeyCode()) {
    case WXK_UP:
    case WXK_NUMPAD_UP: MoveSelection(-1, event); break;
    case WXK_DOWN:
    case WXK_NUMPAD_DOWN: MoveSelection(1, event); break;
    case WXK_LEFT:
    case WXK_NUMPAD_LEFT:
    case WXK_RIGHT:
    case WXK_NUMPAD_RIGHT: break;
    case WXK_RETURN:
    case WXK_NUMPAD_ENTER: m_List.SendActivated(Anchor(), 0); break;
    case WXK_ESCAPE:
        event.Skip(!m_Overlay);
        m_List.Overlay(nullptr);
        break;
    default: event.Skip();
    }
}

/// Reports a right click on the row that was selected last, because a right click opens the menus.
void wxDBListBody::OnMenuKey()
{
    m_List.CommitEdit();
    const int row = Anchor() < m_LineCount ? Anchor() : -1;
    if (row >= 0)
        ScrollToLine(row);
    Send(wxEVT_LIST_ITEM_RIGHT_CLICK, {0, row < 0 ? 0 : LineToMouse(row + 1)}, row);
}

void wxDBListBody::MoveSelection(int direction, const wxKeyEvent& event)
{
    m_List.Overlay(nullptr);
    m_Mouse.reset();
    m_Column = std::max(ColumnAt(0), 0);
    const int firstVisible = (GetScrollPos(wxVERTICAL) + m_LineHeight - 1) / m_LineHeight;
    const int lastVisible = std::min(MouseToLine(GetClientSize().y), m_LineCount) - 1;
    const int start = std::max(std::min(m_List.m_KeyRow, lastVisible), firstVisible);
    if (m_Selection.Step(direction, start, ModifiersOf(event)))
        ScrollToLine(Anchor());
}

// Overlay

void wxDBListBody::SetOverlay(wxWindow* window, int row, int column)
{
    if (m_Overlay) {
        // Focus events of the following steps must not find the overlay again.
        wxWindow* old = std::exchange(m_Overlay, nullptr);
        if (old->IsDescendant(FindFocus()))
            SetFocus();
        else if (IsFocusOfInactiveWindow(*old))
            gtk_widget_grab_focus(m_wxwindow); // after SetFocus, FindFocus would return this list
        old->Hide();
        old->Close();
        wxTheApp->ScheduleForDestruction(old);
        m_List.RedrawItem(m_OverlayRow);
    }
    if (!window)
        return;
    m_Overlay = window;
    m_OverlayRow = row;
    m_OverlayColumn = column;
    window->Reparent(this);
    FitOverlay();
    m_List.RedrawItem(row);
}

void wxDBListBody::MoveOverlay(int row)
{
    m_OverlayRow = row;
    FitOverlay();
}

void wxDBListBody::FitOverlay()
{
    if (!m_Overlay)
        return;
    m_Overlay->SetSize(CellRect(m_OverlayRow, m_OverlayColumn));
    m_Overlay->Refresh(); // its controls do not repaint themselves when they become larger
}

void wxDBListBody::PostScroll(wxScrollWinEvent& event)
{
    // Hiding the overlay while the user drags the scroll bar would take its focus and end the edit.
    if (m_Overlay && event.GetEventType() == wxEVT_SCROLLWIN_THUMBTRACK)
        m_Overlay->Move(0, -m_Overlay->GetSize().y);
    else
        FitOverlay();
}

void wxDBListBody::OnSize(wxSizeEvent& event)
{
    event.Skip();
    FitOverlay();
}

}
