#include <wx/wxexpandablepanel.h>

#include <wx/bmpbndl.h>
#include <wx/sizer.h>
#include <wx/wupdlock.h>

#include <plonix/plonixapp.h>
#include <wx/wxpbitmapbutton.h>
#include <wx/wxpstatictext.h>
#include <zelk/optionsfile.h>

namespace plonix {
namespace {

constexpr int k_LabelID = 8314;

/// A framed plus sign for a closed panel, and a minus sign for an open one.
wxBitmapBundle SignOf(bool expanded)
{
    const char* const format =
        R"(<svg width="11" height="11"><rect x="0.5" y="0.5" width="10" height="10" fill="#ebebeb" )"
        R"(stroke="#646464"/><path d="%s" stroke="#646464"/></svg>)";
    const wxString sign = expanded ? "M2 5.5H9" : "M2 5.5H9M5.5 2V9";
    return wxBitmapBundle::FromSVG(wxString::Format(format, sign).utf8_str(), wxSize(11, 11));
}

/// A label that acts like the button beside it.
class ClickableLabel : public wxpStaticText {
public:
    ClickableLabel(wxWindow* parent, const wxString& label)
        : wxpStaticText(parent, k_LabelID, label)
    {
        Bind(wxEVT_LEFT_UP, [this](wxMouseEvent&) {
            wxCommandEvent click(wxEVT_BUTTON, wxExpandablePanel::k_ExpandID);
            click.SetEventObject(this);
            HandleWindowEvent(click);
        });
    }
};

}

wxExpandablePanel::wxExpandablePanel(wxWindow* parent, wxOrientation orientation)
    : wxpPanel(parent),
      m_Orientation(orientation)
{
    Bind(wxEVT_BUTTON, &wxExpandablePanel::OnExpand, this, k_ExpandID);
}

void wxExpandablePanel::CreateInfrastructure(const wxString& tooltip, bool withButton)
{
    SetToolTip(tooltip);
    m_Expanded =
        !withButton || PlonixApp::GetOptions().GetValue(m_OptionSection, m_OptionKey, false);

    auto* const header = new wxBoxSizer(wxHORIZONTAL);
    if (withButton) {
        m_Button = new wxpBitmapButton(this, k_ExpandID, SignOf(m_Expanded));
        m_Button->SetBGColor(GetBGColor());
        m_Button->SetToolTip(tooltip);
        header->Add(m_Button, wxSizerFlags().CentreVertical().Border(wxRIGHT, 5));
    }
    m_Label = new ClickableLabel(this, m_Expanded ? m_OpenLabel : m_ClosedLabel);
    m_Label->SetToolTip(tooltip);
    m_Label->Enable(withButton);
    header->Add(m_Label, wxSizerFlags().CentreVertical());

    auto* const sizer = new wxBoxSizer(m_Orientation);
    sizer->Add(header,
               m_Orientation == wxHORIZONTAL ? wxSizerFlags().CentreVertical() : wxSizerFlags());
    sizer->AddSpacer(5);
    m_ContentSizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(m_ContentSizer, wxSizerFlags(1).Expand());
    SetSizer(sizer);
    sizer->Show(m_ContentSizer, m_Expanded);
    Layout();
}

wxSizer* wxExpandablePanel::ExpandableSizer()
{
    return m_ContentSizer;
}

void wxExpandablePanel::Expand()
{
    const wxWindowUpdateLocker freeze(GetParent());
    GetSizer()->Show(m_ContentSizer, m_Expanded, /*recursive=*/true);
    if (m_Button)
        m_Button->SetBitmap(SignOf(m_Expanded));
    m_Label->SetLabel(m_Expanded ? m_OpenLabel : m_ClosedLabel);
    GetParent()->Layout();
    Layout(); // the parent's layout does not reach the content if this panel keeps its size
}

void wxExpandablePanel::OnExpand(wxCommandEvent&)
{
    m_Expanded = !m_Expanded;
    Expand();
    PlonixApp::GetOptions().SetValue(m_OptionSection, m_OptionKey, m_Expanded);
}

}
