#include <wx/wxpcombobox.h>

#include <wx/renderer.h>
#include <wx/textctrl.h>

#include <wx/wxpdrawing.h>
#include <wx/wxpscrolledwindow.h>

#include "controls/dropdownlist.h"
#include "controls/nativetext.h"

namespace plonix {
namespace {

constexpr int k_ButtonWidth = 18;

}

class wxpComboBox::TextColors : public wxpColorManaged {
public:
    explicit TextColors(wxWindow* text) : wxpColorManaged(text)
    {
        SetBGColor(ColorName::WindowBGDarker);
    }
};

wxpComboBox::wxpComboBox(wxWindow* parent, int id, const wxString& value, const wxPoint& position,
                         const wxSize& size, const wxArrayString& choices, long style,
                         const wxValidator& validator, const wxString& name)
    : wxOwnerDrawnComboBox(parent, id, value, position, size, 0, nullptr, WithoutBorder(style),
                           validator, name),
      wxpColorManaged(this)
{
    Initialize(choices);
}

wxpComboBox::wxpComboBox(wxWindow* parent, int id, const wxString& value, const wxPoint& position,
                         const wxSize& size, int count, const wxString choices[], long style,
                         const wxValidator& validator, const wxString& name)
    : wxOwnerDrawnComboBox(parent, id, value, position, size, 0, nullptr, WithoutBorder(style),
                           validator, name),
      wxpColorManaged(this)
{
    Initialize(wxArrayString(count, choices));
}

wxpComboBox::~wxpComboBox() = default;

void wxpComboBox::Initialize(const wxArrayString& choices)
{
    SetPopupControl(new DropDownList); // must precede the entries
    if (!choices.empty())
        Append(choices);
    SetThemeEnabled(false);
    SetFGColor(ColorName::Text);
    SetBGColor(ColorName::WindowBGDarker);
    ScrollPageWithWheel(this);
    if (!m_text)
        return;

    StyleNativeText(m_text);
    m_TextColors = std::make_unique<TextColors>(m_text);
    SetCustomPaintWidth(1); // the toolkit otherwise paints the control itself
    Bind(wxEVT_SIZE, [this](wxSizeEvent& event) { PlaceTextField(event.GetSize()); });
    PlaceTextField(GetSize());
}

void wxpComboBox::PlaceTextField(const wxSize& size)
{
    m_btnArea = wxRect(size.x - k_ButtonWidth, 0, k_ButtonWidth, size.y);
    m_tcArea = wxRect(0, 0, size.x - k_ButtonWidth, size.y).Deflate(2);
    m_text->SetSize(m_tcArea);
    Refresh(false);
}

bool wxpComboBox::Enable(bool enable)
{
    if (!wxOwnerDrawnComboBox::Enable(enable))
        return false;
    if (m_text)
        m_text->Show(enable);
    Refresh(false);
    return true;
}

wxCoord wxpComboBox::OnMeasureItem(size_t) const
{
    return GetCharHeight() + 4;
}

void wxpComboBox::OnDrawItem(wxDC& dc, const wxRect& rectangle, int item, int flags) const
{
    if (!(flags & wxODCB_PAINTING_CONTROL) && item != wxNOT_FOUND)
        DrawListText(dc, rectangle, GetString(item),
                     flags & wxODCB_PAINTING_SELECTED ? ListText::Selected : ListText::Normal);
}

void wxpComboBox::OnDrawBackground(wxDC& dc, const wxRect& rectangle, int, int flags) const
{
    if (!(flags & wxODCB_PAINTING_CONTROL)) {
        DrawListBackground(dc, rectangle, flags & wxODCB_PAINTING_SELECTED);
        return;
    }
    dc.DestroyClippingRegion();
    DrawFace(dc);
}

/// Draws the control without the text field, which is a window of its own.
void wxpComboBox::DrawFace(wxDC& dc) const
{
    const wxSize size = GetClientSize();
    const bool enabled = IsThisEnabled();
    const bool open = IsPopupShown();

    wxColour button = Brighten(wxpGetColor(open ? ColorName::Selected : ColorName::ButtonFace), 20);
    wxColour arrow = Brighten(wxpGetColor(open ? ColorName::Dark3D : ColorName::ButtonText), -20);
    wxColour background = wxpGetColor(ColorName::WindowBGDarker);
    if (!enabled) {
        button = Faded(button);
        arrow = Faded(arrow);
        // With the color of the window, an empty box would be invisible.
        background = Blend(background, wxpGetColor(ColorName::WindowBG), 0.5);
    }

    const wxDCPenChanger noPen(dc, *wxTRANSPARENT_PEN);
    const wxDCBrushChanger brush(dc, background);
    dc.DrawRectangle(size);

    if (!enabled) // the text field is hidden
        DrawListText(dc, m_tcArea, GetValue(), ListText::Disabled);

    dc.SetBrush(button);
    dc.DrawRectangle(m_btnArea);
    const wxSize mark(k_ButtonWidth / 2, dc.GetCharHeight() / 2);
    const int x = m_btnArea.x + (k_ButtonWidth - mark.x) / 2;
    const int y = (size.y - mark.y) / 2;
    const wxPoint corners[] = {{x, y}, {x + mark.x, y}, {x + mark.x / 2, y + mark.y}};
    dc.SetBrush(arrow);
    dc.DrawPolygon(std::size(corners), corners);

    if (HasFocus()) {
        auto* self = const_cast<wxpComboBox*>(this);
        wxRendererNative::Get().DrawFocusRect(self, dc, size, wxCONTROL_FOCUSED);
    }
}

}
