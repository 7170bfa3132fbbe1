#include "lists/wxdblistheader.h"

#include <wx/activewindow.h>
#include <wx/dcmemory.h>
#include <wx/imaglist.h>
#include <wx/wxdblistctrl.h>
#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>
#include <wx/wxpstring.h>

#include "lists/listcolumns.h"
#include "lists/modifiers.h"
#include "lists/wxdblistbody.h"

namespace plonix {
namespace {

// Lightness of the lines that give the heads a relief, in percent
constexpr int k_Lighter = 120;
constexpr int k_Darker = 80;

}

wxDBListHeader::wxDBListHeader(wxDBListCtrl& list, int height)
    : wxDoubleBufferedWindow(&list, wxID_ANY, 0),
      m_List(list)
{
    m_LineHeight = height;
    SetInitialSize({wxDefaultCoord, height});

    Bind(wxEVT_MOTION, &wxDBListHeader::OnMotion, this);
    Bind(wxEVT_LEFT_DOWN, &wxDBListHeader::OnLeftDown, this);
    Bind(wxEVT_LEFT_DCLICK, &wxDBListHeader::OnLeftDown, this);
    Bind(wxEVT_LEFT_UP, &wxDBListHeader::OnLeftUp, this);
    Bind(wxEVT_RIGHT_DOWN, &wxDBListHeader::OnRightDown, this);
    Bind(wxEVT_LEAVE_WINDOW, &wxDBListHeader::OnLeave, this);
    Bind(wxEVT_MOUSE_CAPTURE_LOST, [this](wxMouseCaptureLostEvent&) {
        m_PressedColumn = m_ResizedColumn = -1;
        Redraw();
    });
}

wxDBListHeader::~wxDBListHeader()
{
    if (HasCapture())
        ReleaseMouse();
}

void wxDBListHeader::OnMotion(wxMouseEvent& event)
{
    if (m_ResizedColumn >= 0)
        Resize(event.GetX());
    else
        Hover(event.GetX());
}

void wxDBListHeader::Resize(int x)
{
    ListColumns::Column& column = (*m_List.m_Columns)[m_ResizedColumn];
    const int width = std::max(column.m_StartWidth + x - m_ResizeStart, ListColumns::k_MinWidth);
    m_List.m_Body->Widen(width - std::exchange(column.m_Width, width));
    m_List.Redraw();
}

void wxDBListHeader::Hover(int x)
{
    const int edge = m_List.m_Columns->EdgeAt(x + m_List.GetScrollPos(wxHORIZONTAL));
    if (std::exchange(m_EdgeColumn, edge) != edge)
        SetCursor(edge < 0 ? *wxSTANDARD_CURSOR : m_SizeCursor);

    // The tooltip shows a label that is too long for its column.
    const int column = edge < 0 ? m_List.m_Body->ColumnAt(x) : edge;
    const wxString label = column < 0 ? wxString() : ToWx(m_List.GetColumnName(column));
    if (GetToolTipText() != label)
        SetToolTip(label);
    Redraw();
}

void wxDBListHeader::OnLeave(wxMouseEvent&)
{
    Redraw();
}

void wxDBListHeader::OnLeftDown(wxMouseEvent& event)
{
    Hover(event.GetX());
    if (m_EdgeColumn < 0) {
        m_PressedColumn = m_List.m_Body->ColumnAt(event.GetX());
        m_List.m_Body->SetFocus();
    } else {
        m_ResizedColumn = m_EdgeColumn;
        m_ResizeStart = event.GetX();
        ListColumns::Column& column = (*m_List.m_Columns)[m_ResizedColumn];
        column.m_StartWidth = column.m_Width;
        Send(wxEVT_LIST_COL_BEGIN_DRAG, event, m_ResizedColumn);
    }
    if (!HasCapture())
        CaptureMouse();
}

void wxDBListHeader::OnLeftUp(wxMouseEvent& event)
{
    if (HasCapture())
        ReleaseMouse();
    if (std::exchange(m_PressedColumn, -1) >= 0) {
        Redraw();
        // Released beside the columns, the button has clicked none.
        if (const int column = m_List.m_Body->ColumnAt(event.GetX()); column >= 0)
            Send(wxEVT_LIST_COL_CLICK, event, column);
    } else if (m_ResizedColumn >= 0) {
        Resize(event.GetX());
        Send(wxEVT_LIST_COL_END_DRAG, event, std::exchange(m_ResizedColumn, -1));
    }
}

void wxDBListHeader::OnRightDown(wxMouseEvent& event)
{
    UnsetToolTip(); // it would cover the menu
    Send(wxEVT_LIST_COL_RIGHT_CLICK, event, m_List.m_Body->ColumnAt(event.GetX()));
}

/// The position in the event is relative to the rows, as it is for all events of a list.
void wxDBListHeader::Send(wxEventType type, const wxMouseEvent& event, int column)
{
    const wxPoint point(event.GetX(), event.GetY() - GetSize().y);
    m_List.SendListEvent(type, point, -1, column, Letters(ModifiersOf(event)));
}

// Drawing

void wxDBListHeader::DrawBitmap()
{
    const wxSize size = GetClientSize();
    const wxColour face = wxpGetColor(ColorName::Header);
    wxMemoryDC dc(m_Bitmap);
    dc.SetFont(GetFont());
    DrawGradedRectangle(dc, wxRect(size), face, Brighten(face, 25), 1.4f, GradedEdges::Bottom);

    const wxPoint mouse = ScreenToClient(wxGetMousePosition());
    const bool active = ParentIsActive(this);
    int x = -m_List.GetScrollPos(wxHORIZONTAL);
    for (int i = 0; i < m_List.GetColumnCount() && x < size.x; ++i) {
        const wxRect rect(x, 0, m_List.GetColumnWidth(i), size.y);
        if (rect.GetRight() >= 0)
            DrawColumn(dc, i, rect, active && mouse.x < size.x && rect.Contains(mouse));
        x += rect.width;
    }

    dc.SetPen(ThinPen(face.ChangeLightness(k_Darker)));
    dc.DrawLine(0, 0, size.x, 0);
    dc.DrawLine(0, 0, 0, size.y);
    dc.SetPen(ThinPen(face.ChangeLightness(k_Lighter)));
    dc.DrawLine(size.x - 1, 0, size.x - 1, size.y);
}

void wxDBListHeader::DrawColumn(wxDC& dc, int column, const wxRect& rect, bool hot)
{
    const wxDCClipper clip(dc, rect);
    const bool highlighted = column == m_List.m_Columns->Highlight();
    const auto fill = [&](const wxColour& inner, int change, float exponent) {
        DrawGradedRectangle(dc, rect, inner, Brighten(inner, change), exponent,
                            GradedEdges::Bottom);
    };
    const auto hover = [hot](const wxColour& color) {
        return hot ? Brighten(color, 20, 18, 15) : color;
    };
    if (column == m_PressedColumn)
        fill(wxpGetColor(ColorName::TextGrey), -65, 2.2f);
    else if (highlighted)
        fill(hover(wxpGetColor(ColorName::Selected)), -65, 2.2f);
    else
        fill(hover(wxpGetColor(ColorName::Header)), -25, 2.75f);

    dc.SetTextForeground(highlighted ? *wxBLACK : wxpGetColor(ColorName::Text));
    DrawLabel(dc, column, rect);

    const wxColour face = wxpGetColor(ColorName::Header);
    dc.SetPen(ThinPen(face.ChangeLightness(k_Lighter)));
    for (const int i : {0, 1}) {
        dc.DrawLine(rect.x, i, rect.x + rect.width, i);
        dc.DrawLine(rect.x + i, 0, rect.x + i, rect.height);
    }
    dc.SetPen(ThinPen(face.ChangeLightness(k_Darker)));
    dc.DrawLine(rect.GetRight(), 0, rect.GetRight(), rect.height);
}

void wxDBListHeader::DrawLabel(wxDC& dc, int column, const wxRect& rect)
{
    const int padding = m_List.GetCellPadding();
    const wxImageList* images = m_List.m_ImageList;
    const int image = images ? m_List.GetColumn(column).m_Image : -1;
    int imageWidth = 0;
    int imageHeight = 0;
    int width = rect.width - 4 * padding;
    if (image >= 0) {
        images->GetSize(image, imageWidth, imageHeight);
        width -= 2 * padding + imageWidth;
    }
    const wxString label = FormatDisplayString(m_List.GetColumnName(column), width, dc);
    dc.DrawText(label, rect.x + 2 * padding, padding);
    if (image >= 0)
        m_List.m_ImageList->Draw(image, dc, rect.x + 4 * padding + width,
                                 (m_LineHeight - imageHeight) / 2, wxIMAGELIST_DRAW_TRANSPARENT);
}

}
