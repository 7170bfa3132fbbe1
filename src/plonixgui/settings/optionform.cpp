#include "settings/optionform.h"

#include <wx/sizer.h>

#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpchoice.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

namespace plonix {

wxpChoice* NewChoice(wxWindow* parent, const vector<wxString>& entries)
{
    return new wxpChoice(parent, wxID_ANY, wxDefaultPosition, wxDefaultSize,
                         static_cast<int>(entries.size()), entries.data());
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

OptionForm::OptionForm(wxWindow* parent)
    : m_Parent(parent),
      m_Sizer(new wxFlexGridSizer(/*cols=*/2, /*vgap=*/2, /*hgap=*/5))
{
    m_Sizer->AddGrowableCol(1);
}

void OptionForm::AddLabel(const wxString& label)
{
    m_Sizer->Add(new wxpStaticText(m_Parent, wxID_ANY, label),
                 wxSizerFlags().Right().CentreVertical());
}

void OptionForm::Add(const wxString& label, wxSizer* row)
{
    AddLabel(label);
    m_Sizer->Add(row, wxSizerFlags().Expand());
}

void OptionForm::Add(const wxString& label, wxWindow* control, std::function<String()> read,
                     Store store)
{
    AddLabel(label);
    m_Sizer->Add(control, wxSizerFlags().Expand());
    Watch(std::move(read), std::move(store));
}

void OptionForm::Watch(std::function<String()> read, Store store)
{
    const String shown = read();
    m_Settings.push_back({std::move(read), std::move(store), shown});
}

wxpTextCtrl* OptionForm::AddText(const wxString& label, const String& value, Store store,
                                 long style)
{
    auto* const text =
        new wxpTextCtrl(m_Parent, wxID_ANY, ToWx(value), wxDefaultPosition, wxSize(200, -1), style);
    Add(
        label, text, [text] { return FromWx(text->GetValue()); }, std::move(store));
    return text;
}

wxpCheckBox* OptionForm::AddCheckBox(const wxString& label, bool value, Store store)
{
    auto* const box = new wxpCheckBox(m_Parent, wxID_ANY, "");
    box->SetValue(value);
    Add(
        label, box, [box] { return String(box->GetValue() ? "1" : "0"); }, std::move(store));
    return box;
}

wxpChoice* OptionForm::AddChoice(const wxString& label, const vector<wxString>& entries,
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

void OptionForm::Save() const
{
    for (const Setting& setting : m_Settings) {
        if (const String value = setting.read(); value != setting.shown)
            setting.store(value);
    }
}

}
