#include "controls/dropdownlist.h"

#include <algorithm>
#include <utility>

#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>
#include <wx/wxptextctrl.h>

#include "base/heldkey.h"

namespace plonix {

DropDownList::DropDownList()
{
    // The open list would ignore a blank, which is part of many names.
    Bind(wxEVT_KEY_DOWN, [this](wxKeyEvent& event) {
        if (event.GetKeyCode() == WXK_SPACE && !event.HasAnyModifiers())
            OnChar(event);
        else
            event.Skip();
    });
}

void DropDownList::OnPopup()
{
    SetBackgroundColour(wxpGetColor(ColorName::WindowBGLighter));
    SetForegroundColour(wxpGetColor(ColorName::Dark3D)); // the border
    wxVListBoxComboPopup::OnPopup();
}

void DropDownList::OnDismiss()
{
    wxVListBoxComboPopup::OnDismiss();
    for (const int key : {WXK_RETURN, WXK_NUMPAD_ENTER, WXK_ESCAPE}) {
        if (wxGetKeyState(static_cast<wxKeyCode>(key)))
            IgnoreWhileHeld(key);
    }
}

/// Text that begins no entry selects nothing, or the rest of a mistyped word would select others.
void DropDownList::OnComboCharEvent(wxKeyEvent& event)
{
    constexpr long k_Pause = 1000; // milliseconds
    const wxChar letter = event.GetUnicodeKey();
    if (!m_combo->HasFlag(wxCB_READONLY) || event.HasModifiers() || !wxIsprint(letter)) {
        event.Skip();
        return;
    }
    // The time of the event, because handling a selection can take longer than the pause.
    if (event.GetTimestamp() - std::exchange(m_LastKey, event.GetTimestamp()) > k_Pause)
        m_Typed.clear();
    m_Typed += letter;
    SelectTyped();
}

void DropDownList::SelectTyped()
{
    const auto found = std::ranges::find_if(m_strings, [this](const wxString& entry) {
        return entry.Lower().StartsWith(m_Typed.Lower());
    });
    const int index = static_cast<int>(found - m_strings.begin());
    if (found == m_strings.end() || index == GetSelection())
        return;
    static_cast<wxOwnerDrawnComboBox*>(m_combo)->SetSelection(index);
    // SendComboBoxEvent would only queue the event, and Enter could submit the old selection.
    wxCommandEvent selected(wxEVT_COMBOBOX, m_combo->GetId());
    selected.SetInt(index);
    selected.SetEventObject(m_combo);
    m_combo->ProcessWindowEvent(selected);
}

// The toolkit would paint the control in the desktop's colors while nothing is selected.
void DropDownList::PaintComboControl(wxDC& dc, const wxRect& rectangle)
{
    OnDrawBg(dc, rectangle, m_value, wxODCB_PAINTING_CONTROL);
    OnDrawItem(dc, rectangle, m_value, wxODCB_PAINTING_CONTROL);
}

long WithoutBorder(long style)
{
    return style & wxBORDER_MASK ? style : style | wxBORDER_NONE;
}

void DrawListText(wxDC& dc, const wxRect& rectangle, const wxString& text, ListText look)
{
    wxColour color = look == ListText::Selected ? *wxBLACK : wxpGetColor(ColorName::Text);
    if (look == ListText::Disabled)
        color = Faded(color);
    dc.SetTextForeground(color);
    const int height = dc.GetTextExtent(text).y;
    dc.DrawText(text, rectangle.x + 6, rectangle.y + (rectangle.height - height) / 2);
}

void DrawListBackground(wxDC& dc, const wxRect& rectangle, bool selected)
{
    if (selected) {
        const wxColour color = wxpGetColor(ColorName::Selected);
        DrawGradedRectangle(dc, rectangle, color, Brighten(color, -25), 2.2f, GradedEdges::Both);
        return;
    }
    const wxDCPenChanger noPen(dc, *wxTRANSPARENT_PEN);
    const wxDCBrushChanger brush(dc, wxpGetColor(ColorName::WindowBGLighter));
    dc.DrawRectangle(rectangle);
}

bool IsListOpen(wxWindow* focused)
{
    if (const auto* text = dynamic_cast<wxpTextCtrl*>(focused))
        return text->IsCompletionListShown();
    // The focus is in the list, which has a top-level window of its own below the control.
    for (wxWindow* window = focused; window; window = window->GetParent()) {
        const auto* combo = dynamic_cast<wxComboCtrl*>(window);
        if (combo && combo->IsPopupShown())
            return true;
    }
    return false;
}

}
