#include <wx/wxpnumberselector.h>

#include <wx/sizer.h>

#include <wx/wxpchoice.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

namespace plonix {
namespace {

bool IsSame(const wxString& text, const String& other)
{
    return FromWx(text) %= other;
}

}

wxpNumberSelector::wxpNumberSelector(wxWindow* parent, int id, const Presets& presets,
                                     const Labels& labels, long flags)
    : wxpPanel(parent, id),
      m_Presets(presets),
      m_Labels(labels)
{
    if (m_Labels.custom.Empty())
        m_Labels.custom = Labels().custom;
    wxArrayString entries;
    for (const auto& [value, name] : m_Presets)
        entries.Add(ToWx(name));
    entries.Add(ToWx(m_Labels.custom));
    if (CanBeNegative())
        entries.Add(ToWx(m_Labels.negative));

    const bool readOnly = flags & k_ReadOnly;
    long style = wxTE_RICH | wxTE_RICH2;
    if (readOnly)
        style |= wxTE_READONLY;
    else if (flags & k_ProcessEnter)
        style |= wxTE_PROCESS_ENTER;
    m_Choice = new wxpChoice(this, wxID_ANY, wxDefaultPosition, wxDefaultSize, entries);
    m_Choice->Enable(!readOnly);
    m_Text = new wxpTextCtrl(this, wxID_ANY, "", wxDefaultPosition, wxDefaultSize, style);
    UseASCIIDigits(m_Text);

    auto* sizer = new wxBoxSizer(wxHORIZONTAL);
    sizer->Add(m_Choice, wxSizerFlags(1).Expand());
    sizer->Add(m_Text, wxSizerFlags(1).Expand());
    SetSizer(sizer);

    m_Choice->Bind(wxEVT_COMBOBOX, &wxpNumberSelector::OnChoiceChange, this);
    m_Text->Bind(wxEVT_TEXT, &wxpNumberSelector::OnValueChange, this);
    m_Choice->Bind(wxEVT_KILL_FOCUS, &wxpNumberSelector::Focus, this);
    m_Text->Bind(wxEVT_KILL_FOCUS, &wxpNumberSelector::Focus, this);
}

wxString wxpNumberSelector::GetValue() const
{
    const wxString text = m_Text->GetValue();
    return IsNegative() && !text.StartsWith("-") ? "-" + text : text;
}

void wxpNumberSelector::SetValue(const wxString& value)
{
    wxString text = value;
    if (!SelectValue(value)) {
        if (CanBeNegative() && value.StartsWith("-", &text))
            SelectNegative();
        else
            SelectCustom();
    }
    m_Text->ChangeValue(text);
}

void wxpNumberSelector::SetFocus()
{
    m_Text->SetFocus();
    m_Text->SelectAll();
}

void wxpNumberSelector::OpenList()
{
    m_Choice->SetFocus();
    m_Choice->Popup();
}

bool wxpNumberSelector::SelectValue(const wxString& value)
{
    int index = 0;
    for (const auto& [preset, name] : m_Presets) {
        if (IsSame(value, preset) || IsSame(value, name)) {
            m_Choice->SetSelection(index);
            return true;
        }
        ++index;
    }
    return false;
}

bool wxpNumberSelector::IsNegative() const
{
    return m_Choice->GetSelection() == std::ssize(m_Presets) + 1;
}

void wxpNumberSelector::SelectCustom()
{
    m_Choice->SetSelection(static_cast<int>(m_Presets.size()));
}

void wxpNumberSelector::SelectNegative()
{
    m_Choice->SetSelection(static_cast<int>(m_Presets.size()) + 1);
}

void wxpNumberSelector::OnValueChange(wxCommandEvent&)
{
    const wxString text = m_Text->GetValue();
    if (SelectValue(text))
        return;

    wxString number;
    if (CanBeNegative() && text.StartsWith("-", &number)) {
        m_Text->ChangeValue(number);
        SelectNegative();
    } else if (!IsNegative()) {
        SelectCustom();
    }
}

void wxpNumberSelector::OnChoiceChange(wxCommandEvent&)
{
    const int selection = m_Choice->GetSelection();
    if (selection >= 0 && selection < std::ssize(m_Presets)) {
        m_Text->ChangeValue(ToWx(std::next(m_Presets.begin(), selection)->first));
        return;
    }

    const String& replacement = IsNegative() ? m_Labels.negativeValue : m_Labels.customValue;
    const String text = FromWx(m_Text->GetValue());
    if ((text.Empty() || m_Presets.contains(text)) && !replacement.Empty())
        m_Text->ChangeValue(ToWx(replacement));
    m_Text->SelectAll();
    m_Text->SetFocus();
}

void wxpNumberSelector::Focus(wxFocusEvent& event)
{
    wxFocusEvent copy(event);
    HandleWindowEvent(copy);
    event.Skip();
}

}
