#include "settings/colorsdlg.h"

#include <wx/clrpicker.h>
#include <wx/intl.h>
#include <wx/sizer.h>

#include <wx/wxpstatictext.h>

namespace plonix {
namespace {

using enum ColorName;

constexpr ColorName k_Columns[][9] = {
    {WindowBG, WindowBGLighter, WindowBGDarker, Light3D, Dark3D, ButtonFace, ButtonText, Selected,
     Header},
    {Text, TextRed, TextOrange, TextYellow, TextGreen, TextCyan, TextBlue, TextIndigo, TextViolet},
    {TextGrey, TextDarkRed, TextDarkOrange, TextDarkYellow, TextDarkGreen, TextDarkCyan,
     TextDarkBlue, TextDarkIndigo, TextDarkViolet}};

}

ColorsDlg::ColorsDlg(wxWindow* parent)
    : wxPlonixDlg(parent, _("Custom Colors"), "ColorsDlg", /*modal=*/true)
{
    wxBoxSizer* const sizer = StartControls();
    auto* const columns = new wxBoxSizer(wxHORIZONTAL);
    for (const auto& names : k_Columns) {
        auto* const column = new wxFlexGridSizer(/*cols=*/2, /*vgap=*/2, /*hgap=*/5);
        column->AddGrowableCol(0);
        for (const ColorName name : names) {
            auto* const picker =
                new wxColourPickerCtrl(this, wxID_ANY, wxpGetColor(ColorScheme::Custom, name));
            m_Pickers[static_cast<size_t>(name)] = picker;
            column->Add(NewStatic(wxpGetColorLabel(name)), wxSizerFlags().CentreVertical());
            column->Add(picker);
        }
        columns->Add(column, wxSizerFlags(1).Expand().Border());
    }
    sizer->Add(columns, wxSizerFlags(1).Expand().Border());
    AddButtons(sizer);
}

void ColorsDlg::UpdateColors() const
{
    for (size_t i = 0; i < m_Pickers.size(); i++)
        wxpSetCustomColor(static_cast<ColorName>(i), m_Pickers[i]->GetColour());
    wxpSetColorScheme(ColorScheme::Custom);
}

}
