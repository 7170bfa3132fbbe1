#include "settings/optionform.h"

#include <charconv>
#include <limits>

#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/sizer.h>

#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpchoice.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "farm/refresh.h"

namespace plonix {

wxpChoice* NewChoice(wxWindow* parent, const vector<wxString>& entries)
{
    return new wxpChoice(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize,
                         wxArrayString(entries.size(), entries.data()));
}

wxpButton* NewButton(wxWindow* parent, const wxString& label, const wxString& help,
                     std::function<void()> run, std::function<bool()> enabled)
{
    auto* const button = new wxpButton(parent, wxID_ANY, label);
    button->SetToolTip(help);
    button->Bind(wxEVT_BUTTON, [run](wxCommandEvent&) { run(); });
    if (enabled) {
        button->Bind(wxEVT_UPDATE_UI,
                     [enabled](wxUpdateUIEvent& event) { event.Enable(enabled()); });
    }
    return button;
}

wxpTextCtrl* NewNumber(wxWindow* parent, const String& value)
{
    auto* const number = new wxpTextCtrl(parent, wxID_ANY, ToWx(value), wxDefaultPosition,
                                         wxSize(70, -1), wxTE_RICH2);
    UseASCIIDigits(number);
    return number;
}

String ReadText(const wxpTextCtrl* text)
{
    return FromWx(text->GetValue()).Trim();
}

bool NumberRule::Accepts(const String& text) const
{
    const char* const end = text.c_str() + text.Length();
    double number = 0;
    const auto parsed = std::from_chars(text.c_str(), end, number, std::chars_format::fixed);
    return parsed.ec == std::errc() && parsed.ptr == end && (fractions || !text.Contains("."))
        && (zero || number != 0) && number >= lowest && number <= std::numeric_limits<int>::max();
}

// Controls

void WatchedControls::Watch(const wxString& name, Read read, Store store, Accepts accepts)
{
    const String shown = read();
    m_Settings.push_back({name, std::move(read), std::move(store), std::move(accepts), shown});
}

vector<wxString> WatchedControls::GetUnusable() const
{
    vector<wxString> names;
    for (const Setting& setting : m_Settings) {
        const String value = setting.read();
        const bool isUsable = value == setting.shown || !setting.accepts || setting.accepts(value);
        if (!isUsable && (names.empty() || names.back() != setting.name))
            names.push_back(setting.name);
    }
    return names;
}

void WatchedControls::Save() const
{
    for (const Setting& setting : m_Settings) {
        const String value = setting.read();
        if (value != setting.shown && (!setting.accepts || setting.accepts(value)))
            setting.store(value);
    }
}

bool ConfirmUnusable(wxWindow* parent, const vector<wxString>& names)
{
    if (names.empty())
        return true;
    wxString message = _("These settings will keep their values, because the new ones cannot be "
                         "used:")
        + "\n";
    for (const wxString& name : names)
        message += "\n" + name;
    return wxMessageBox(message, wxASCII_STR(wxMessageBoxCaptionStr), wxOK | wxCANCEL, parent)
        == wxOK;
}

bool ConfirmConnected(wxWindow* parent)
{
    if (HasConnection())
        return true;
    wxMessageBox(_("There is no connection to the Master, so nothing has been sent. What you have "
                   "entered stays in this window: try again once the Master is back."),
                 wxASCII_STR(wxMessageBoxCaptionStr), wxOK, parent);
    return false;
}

// The form

OptionForm::OptionForm(wxWindow* parent)
    : m_Parent(parent),
      m_Sizer(new wxFlexGridSizer(/*cols=*/2, /*vgap=*/2, /*hgap=*/5))
{
    m_Sizer->AddGrowableCol(1);
}

void OptionForm::AddLabel(const RowLabel& label)
{
    auto* const text = new wxpStaticText(m_Parent, wxID_ANY, label.text);
    text->SetToolTip(label.help);
    m_Sizer->Add(text, wxSizerFlags().Right().CentreVertical());
}

/// Controls with a tooltip of their own keep it.
void OptionForm::Add(const RowLabel& label, wxSizer* row)
{
    AddLabel(label);
    m_Sizer->Add(row, wxSizerFlags().Expand());
    for (const wxSizerItem* const item : row->GetChildren()) {
        if (item->IsWindow() && item->GetWindow()->GetToolTipText().empty())
            item->GetWindow()->SetToolTip(label.help);
    }
}

void OptionForm::Add(const RowLabel& label, wxWindow* control, Read read, Store store,
                     Accepts accepts)
{
    AddLabel(label);
    control->SetToolTip(label.help);
    m_Sizer->Add(control, wxSizerFlags().Expand());
    Watch(label.text, std::move(read), std::move(store), std::move(accepts));
}

wxpTextCtrl* OptionForm::AddText(const RowLabel& label, const String& value, Store store,
                                 long style, Accepts accepts)
{
    auto* const text =
        new wxpTextCtrl(m_Parent, wxID_ANY, ToWx(value), wxDefaultPosition, wxSize(200, -1), style);
    Add(
        label, text, [text] { return FromWx(text->GetValue()); }, std::move(store),
        std::move(accepts));
    return text;
}

void OptionForm::AddNumber(const RowLabel& label, const String& value, const wxString& unit,
                           NumberRule rule, Store store)
{
    auto* const number = NewNumber(m_Parent, value);
    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(number, wxSizerFlags(1));
    if (!unit.empty()) {
        row->Add(new wxpStaticText(m_Parent, wxID_ANY, unit),
                 wxSizerFlags().CentreVertical().Border(wxLEFT));
    }
    Add(label, row);
    Watch(
        label.text, [number] { return ReadText(number); }, std::move(store),
        [rule](const String& text) { return rule.Accepts(text); });
}

wxpCheckBox* OptionForm::AddCheckBox(const RowLabel& label, bool value, Store store)
{
    auto* const box = new wxpCheckBox(m_Parent, wxID_ANY, "");
    box->SetValue(value);
    Add(label, box, [box] { return String(box->GetValue() ? "1" : "0"); }, std::move(store));
    return box;
}

wxpChoice* OptionForm::AddChoice(const RowLabel& label, const vector<wxString>& entries,
                                 int selected, Store store)
{
    auto* const choice = NewChoice(m_Parent, entries);
    const bool isOffered = selected >= 0 && selected < static_cast<int>(entries.size());
    choice->SetSelection(isOffered ? selected : wxNOT_FOUND);
    Add(
        label, choice, [choice] { return String(std::to_string(choice->GetSelection())); },
        std::move(store));
    return choice;
}

}
