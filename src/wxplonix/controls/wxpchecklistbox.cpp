#include <wx/wxpchecklistbox.h>

#include <wx/dcclient.h>
#include <wx/menu.h>
#include <wx/renderer.h>

namespace plonix {
namespace {

constexpr int k_CheckAll = 9601;
constexpr int k_CheckNone = 9602;

/// The window scrolls itself, and only vertically.
long ScrolledStyle(long style)
{
    return (style & ~wxHSCROLL) | wxVSCROLL | wxWANTS_CHARS;
}

}

wxpCheckListBox::wxpCheckListBox(wxWindow* parent, int id, const wxPoint& position,
                                 const wxSize& size, int count, const wxString choices[],
                                 long style, const wxValidator& validator, const wxString& name)
    : wxpCheckListBox(parent, id, position, size, wxArrayString(count, choices), style, validator,
                      name)
{
}

wxpCheckListBox::wxpCheckListBox(wxWindow* parent, int id, const wxPoint& position,
                                 const wxSize& size, const wxArrayString& choices, long style,
                                 const wxValidator& validator, const wxString& name)
    : wxScrolled<wxWindow>(parent, id, position, size, ScrolledStyle(style), name),
      wxpColorManaged(this)
{
    SetValidator(validator);
    SetFGColor(ColorName::Text);
    SetBGColor(ColorName::WindowBGDarker);
    m_RowHeight =
        std::max(wxRendererNative::Get().GetCheckBoxSize(this).y + 4, GetCharHeight() + 2);
    SetScrollRate(0, m_RowHeight);

    for (const auto& type : {wxEVT_LEFT_DOWN, wxEVT_LEFT_DCLICK})
        Bind(type, &wxpCheckListBox::OnLeftClick, this);
    Bind(wxEVT_CONTEXT_MENU, &wxpCheckListBox::OnContextMenu, this);
    Bind(wxEVT_KEY_DOWN, &wxpCheckListBox::OnKeyDown, this);
    Bind(wxEVT_SET_FOCUS, [this](wxFocusEvent& event) {
        event.Skip();
        // Without a selected row, nobody would see where the focus is.
        if (m_Selection < 0 && !m_Entries.empty())
            SetSelection(GetViewStart().y);
        Refresh();
    });
    Bind(wxEVT_KILL_FOCUS, [this](wxFocusEvent& event) {
        event.Skip();
        Refresh();
    });
    if (!choices.empty())
        Append(choices);
}

void wxpCheckListBox::SendEvent(int state)
{
    wxCommandEvent event(wxEVT_CHECKLISTBOX, GetId());
    event.SetEventObject(this);
    event.SetInt(state);
    ProcessWindowEvent(event);
}

void wxpCheckListBox::Check(unsigned int index, bool check)
{
    m_Entries.at(index).checked = check;
    SendEvent(check);
}

void wxpCheckListBox::Toggle(unsigned int index)
{
    Check(index, !IsChecked(index));
}

void wxpCheckListBox::CheckAll()
{
    SetAll(true);
}

void wxpCheckListBox::CheckNone()
{
    SetAll(false);
}

void wxpCheckListBox::SetAll(bool checked)
{
    for (Entry& entry : m_Entries)
        entry.checked = checked;
    Refresh();
    SendEvent(-1);
}

bool wxpCheckListBox::IsChecked(unsigned int index) const
{
    return index < m_Entries.size() && m_Entries[index].checked;
}

bool wxpCheckListBox::IsAnyChecked() const
{
    return std::ranges::any_of(m_Entries, &Entry::checked);
}

unsigned int wxpCheckListBox::GetCheckedItems(wxArrayInt& checked) const
{
    for (unsigned i = 0; i < GetCount(); i++) {
        if (m_Entries[i].checked)
            checked.Add(i);
    }
    return checked.size();
}

unsigned int wxpCheckListBox::GetCount() const
{
    return m_Entries.size();
}

wxString wxpCheckListBox::GetString(unsigned int index) const
{
    return index < m_Entries.size() ? m_Entries[index].text : wxString();
}

void wxpCheckListBox::SetString(unsigned int index, const wxString& text)
{
    if (index < m_Entries.size())
        m_Entries[index].text = text;
}

void wxpCheckListBox::SetSelection(int index)
{
    m_Selection = index;
    Refresh();
}

int wxpCheckListBox::GetSelection() const
{
    return m_Selection;
}

int wxpCheckListBox::DoInsertItems(const wxArrayStringsAdapter& items, unsigned int position,
                                   void** clientData, wxClientDataType type)
{
    position = std::min(position, GetCount());
    std::vector<Entry> entries(items.GetCount());
    for (unsigned i = 0; i < entries.size(); i++)
        entries[i] = {items[i], false, clientData ? clientData[i] : nullptr};
    m_Entries.insert(m_Entries.begin() + position, entries.begin(), entries.end());
    if (clientData)
        SetClientDataType(type);
    UpdateVirtualHeight();
    return entries.empty() ? wxNOT_FOUND : int(position + entries.size() - 1);
}

void wxpCheckListBox::DoDeleteOneItem(unsigned int index)
{
    if (index >= m_Entries.size())
        return;
    m_Entries.erase(m_Entries.begin() + index);
    UpdateVirtualHeight();
}

void wxpCheckListBox::DoClear()
{
    m_Entries.clear();
    UpdateVirtualHeight();
}

void wxpCheckListBox::DoSetItemClientData(unsigned int index, void* clientData)
{
    if (index < m_Entries.size())
        m_Entries[index].clientData = clientData;
}

void* wxpCheckListBox::DoGetItemClientData(unsigned int index) const
{
    return index < m_Entries.size() ? m_Entries[index].clientData : nullptr;
}

void wxpCheckListBox::UpdateVirtualHeight()
{
    SetVirtualSize(-1, int(m_Entries.size()) * m_RowHeight);
    Refresh();
}

void wxpCheckListBox::OnDraw(wxDC& dc)
{
    const wxSize visible = GetClientSize();
    const int first = GetViewStart().y;
    const int end = std::min<int>(GetCount(), first + visible.y / m_RowHeight + 2);

    dc.SetFont(GetFont());
    for (int row = first; row < end; row++) {
        const Entry& entry = m_Entries[row];
        const int top = row * m_RowHeight;
        const wxRect mark(1, top + 1, m_RowHeight - 2, m_RowHeight - 2);
        wxRendererNative::Get().DrawCheckBox(this, dc, mark,
                                             entry.checked ? int{wxCONTROL_CHECKED} : 0);

        dc.SetTextForeground(GetForegroundColour());
        if (row == m_Selection) {
            const wxRect text(m_RowHeight, top + 1, visible.x - m_RowHeight, m_RowHeight - 2);
            dc.SetTextForeground(*wxWHITE);
            dc.SetPen(*wxTRANSPARENT_PEN);
            dc.SetBrush(wxpGetColor(ColorName::Selected));
            dc.DrawRectangle(text);
            if (HasFocus())
                wxRendererNative::Get().DrawFocusRect(this, dc, text, wxCONTROL_FOCUSED);
        }
        dc.DrawText(entry.text, m_RowHeight + 2, top + (m_RowHeight - dc.GetCharHeight()) / 2);
    }
}

void wxpCheckListBox::OnLeftClick(wxMouseEvent& event)
{
    const int row = event.GetY() / m_RowHeight + GetViewStart().y;
    if (row >= int(GetCount()))
        return;
    SetFocus();
    if (event.GetX() < m_RowHeight)
        Toggle(row);
    SetSelection(row);
}

/// Also opens with the menu key, which has no position.
void wxpCheckListBox::OnContextMenu(wxContextMenuEvent& event)
{
    const bool byKey = event.GetPosition() == wxDefaultPosition;
    const wxPoint belowSelected(m_RowHeight, (m_Selection + 1 - GetViewStart().y) * m_RowHeight);
    wxMenu menu;
    menu.Append(k_CheckAll, _("Check& All"));
    menu.Append(k_CheckNone, _("Check& None"));
    switch (GetPopupMenuSelectionFromUser(
        menu, byKey ? belowSelected : ScreenToClient(event.GetPosition()))) {
    case k_CheckAll: CheckAll(); break;
    case k_CheckNone: CheckNone(); break;
    }
}

void wxpCheckListBox::OnKeyDown(wxKeyEvent& event)
{
    const int last = int(GetCount()) - 1;
    const bool selected = m_Selection >= 0 && m_Selection <= last;
    int key = event.GetKeyCode();
    if (key == '=' && event.ShiftDown())
        key = '+'; // the event reports what the key means without Shift
    switch (key) {
    case WXK_UP:
        if (m_Selection > 0)
            MoveSelection(m_Selection - 1);
        break;
    case WXK_DOWN:
        if (m_Selection < last)
            MoveSelection(m_Selection + 1);
        break;
    case WXK_PAGEUP: MoveSelection(std::max(m_Selection - RowsPerPage(), 0)); break;
    case WXK_PAGEDOWN: MoveSelection(std::min(m_Selection + RowsPerPage(), last)); break;
    case WXK_HOME: MoveSelection(0); break;
    case WXK_END: MoveSelection(last); break;
    case WXK_SPACE:
        if (selected)
            Toggle(m_Selection);
        break;
    case '+':
    case WXK_NUMPAD_ADD:
        if (selected)
            Check(m_Selection);
        break;
    case '-':
    case WXK_NUMPAD_SUBTRACT:
        if (selected)
            Uncheck(m_Selection);
        break;
    default: event.Skip(); return;
    }
    Refresh();
}

/// Also scrolls to the row, which the keyboard could not reach otherwise.
void wxpCheckListBox::MoveSelection(int row)
{
    if (row < 0 || row >= int(GetCount()))
        return;
    SetSelection(row);
    Scroll(-1, std::clamp(GetViewStart().y, row - RowsPerPage() + 1, row));
}

int wxpCheckListBox::RowsPerPage() const
{
    return std::max(1, GetClientSize().y / m_RowHeight);
}

}
