#include "controls/dropdownlist.h"

#include <wx/wxpdrawing.h>
#include <wx/wxplonixcolors.h>
#include <wx/wxptextctrl.h>

#include "base/heldkey.h"

namespace plonix {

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
