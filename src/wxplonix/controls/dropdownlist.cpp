#include "controls/dropdownlist.h"

#include <algorithm>

#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "base/heldkey.h"

namespace plonix {

DropDownList::DropDownList()
{
    Bind(wxEVT_KEY_DOWN, [this](wxKeyEvent& event) {
        if (event.IsKeyInCategory(WXK_CATEGORY_NAVIGATION))
            m_Typed.clear();
        // The open list would ignore a blank, which is part of many names.
        if (event.GetKeyCode() == WXK_SPACE && !event.HasModifiers())
            OnChar(event);
        else
            event.Skip();
    });
}

void DropDownList::Init()
{
    wxVListBoxComboPopup::Init();
    m_combo->Bind(wxEVT_KILL_FOCUS, [this](wxFocusEvent& event) {
        m_Typed.clear();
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

void DropDownList::OnComboCharEvent(wxKeyEvent& event)
{
    const wxChar letter = event.GetUnicodeKey();
    if (!m_combo->HasFlag(wxCB_READONLY) || event.HasModifiers() || !wxIsprint(letter)) {
        event.Skip();
        return;
    }
    if (GetSelection() != m_Found) // something else has changed it since
        m_Typed.clear();
    // A letter that does not continue the name can begin another one. Otherwise it is ignored.
    if (!SelectFirst(m_Typed + letter))
        SelectFirst(letter);
}

bool DropDownList::SelectFirst(const wxString& typed)
{
    const auto found =
        std::ranges::find_if(m_strings, [start = ToLower(FromWx(typed))](const wxString& entry) {
            return ToLower(FromWx(entry)).StartsWith(start);
        });
    if (found == m_strings.end())
        return false;
    m_Typed = typed;
    m_Found = static_cast<int>(found - m_strings.begin());
    if (m_Found == GetSelection())
        return true;

    static_cast<wxOwnerDrawnComboBox*>(m_combo)->SetSelection(m_Found);
    // SendComboBoxEvent would only queue the event, and Enter could submit the old selection.
    wxCommandEvent selected(wxEVT_COMBOBOX, m_combo->GetId());
    selected.SetInt(m_Found);
    selected.SetEventObject(m_combo);
    m_combo->ProcessWindowEvent(selected);
    return true;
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
