#include <wx/wxpchoice.h>

#include <wx/renderer.h>

#include <wx/wxpscrolledwindow.h>

#include "controls/dropdownlist.h"

namespace plonix {
namespace {

const wxSize k_Margin(12, 8);

}

wxpChoice::wxpChoice(wxWindow* parent, int id, const wxPoint& position, const wxSize& size,
                     int count, const wxString choices[], long style, const wxValidator& validator,
                     const wxString& name)
    : wxOwnerDrawnComboBox(parent, id, wxString(), position, size, 0, nullptr,
                           WithoutBorder(style) | wxCB_READONLY, validator, name),
      wxpColorManaged(this)
{
    Initialize(wxArrayString(count, choices));
    SetMinSize(GetMinClientSize());
}

wxpChoice::wxpChoice(wxWindow* parent, int id, const wxPoint& position, const wxSize& size,
                     const wxArrayString& choices, long style, const wxValidator& validator,
                     const wxString& name)
    : wxOwnerDrawnComboBox(parent, id, wxString(), position, size, 0, nullptr,
                           WithoutBorder(style) | wxCB_READONLY, validator, name),
      wxpColorManaged(this)
{
    Initialize(choices);
    SetMinSize(wxpChoice::DoGetBestSize());
}

wxpChoice::~wxpChoice()
{
    HidePopup(); // the base class would call its own SetFocus
}

/// A list that closes gives the focus to its control. If that is destroyed because the user has
/// turned to another window, its own would jump to the front.
void wxpChoice::SetFocus()
{
    if (!IsBeingDeleted())
        wxOwnerDrawnComboBox::SetFocus();
}

/// Once the list exists, the toolkit expects the focus in that child. GTK would then leave it in the control
/// that had it before, which would receive what the user types here.
void wxpChoice::SetCanFocus(bool)
{
    wxOwnerDrawnComboBox::SetCanFocus(true);
}

void wxpChoice::Initialize(const wxArrayString& choices)
{
    SetPopupControl(new DropDownList); // must precede the entries
    if (!choices.empty())
        Append(choices);
    SetThemeEnabled(false);
    SetFGColor(ColorName::Text);
    SetBGColor(ColorName::WindowBGLighter);
    ScrollPageWithWheel(this);
}

wxString wxpChoice::GetStringSelection() const
{
    return wxItemContainer::GetStringSelection();
}

wxSize wxpChoice::GetMinClientSize() const
{
    return GetTextExtent("M") + k_Margin;
}

wxSize wxpChoice::DoGetBestSize() const
{
    if (IsListEmpty())
        return GetMinClientSize();
    wxSize size;
    for (unsigned i = 0; i < GetCount(); i++)
        size.IncTo(GetTextExtent(GetString(i)));
    return size + k_Margin;
}

wxCoord wxpChoice::OnMeasureItem(size_t) const
{
    return GetCharHeight() + 4;
}

void wxpChoice::OnDrawItem(wxDC& dc, const wxRect& rectangle, int item, int flags) const
{
    if (item == wxNOT_FOUND)
        return;
    ListText look = flags & wxODCB_PAINTING_SELECTED ? ListText::Selected : ListText::Normal;
    if (flags & wxODCB_PAINTING_CONTROL)
        look = IsEnabled() ? ListText::Normal : ListText::Disabled;
    DrawListText(dc, rectangle, GetString(item), look);
}

void wxpChoice::OnDrawBackground(wxDC& dc, const wxRect& rectangle, int, int flags) const
{
    if (!(flags & wxODCB_PAINTING_CONTROL)) {
        DrawListBackground(dc, rectangle, flags & wxODCB_PAINTING_SELECTED);
        return;
    }

    // The toolkit clips to the part without the button, but the face covers everything.
    dc.DestroyClippingRegion();
    auto* self = const_cast<wxpChoice*>(this);
    const wxRect face = GetClientRect();
    int state = 0;
    if (!IsEnabled())
        state |= wxCONTROL_DISABLED;
    if (IsPopupShown())
        state |= wxCONTROL_SPECIAL;
    wxRendererNative::Get().DrawChoice(self, dc, face, state);
    if (HasFocus())
        wxRendererNative::Get().DrawFocusRect(self, dc, face, wxCONTROL_FOCUSED);
}

}
