#include <wx/wxplistctrl.h>

#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {

wxpListCtrl::wxpListCtrl(wxWindow* parent, int id, long style) : wxDBListCtrl(parent, id, style)
{
    Bind(wxEVT_LIST_ITEM_SELECTED, &wxpListCtrl::OnItemSelected, this);
    Bind(wxEVT_LIST_ITEM_DESELECTED, &wxpListCtrl::OnItemDeselected, this);
    Bind(wxEVT_LIST_ITEM_ACTIVATED, &wxpListCtrl::OnItemActivated, this);
}

wxpListCtrl::~wxpListCtrl() = default;

bool wxpListCtrl::IsValid(int row) const
{
    return row >= 0 && row < static_cast<int>(m_Rows.size());
}

// Rows

long wxpListCtrl::InsertItem(long row, const String& text, int image)
{
    Row item{.m_Cells = std::vector<String>(GetColumnCount()), .m_Image = image};
    item.m_Cells.at(0) = text;
    m_Rows.insert(m_Rows.begin() + row, std::move(item));
    Insert(static_cast<int>(row), /*redraw=*/true);
    return row;
}

long wxpListCtrl::InsertItem(long row, int image)
{
    return InsertItem(row, String(), image);
}

void wxpListCtrl::DeleteItem(int row)
{
    if (!IsValid(row))
        return;
    m_Rows.erase(m_Rows.begin() + row);
    RemoveSilently(row, 1);
}

void wxpListCtrl::SetItem(int row, int column, const String& text)
{
    if (!IsValid(row) || column < 0 || column >= GetColumnCount())
        return;
    // Columns may have been added since the row was inserted.
    std::vector<String>& cells = m_Rows[row].m_Cells;
    cells.resize(std::max(cells.size(), column + size_t(1)));
    cells[column] = text;
    RedrawCell(row, column);
}

void wxpListCtrl::SetItemText(int row, const wxString& text)
{
    SetItem(row, 0, FromWx(text));
}

void wxpListCtrl::SetItemFont(int row, const wxFont& font)
{
    if (!IsValid(row))
        return;
    m_Rows[row].m_Font = font;
    RedrawItem(row);
}

void wxpListCtrl::SetItemTextColour(int row, const wxColour& colour)
{
    if (!IsValid(row))
        return;
    m_Rows[row].m_Color = colour;
    RedrawItem(row);
}

void wxpListCtrl::DoClear()
{
    m_Rows.clear();
}

void wxpListCtrl::CommitCellEdit()
{
    SetItem(m_EditRow, m_EditColumn, FromWx(m_Editor->GetValue()));
}

String wxpListCtrl::GetDisplayText(int row, int column) const
{
    if (!IsValid(row) || column < 0 || column >= static_cast<int>(m_Rows[row].m_Cells.size()))
        return String();
    return m_Rows[row].m_Cells[column];
}

wxColour wxpListCtrl::GetRowColor(int row) const
{
    return IsValid(row) && m_Rows[row].m_Color.IsOk() ? m_Rows[row].m_Color
                                                      : wxDBListCtrl::GetRowColor(row);
}

void wxpListCtrl::DrawCell(wxDC& dc, int row, int column, wxRect rect, bool hot)
{
    const wxFont& font = m_Rows[row].m_Font;
    const wxDCFontChanger changed(dc, font.IsOk() ? font : dc.GetFont());
    wxDBListCtrl::DrawCell(dc, row, column, rect, hot);
}

// Selection

int wxpListCtrl::GetNextItem(int item, int, int) const
{
    for (int row = item + 1; IsValid(row); ++row)
        if (IsRowSelected(row))
            return row;
    return -1;
}

bool wxpListCtrl::IsRowSelected(int row) const
{
    return IsValid(row) && m_Rows[row].m_Selected;
}

std::vector<int> wxpListCtrl::GetSelection() const
{
    std::vector<int> rows;
    for (int row = GetNextItem(-1); row >= 0; row = GetNextItem(row))
        rows.push_back(row);
    std::ranges::sort(rows, {}, [this](int row) { return m_Rows[row].m_Selected; });
    return rows;
}

void wxpListCtrl::OnItemSelected(wxListEvent& event)
{
    const int row = event.GetIndex();
    if (!IsValid(row))
        return;
    event.Skip();
    if (!IsRowSelected(row)) {
        m_Rows[row].m_Selected = ++m_Selections;
        LogStatus(SFormat("Selected item %d", row));
    }
    RedrawItem(row);
}

void wxpListCtrl::OnItemDeselected(wxListEvent& event)
{
    const int row = event.GetIndex();
    if (!IsRowSelected(row))
        return;
    event.Skip();
    m_Rows[row].m_Selected = 0;
    LogStatus(SFormat("Deselected item %d", row));
    RedrawItem(row);
}

void wxpListCtrl::OnItemActivated(wxListEvent& event)
{
    event.Skip();
    if (m_Style & k_EditCells)
        EnableEditOverlay(event.GetIndex(), event.GetColumn());
}

}
