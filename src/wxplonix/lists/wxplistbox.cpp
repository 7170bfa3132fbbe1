#include <wx/wxplistbox.h>

#include <wx/listbox.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

namespace plonix {
namespace {

long ListStyle(long style)
{
    if (style & wxLB_SINGLE)
        style = (style & ~wxLB_SINGLE) | wxDBListCtrl::k_SingleSelection;
    return style | wxDBListCtrl::k_NoHeader;
}

}

wxpListBox::wxpListBox(wxWindow* parent, int id, const wxArrayString& entries, long style)
    : wxDBListCtrl(parent, id, ListStyle(style))
{
    AddColumn(0, String(), /*width=*/0); // as wide as the list box, see OnSize
    for (const wxString& text : entries)
        m_Entries.push_back({.m_Text = text});
    Insert(0, entries.size(), /*redraw=*/false);

    Bind(wxEVT_SIZE, &wxpListBox::OnSize, this);
    Bind(wxEVT_LIST_ITEM_SELECTED, &wxpListBox::OnItemSelected, this);
    Bind(wxEVT_LIST_ITEM_DESELECTED, &wxpListBox::OnItemDeselected, this);
    Bind(wxEVT_LIST_ITEM_ACTIVATED, &wxpListBox::OnItemActivated, this);
}

wxpListBox::~wxpListBox() = default;

bool wxpListBox::IsValid(int index) const
{
    return index >= 0 && index < static_cast<int>(m_Entries.size());
}

// Entries

int wxpListBox::Append(const wxString& text, wxClientData* data)
{
    const auto place = m_Style & wxLB_SORT
        ? std::ranges::lower_bound(m_Entries, text, {}, &Entry::m_Text)
        : m_Entries.end();
    const int index = static_cast<int>(place - m_Entries.begin());
    m_Entries.insert(place, {.m_Text = text, .m_Data = std::unique_ptr<wxClientData>(data)});
    Insert(index, /*redraw=*/true);
    return index;
}

void wxpListBox::Delete(int index)
{
    if (!IsValid(index))
        return;
    const bool selected = IsRowSelected(index);
    m_Entries.erase(m_Entries.begin() + index);
    RemoveSilently(index, 1);
    // The list would ask whether this row is selected, but it holds the next entry now.
    if (selected)
        SendListBoxEvent(wxEVT_LISTBOX, -1);
}

const wxString& wxpListBox::GetString(int index) const
{
    static const wxString none;
    return IsValid(index) ? m_Entries[index].m_Text : none;
}

void wxpListBox::SetString(int index, const wxString& text)
{
    if (!IsValid(index))
        return;
    m_Entries[index].m_Text = text;
    RedrawItem(index);
}

wxArrayString wxpListBox::GetStrings() const
{
    wxArrayString texts;
    for (const Entry& entry : m_Entries)
        texts.push_back(entry.m_Text);
    return texts;
}

int wxpListBox::FindString(const wxString& text) const
{
    const auto found = std::ranges::find(m_Entries, text, &Entry::m_Text);
    return found == m_Entries.end() ? -1 : static_cast<int>(found - m_Entries.begin());
}

wxClientData* wxpListBox::GetClientObject(int index) const
{
    return IsValid(index) ? m_Entries[index].m_Data.get() : nullptr;
}

String wxpListBox::GetDisplayText(int row, int) const
{
    return FromWx(GetString(row));
}

void wxpListBox::DoClear()
{
    m_Entries.clear();
}

void wxpListBox::CommitCellEdit()
{
    SetString(m_EditRow, m_Editor->GetValue());
}

// Selection

int wxpListBox::GetSingleSelection() const
{
    const auto found = std::ranges::find(m_Entries, true, &Entry::m_Selected);
    return found == m_Entries.end() ? -1 : static_cast<int>(found - m_Entries.begin());
}

wxString wxpListBox::GetStringSelection() const
{
    return GetString(GetSingleSelection());
}

void wxpListBox::SetSelection(int index)
{
    const bool quiet = std::exchange(m_Quiet, true);
    Select(index);
    m_Quiet = quiet;
}

bool wxpListBox::SetStringSelection(const wxString& text)
{
    const int index = FindString(text);
    if (index >= 0)
        SetSelection(index);
    return index >= 0;
}

bool wxpListBox::IsRowSelected(int row) const
{
    return IsValid(row) && m_Entries[row].m_Selected;
}

std::vector<int> wxpListBox::GetSelection() const
{
    std::vector<int> rows;
    for (int i = 0; i < static_cast<int>(m_Entries.size()); ++i)
        if (m_Entries[i].m_Selected)
            rows.push_back(i);
    return rows;
}

// Events

void wxpListBox::OnItemSelected(wxListEvent& event)
{
    SetSelected(event.GetIndex(), true);
    SendListBoxEvent(wxEVT_LISTBOX, event.GetIndex());
}

void wxpListBox::OnItemDeselected(wxListEvent& event)
{
    SetSelected(event.GetIndex(), false);
    SendListBoxEvent(wxEVT_LISTBOX, -1);
}

void wxpListBox::OnItemActivated(wxListEvent& event)
{
    if (m_Style & k_EditCells)
        EnableEditOverlay(event.GetIndex(), 0);
    SendListBoxEvent(wxEVT_LISTBOX_DCLICK, event.GetIndex());
}

void wxpListBox::SetSelected(int row, bool selected)
{
    if (!IsValid(row))
        return;
    m_Entries[row].m_Selected = selected;
    RedrawItem(row);
}

void wxpListBox::SendListBoxEvent(wxEventType type, int index)
{
    if (m_Quiet)
        return;
    wxCommandEvent event(type, GetId());
    event.SetEventObject(this);
    event.SetInt(index);
    ProcessWindowEvent(event);
}

void wxpListBox::OnSize(wxSizeEvent& event)
{
    event.Skip();
    SetColumnWidth(0, event.GetSize().x);
}

}
