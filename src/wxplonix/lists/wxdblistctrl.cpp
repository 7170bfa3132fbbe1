#include <wx/wxdblistctrl.h>

#include <wx/celleditor.h>
#include <wx/settings.h>
#include <wx/sizer.h>
#include <wx/wupdlock.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include <plonix/plonixapp.h>
#include <zelk/log.h>

#include "controls/dropdownlist.h"
#include "lists/listcolumns.h"
#include "lists/wxdblistbody.h"
#include "lists/wxdblistheader.h"

namespace plonix {

wxDBListCtrl::wxDBListCtrl(wxWindow* parent, int id, long style, long extraHeight)
    : wxpPanel(parent, id, wxDefaultPosition, wxDefaultSize, wxWANTS_CHARS, wxS("dblist")),
      m_Style(style),
      m_Columns(std::make_unique<ListColumns>())
{
    wxFont font = wxSystemSettings::GetFont(wxSYS_DEFAULT_GUI_FONT);
    SetFont(font);
    const wxSize letter = GetTextExtent(wxS("M"));
    const int rowHeight = (letter.y + 2 * GetCellPadding()) * (100 + extraHeight) / 100;

    m_Header = new wxDBListHeader(*this, letter.y + 3 * GetCellPadding());
    m_Body = new wxDBListBody(*this, m_Header, rowHeight, letter.x, style & k_SingleSelection);
    m_Body->SetFont(font);
    font.SetPointSize(font.GetPointSize() + 1);
    m_Header->SetFont(font.Italic());
    m_CellEditor = std::make_unique<CellEditor>(*m_Body);

    auto* sizer = new wxBoxSizer(wxVERTICAL);
    if (style & k_NoHeader)
        m_Header->Hide();
    else
        sizer->Add(m_Header, 0, wxEXPAND);
    sizer->Add(m_Body, 1, wxEXPAND);
    SetSizer(sizer);

    Bind(wxEVT_CHAR_HOOK, &wxDBListCtrl::OnKeyInOverlay, this);
    if (style & k_EditCells) {
        // Enter, which also begins an edit, belongs to the default button of a dialog.
        Bind(wxEVT_CHAR_HOOK, [this](wxKeyEvent& event) {
            if (event.GetKeyCode() == WXK_F2 && !m_Body->HasOverlay())
                SendActivated(GetLastSelect(), 0);
            else
                event.Skip();
        });
    }
}

wxDBListCtrl::~wxDBListCtrl() = default;

// Columns

void wxDBListCtrl::AddColumn(int type, const String& label, int width, Align::Mode align)
{
    constexpr int k_DefaultWidth = 150;
    AddColumn({.m_Label = label,
               .m_Width = width == -1 ? k_DefaultWidth : width,
               .m_Type = type,
               .m_Align = align});
}

void wxDBListCtrl::AddColumn(const ColumnHeader& column)
{
    InsertColumn(GetColumnCount(), column);
}

void wxDBListCtrl::InsertColumn(int pos, int type, const String& label, const String& custom,
                                int width)
{
    constexpr int k_DefaultWidth = 100;
    InsertColumn(pos,
                 {.m_Label = label,
                  .m_Width = width < 0 ? k_DefaultWidth : width,
                  .m_Type = type,
                  .m_Custom = custom});
}

void wxDBListCtrl::InsertColumn(int pos, const wxString& label, int type, int width)
{
    InsertColumn(pos, type, FromWx(label), String(), width);
}

void wxDBListCtrl::InsertColumn(int pos, const ColumnHeader& column)
{
    m_Columns->Insert(pos, column);
    m_Body->Widen(column.m_Width);
    Redraw();
}

void wxDBListCtrl::RemoveColumn(int column)
{
    m_Body->Widen(-GetColumnWidth(column));
    m_Columns->Remove(column);
    Redraw();
}

void wxDBListCtrl::RemoveAllColumns()
{
    m_Columns->Clear();
    m_Body->ResetWidth();
    Redraw();
}

void wxDBListCtrl::MoveColumn(int column, int offset)
{
    if (offset != 0)
        RedrawColumns(column, m_Columns->Move(column, offset));
}

int wxDBListCtrl::GetColumnCount() const
{
    return m_Columns->Count();
}

const wxDBListCtrl::ColumnHeader& wxDBListCtrl::GetColumn(int column) const
{
    return std::as_const(*m_Columns)[column];
}

int wxDBListCtrl::FindColumnByType(int type) const
{
    return m_Columns->FindType(type);
}

void wxDBListCtrl::SetColumnWidth(int column, int width, bool redraw)
{
    (*m_Columns)[column].m_Width = width;
    m_Body->FitOverlay();
    if (redraw)
        Redraw();
}

void wxDBListCtrl::SetColumnLabel(int column, const String& label)
{
    (*m_Columns)[column].m_Label = label;
    m_Header->Redraw();
}

void wxDBListCtrl::SetColumnCustom(int column, const String& custom)
{
    (*m_Columns)[column].m_Custom = custom;
    Redraw();
}

void wxDBListCtrl::SetColumnFlag(int column, bool flag)
{
    (*m_Columns)[column].m_Flag = flag;
}

void wxDBListCtrl::SetColumnImage(int column, int image)
{
    (*m_Columns)[column].m_Image = image;
    m_Header->Redraw();
}

void wxDBListCtrl::SetHighlightColumn(int column)
{
    m_Columns->SetHighlight(column);
    Redraw();
}

void wxDBListCtrl::SaveColumnSizes(const String& section, const String& key) const
{
    const String widths = m_Columns->Widths();
    PlonixApp::GetOptions().SetValue(section, key, widths);
    LogDebug("ListCtrl SAVE: [ " + section + " ] " + key + " = " + widths);
}

void wxDBListCtrl::RestoreColumnSizes(const String& section, const String& key)
{
    const String widths = PlonixApp::GetOptions().GetValue(section, key, String::Null);
    LogDebug("ListCtrl LOAD: [ " + section + " ] " + key + " = " + widths);
    m_Body->Widen(m_Columns->SetWidths(widths));
}

// Rows

int wxDBListCtrl::GetItemCount() const
{
    return m_Body->RowCount();
}

void wxDBListCtrl::SetItemCount(int count)
{
    m_Body->SetRowCount(count);
}

void wxDBListCtrl::Insert(int pos, size_t count, bool redraw)
{
    const int added = static_cast<int>(count);
    SetItemCount(GetItemCount() + added);
    if (pos <= GetLastSelect())
        SetLastSelect(GetLastSelect() + added);
    if (pos <= m_EditRow)
        MoveEdit(m_EditRow + added);
    if (redraw)
        RedrawItems(pos, GetItemCount() - 1);
}

void wxDBListCtrl::Remove(int pos, size_t count)
{
    const int end = pos + static_cast<int>(count);
    RemoveSilently(pos, count);
    for (int row = end - 1; row >= pos; --row)
        if (IsRowSelected(row))
            DeselectRow(row);
}

void wxDBListCtrl::RemoveSilently(int pos, size_t count)
{
    const int removed = static_cast<int>(count);
    const int anchor = GetLastSelect();
    if (pos <= anchor && anchor < pos + removed)
        SetLastSelect(pos - 1);
    else if (m_LastSelect >= pos + removed) // not if a derived class keeps the anchor
        m_LastSelect -= removed;
    if (pos <= m_EditRow && m_EditRow < pos + removed)
        m_CellEditor->End(CellEditor::Result::Cancel);
    else if (pos <= m_EditRow)
        MoveEdit(m_EditRow - removed);
    SetItemCount(GetItemCount() - removed);
    m_Body->Redraw();
}

void wxDBListCtrl::Clear()
{
    Overlay(nullptr);
    DoClear();
    SetItemCount(0);
    SetLastSelect(-1);
    m_Body->Redraw();
}

// Selection

void wxDBListCtrl::Select(int row, int column)
{
    EnsureVisible(row);
    m_Body->Select(row, column);
    Redraw();
}

void wxDBListCtrl::DeselectAll()
{
    Overlay(nullptr);
    m_Body->DeselectAll(/*resetAnchor=*/true);
    Redraw();
}

void wxDBListCtrl::Activate(int row, int column)
{
    Select(row, column);
    SendActivated(row, column);
    Redraw();
}

void wxDBListCtrl::SendActivated(int row, int column)
{
    if (row >= 0 && row < GetItemCount())
        SendListEvent(wxEVT_LIST_ITEM_ACTIVATED, GetCellRect(row, column).GetTopLeft(), row,
                      column);
}

void wxDBListCtrl::DeselectRow(int row)
{
    SendListEvent(wxEVT_LIST_ITEM_DESELECTED, wxPoint(), row, m_Body->ColumnAt(0));
}

void wxDBListCtrl::SendListEvent(wxEventType type, const wxPoint& point, int row, int column,
                                 const wxString& text)
{
    wxListEvent event(type, GetId());
    event.SetEventObject(this);
    event.SetString(text);
    event.m_pointDrag = point;
    event.m_itemIndex = row;
    event.m_col = column;
    ProcessWindowEvent(event);
}

// Drawing and geometry

void wxDBListCtrl::Redraw()
{
    m_Header->Redraw();
    m_Body->Redraw();
}

void wxDBListCtrl::RedrawItem(int row)
{
    m_Body->Redraw(m_Body->RowRect(row));
}

void wxDBListCtrl::RedrawItems(int row1, int row2)
{
    m_Body->Redraw(m_Body->RowRect(row1).Union(m_Body->RowRect(row2)));
}

void wxDBListCtrl::RedrawCell(int row, int column)
{
    m_Body->Redraw(GetCellRect(row, column));
}

void wxDBListCtrl::RedrawCells(int row1, int row2, int column1, int column2)
{
    m_Body->Redraw(GetCellRect(row1, column1).Union(GetCellRect(row2, column2)));
}

void wxDBListCtrl::RedrawColumn(int column)
{
    RedrawColumns(column, column);
}

void wxDBListCtrl::RedrawColumns(int column1, int column2)
{
    m_Body->Redraw(m_Body->ColumnRect(column1).Union(m_Body->ColumnRect(column2)));
    m_Header->Redraw();
}

void wxDBListCtrl::EnsureVisible(int row)
{
    if (row >= 0 && row < GetItemCount())
        m_Body->EnsureVisible(row);
}

wxRect wxDBListCtrl::GetCellRect(int row, int column) const
{
    return m_Body->CellRect(row, column);
}

wxWindow* wxDBListCtrl::GetBody() const
{
    return m_Body;
}

int wxDBListCtrl::GetRowHeight() const
{
    return m_Body->RowHeight();
}

const wxCursor* wxDBListCtrl::GetCurrentCursor() const
{
    return m_Body->m_Cursor;
}

int wxDBListCtrl::FirstVisibleItem() const
{
    return m_Body->MouseToLine(0);
}

int wxDBListCtrl::LastVisibleItem() const
{
    return m_Body->MouseToLine(m_Body->GetSize().y);
}

bool wxDBListCtrl::IsScrollbarVisible(int orientation) const
{
    return m_Body->GetScrollRange(orientation) > m_Body->GetScrollThumb(orientation);
}

void wxDBListCtrl::ReportScrollbars()
{
    m_Body->m_DebugScroll = true;
}

const wxCursor* wxDBListCtrl::CustomizeCursor(int, int, int, int)
{
    return wxSTANDARD_CURSOR;
}

String wxDBListCtrl::GetCellToolTip(int row, int column) const
{
    return GetDisplayText(row, column);
}

// Window functions that concern the rows

bool wxDBListCtrl::Enable(bool enable)
{
    const bool changed = wxpPanel::Enable(enable);
    Redraw();
    return changed;
}

void wxDBListCtrl::SetFocus()
{
    m_Body->SetFocus();
}

void wxDBListCtrl::SetScrollPos(int orientation, int position, bool refresh)
{
    m_Body->SetScrollPos(orientation, position, refresh);
}

int wxDBListCtrl::GetScrollPos(int orientation) const
{
    return m_Body->GetScrollPos(orientation);
}

int wxDBListCtrl::GetScrollThumb(int orientation) const
{
    return m_Body->GetScrollThumb(orientation);
}

int wxDBListCtrl::GetScrollRange(int orientation) const
{
    return m_Body->GetScrollRange(orientation);
}

// Editing

void wxDBListCtrl::Overlay(wxWindow* window, int row, int column)
{
    const wxWindowUpdateLocker frozen(this);
    m_CellEditor->End(CellEditor::Result::Cancel);
    m_Body->SetOverlay(window, row, column);
}

/// A dialog must not take these keys from the control over the cell.
void wxDBListCtrl::OnKeyInOverlay(wxKeyEvent& event)
{
    const int key = event.GetKeyCode();
    if (m_Body->HasOverlay() && !IsListOpen(FindFocus())
        && (key == WXK_RETURN || key == WXK_NUMPAD_ENTER || key == WXK_ESCAPE))
        event.DoAllowNextEvent();
    else
        event.Skip();
}

void wxDBListCtrl::CommitEdit()
{
    m_CellEditor->End(CellEditor::Result::Commit);
}

void wxDBListCtrl::EnableEditOverlay(int row, int column)
{
    CommitEdit();
    m_EditRow = row;
    // A double click right of the last column has no cell.
    if (row < 0 || row >= GetItemCount() || column < 0 || column >= GetColumnCount())
        return;
    m_EditColumn = column;
    m_Editor = new wxpTextCtrl(m_Body, wxID_ANY, ToWx(GetDisplayText(row, column)),
                               wxDefaultPosition, wxDefaultSize, wxTE_PROCESS_ENTER);
    EnsureVisible(row);
    Overlay(m_Editor, row, column);
    m_CellEditor->Begin(
        *m_Editor,
        {.end = [this](CellEditor::Result result) { EndEdit(result); },
         .next = [this](int direction) { EditNext(direction); },
         .nextRow = [this](int direction) { EditNext(direction * GetColumnCount()); }});
    m_Editor->SelectAll();
}

/// The editor stays with its row while other rows are inserted or removed.
void wxDBListCtrl::MoveEdit(int row)
{
    if (!m_CellEditor->IsActive())
        return;
    m_EditRow = row;
    m_Body->MoveOverlay(row);
}

void wxDBListCtrl::EndEdit(CellEditor::Result result)
{
    const bool commit = result == CellEditor::Result::Commit;
    if (commit)
        CommitCellEdit();
    m_Body->SetOverlay(nullptr, 0, 0);
    m_Editor = nullptr;
    if (commit)
        SendListEvent(wxEVT_LIST_END_LABEL_EDIT, GetCellRect(m_EditRow, m_EditColumn).GetTopLeft(),
                      m_EditRow, m_EditColumn);
}

/// Continues with another cell, counted along the rows. Leaves the list after the last.
void wxDBListCtrl::EditNext(int cells)
{
    const int columns = GetColumnCount();
    const int cell = m_EditRow * columns + m_EditColumn + cells;
    if (cell >= 0 && cell < GetItemCount() * columns)
        Activate(cell / columns, cell % columns);
    else
        m_Body->Navigate(cells > 0 ? wxNavigationKeyEvent::IsForward
                                   : wxNavigationKeyEvent::IsBackward);
}

}
