// How a list draws its rows.

#include <wx/activewindow.h>
#include <wx/dcmemory.h>
#include <wx/wxdblistctrl.h>
#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>

#include "lists/listcolumns.h"
#include "lists/wxdblistbody.h"

namespace plonix {

wxColour wxDBListCtrl::GetRowColor(int) const
{
    return wxpGetColor(ColorName::Text);
}

wxColour wxDBListCtrl::GetRowBGColor(int row) const
{
    const wxColour color = wxpGetColor(ColorName::WindowBGDarker);
    return row % 2 ? Brighten(color, -2) : color;
}

void wxDBListCtrl::PrepareColors(int row, int endRow, int hotRow, wxColour& text, wxColour& back)
{
    text = row < GetItemCount() ? GetRowColor(row) : wxpGetColor(ColorName::Text);
    back = row < endRow && IsRowSelected(row)
        ? Blend(wxpGetColor(ColorName::WindowBGDarker), wxpGetColor(ColorName::Selected), 0.33)
        : GetRowBGColor(row);
    if (row == hotRow) {
        text = Brighten(text, 10, 9, 8);
        back = Brighten(back, 6, 5, 4);
    }
    if (!IsEnabled()) {
        const wxColour grey(128, 128, 128);
        text = Blend(text, grey, 0.33);
        back = Blend(back, grey, 0.33);
    }
}

void wxDBListCtrl::DrawCell(wxDC& dc, int row, int column, wxRect rect, bool)
{
    rect.Deflate(GetCellPadding());
    m_Body->DrawText(dc, GetDisplayText(row, column), rect, GetColumnAlign(column));
}

int wxDBListCtrl::DrawText(wxDC& dc, const String& text, wxRect& rect, Align::Mode align)
{
    rect.Deflate(GetCellPadding());
    m_Body->DrawText(dc, text, rect, align);
    return m_Body->m_Texts.Get(text, rect.width, dc, /*needsWidth=*/true).width;
}

void wxDBListBody::DrawText(wxDC& dc, const String& text, const wxRect& rect, Align::Mode align)
{
    if (text.Empty())
        return;
    const bool right = align == Align::Right;
    const auto& [shortened, width, height] =
        m_Texts.Get(text, rect.width, dc, /*needsWidth=*/right);
    dc.DrawText(shortened, right ? rect.x + rect.width - width : rect.x,
                rect.y + (rect.height - height) / 2);
}

void wxDBListBody::DrawBitmap()
{
    const wxSize size = GetClientSize();
    wxMemoryDC dc(m_Bitmap);
    dc.SetFont(GetFont());
    dc.SetBackgroundMode(wxBRUSHSTYLE_TRANSPARENT);
    dc.SetPen(*wxTRANSPARENT_PEN);

    // Rows that do not exist are drawn too: as empty rows.
    const int endRow = MouseToLine(size.y - 1) + 1;
    const int hotRow = HotRow();
    for (int row = MouseToLine(0); row < endRow; ++row)
        DrawRow(dc, row, endRow, hotRow);

    dc.SetPen(wxpGetColor(ColorName::Dark3D));
    dc.DrawLine(0, 0, 0, size.y);
}

int wxDBListBody::HotRow() const
{
    const wxPoint mouse = ScreenToClient(wxGetMousePosition());
    return GetClientRect().Contains(mouse) && ParentIsActive(&m_List) ? MouseToLine(mouse.y) : -1;
}

void wxDBListBody::DrawRow(wxDC& dc, int row, int endRow, int hotRow)
{
    m_List.PrepareToDraw(row);
    wxColour text;
    wxColour back;
    m_List.PrepareColors(row, endRow, hotRow, text, back);
    if (HasFocus() || m_Overlay)
        back = Brighten(back, 8);

    const wxRect rect = RowRect(row);
    dc.SetTextForeground(text);
    dc.SetBrush(back);
    dc.DrawRectangle(rect);

    for (int column = 0; column < m_List.GetColumnCount(); ++column) {
        const wxRect cell = CellRect(row, column);
        if (!cell.Intersects(rect))
            continue;
        if (column == m_List.m_Columns->Highlight()) {
            dc.SetBrush(Brighten(back, 9, 9, 10));
            dc.DrawRectangle(cell);
        }
        if (row < m_LineCount) {
            const wxDCClipper clip(dc, cell);
            m_List.DrawCell(dc, row, column, cell, row == hotRow);
        }
    }
    m_List.CleanupAfterDraw(row);
}

}
