#include <wx/wxpslider.h>

#include <cmath>

#include <wx/sizer.h>
#include <wx/slider.h>

#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

namespace plonix {
namespace {

/// The slider of a decimal range counts in these steps.
constexpr double k_StepsPerUnit = 1000;

int ToSteps(double value)
{
    constexpr double k_Limit = std::numeric_limits<int>::max();
    return static_cast<int>(std::lround(std::clamp(value * k_StepsPerUnit, -k_Limit, k_Limit)));
}

}

wxpSlider::wxpSlider(wxWindow* parent, int id, int value, int minimum, int maximum)
    : wxpPanel(parent, id),
      m_IsFloat(false)
{
    CreateSubControls(value, minimum, maximum);
}

wxpSlider::wxpSlider(wxWindow* parent, int id, double value, double minimum, double maximum)
    : wxpPanel(parent, id),
      m_IsFloat(true)
{
    CreateSubControls(ToSteps(value), ToSteps(minimum), ToSteps(maximum));
}

void wxpSlider::CreateSubControls(int value, int minimum, int maximum)
{
    constexpr int k_Characters = 4;
    m_Text = new wxpTextCtrl(this, wxID_ANY, "", wxDefaultPosition, wxDefaultSize,
                             wxTE_RICH | wxTE_RICH2);
    UseASCIIDigits(m_Text);
    m_Text->SetMinSize(wxSize(k_Characters * m_Text->GetCharWidth(), m_Text->GetMinHeight()));
    m_Slider = new wxSlider(this, wxID_ANY, value, minimum, maximum);
    m_Text->ChangeValue(SliderText());

    auto* sizer = new wxBoxSizer(wxHORIZONTAL);
    sizer->Add(m_Text, wxSizerFlags().Expand());
    sizer->Add(m_Slider, wxSizerFlags(1).CenterVertical());
    SetSizer(sizer);

    m_Slider->Bind(wxEVT_SLIDER, [this](wxCommandEvent&) { m_Text->ChangeValue(SliderText()); });
    m_Text->Bind(wxEVT_TEXT, [this](wxCommandEvent&) { OnLabelChange(); });
    m_Slider->Bind(wxEVT_KILL_FOCUS, &wxpSlider::Focus, this);
    m_Text->Bind(wxEVT_KILL_FOCUS, &wxpSlider::Focus, this);
}

wxString wxpSlider::SliderText() const
{
    const int value = m_Slider->GetValue();
    return m_IsFloat ? wxString::Format("%.10g", value / k_StepsPerUnit)
                     : wxString::Format("%d", value);
}

int wxpSlider::TypedValue() const
{
    const String text = FromWx(m_Text->GetValue());
    return m_IsFloat ? ToSteps(text.Float64()) : text.Int();
}

wxString wxpSlider::GetValue() const
{
    return TypedValue() == m_Slider->GetValue() ? m_Text->GetValue() : SliderText();
}

void wxpSlider::SetValue(const wxString& value)
{
    m_Text->SetValue(value);
    m_Text->ChangeValue(GetValue());
}

void wxpSlider::OnLabelChange()
{
    const int typed = TypedValue();
    m_Slider->SetValue(std::clamp(typed, m_Slider->GetMin(), m_Slider->GetMax()));

    // With a minimum of 10, the 5 of "50" must stay until the number is complete.
    const bool mayBecomeValid =
        (typed >= 0 && typed < m_Slider->GetMin()) || (typed <= 0 && typed > m_Slider->GetMax());
    if (!mayBecomeValid && typed != m_Slider->GetValue())
        m_Text->ChangeValue(SliderText());
}

void wxpSlider::Focus(wxFocusEvent& event)
{
    if (GetValue() != m_Text->GetValue())
        m_Text->ChangeValue(GetValue());
    wxFocusEvent copy(event);
    HandleWindowEvent(copy);
    event.Skip();
}

}
