#include <wx/wxpradiobutton.h>

#include <wx/renderer.h>

namespace plonix {

wxpRadioButton::wxpRadioButton(wxWindow* parent, int id, const wxString& label,
                               const wxPoint& position, const wxSize& size, long style,
                               const wxValidator& validator, const wxString& name)
    : wxpCheckBox(parent, id, label, position, size, style, validator, name)
{
    if (HasFlag(wxRB_GROUP))
        wxpRadioButton::SetValue(true);
}

void wxpRadioButton::SetValue(bool value)
{
    wxpCheckBox::SetValue(value);
    if (!value)
        return;

    wxCHECK_RET(wxGetTopLevelParent(this), "radio button outside of TLW?");
    const auto own = GetParent()->GetChildren().Find(this);
    wxCHECK_RET(own, "radio button not a child of its parent?");

    // The group begins with the nearest button before this one that has wxRB_GROUP.
    if (!HasFlag(wxRB_GROUP)) {
        for (auto node = own->GetPrevious(); node; node = node->GetPrevious()) {
            auto* button = dynamic_cast<wxpRadioButton*>(node->GetData());
            if (!button)
                continue;
            if (button->HasFlag(wxRB_SINGLE))
                break;
            button->SetValue(false);
            if (button->HasFlag(wxRB_GROUP))
                break;
        }
    }
    for (auto node = own->GetNext(); node; node = node->GetNext()) {
        auto* button = dynamic_cast<wxpRadioButton*>(node->GetData());
        if (!button)
            continue;
        if (button->HasFlag(wxRB_GROUP) || button->HasFlag(wxRB_SINGLE))
            break;
        button->SetValue(false);
    }
}

void wxpRadioButton::DrawButton(wxDC& dc, const wxRect& rectangle, int flags)
{
    wxRendererNative::Get().DrawRadioBitmap(this, dc, rectangle, flags);
}

wxEventType wxpRadioButton::ClickEventType() const
{
    return wxEVT_RADIOBUTTON;
}

void wxpRadioButton::HandleClick()
{
    SetValue(true);
}

}
