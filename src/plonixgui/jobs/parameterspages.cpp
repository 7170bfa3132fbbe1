#include "jobs/parameterspages.h"

#include <algorithm>

#include <wx/intl.h>
#include <wx/msgdlg.h>
#include <wx/sizer.h>
#include <wx/wupdlock.h>

#include <plonix/product.h>
#include <wx/wxpbutton.h>
#include <wx/wxpchoice.h>
#include <wx/wxpgettextfromuser.h>
#include <wx/wxpnotebook.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "jobs/jobvalues.h"
#include "properties/propertygrid.h"

namespace plonix {
namespace {

/// The presets follow an entry that says what the list is for, and an empty one.
constexpr int k_FirstPreset = 2;

wxpButton* NewSmallButton(wxWindow* parent, const wxString& label, const wxString& tip)
{
    auto* const button =
        new wxpButton(parent, wxID_ANY, label, wxDefaultPosition, wxSize(20, 20), wxBU_EXACTFIT);
    button->SetToolTip(tip);
    return button;
}

}

ParametersPage::ParametersPage(wxpNotebook& notebook, size_t position, const UID& product,
                               std::shared_ptr<const Parameter> parameter)
    : wxpPanel(&notebook),
      m_Notebook(notebook),
      m_Parameter(std::move(parameter)),
      m_Presets(product, m_Parameter->GetName())
{
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(CreatePresetRow(), wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT | wxTOP));
    sizer->Add(
        new wxpStaticText(this, wxID_ANY, _("Type additional command line parameters here.")),
        wxSizerFlags().Expand().Border());
    m_Text = new wxpTextCtrl(this, wxID_ANY, "", wxDefaultPosition, wxSize(-1, 75), wxTE_MULTILINE);
    sizer->Add(m_Text, wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT | wxBOTTOM));
    sizer->Add(new wxpStaticText(this, wxID_ANY,
                                 _("Or set up the command line parameters from this list")),
               wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT | wxTOP));
    m_Grid = new PropertyGrid(this, product.ToString() + "|" + m_Parameter->GetName(),
                              PropertyGrid::k_CheckBoxes);
    m_Grid->FillParameters(m_Parameter, ~0u);
    sizer->Add(m_Grid->GetLayout(), wxSizerFlags(1).Expand());
    SetSizer(sizer);

    m_Text->Bind(wxEVT_TEXT, [this](wxCommandEvent&) { OnTextChanged(); });
    Bind(PROPERTY_CHANGED_EVENT, [this](PropertyChangedEvent&) { OnGridChanged(); });

    notebook.InsertPage(position, this, ToWx(m_Parameter->GetNiceName()));
    notebook.SetPageToolTip(position, ToWx(m_Parameter->GetHelp()));
}

wxSizer* ParametersPage::CreatePresetRow()
{
    m_Choice = new wxpChoice(this, wxID_ANY);
    m_Choice->Append(_("Select a preset..."));
    if (!m_Presets.Names().empty())
        m_Choice->Append("");
    for (const String& name : m_Presets.Names())
        m_Choice->Append(ToWx(name));
    auto* const add = NewSmallButton(this, "+", _("Save these parameters as a preset"));
    m_Delete = NewSmallButton(this, "-", _("Delete the selected preset"));
    auto* const clear = NewSmallButton(this, "X", _("Clear all parameters"));
    SelectPreset(0);

    m_Choice->Bind(wxEVT_COMBOBOX, [this](wxCommandEvent&) { OnPresetChosen(); });
    add->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { AddPreset(); });
    m_Delete->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { DeletePreset(); });
    clear->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { SetValue(String()); });

    auto* const row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(m_Choice, wxSizerFlags(1).CentreVertical());
    row->AddSpacer(5);
    row->Add(add, wxSizerFlags().CentreVertical());
    row->Add(m_Delete, wxSizerFlags().CentreVertical());
    row->AddSpacer(15);
    row->Add(clear, wxSizerFlags().CentreVertical());
    return row;
}

const String& ParametersPage::Name() const
{
    return m_Parameter->GetName();
}

void ParametersPage::Commit()
{
    m_Grid->Commit();
}

bool ParametersPage::IsEditing() const
{
    return m_Grid->IsEditing();
}

/// A path that is not UTF-8 keeps its bytes.
String ParametersPage::GetValue() const
{
    const wxString text = m_Text->GetValue();
    return InOneLine(text == ToWx(m_Shown) ? m_Shown : FromWx(text));
}

void ParametersPage::ShowText(const String& value)
{
    m_Shown = value;
    m_Text->ChangeValue(ToWx(value));
}

void ParametersPage::SetValue(const String& value)
{
    ShowText(value);
    OnTextChanged();
}

void ParametersPage::OnTextChanged()
{
    m_Grid->FromParametersString(*m_Parameter, GetValue());
    UpdateTab();
    SelectPreset(0);
}

void ParametersPage::OnGridChanged()
{
    ShowText(m_Grid->ToParametersString(*m_Parameter));
    UpdateTab();
    SelectPreset(0);
}

void ParametersPage::UpdateTab()
{
    m_Notebook.SetPageText(m_Notebook.GetPageIndex(this),
                           ToWx(m_Parameter->GetNiceName()) + (m_Text->IsEmpty() ? "" : " *"));
}

// Presets

void ParametersPage::SelectPreset(int entry)
{
    m_Choice->SetSelection(entry);
    m_Delete->Enable(entry >= k_FirstPreset);
}

void ParametersPage::OnPresetChosen()
{
    const int chosen = m_Choice->GetSelection();
    if (chosen < k_FirstPreset)
        return SelectPreset(0);
    SetValue(m_Presets.Get(chosen - k_FirstPreset));
    SelectPreset(chosen);
}

void ParametersPage::AddPreset()
{
    if (m_Text->IsEmpty()) {
        wxMessageBox(_("Set the additional command line parameters you want to save,\nthen click "
                       "the '+' button to save those parameters as a preset."),
                     wxASCII_STR(wxMessageBoxCaptionStr), wxOK | wxCENTRE, this);
        return;
    }
    const wxString typed =
        wxpGetTextFromUser(_("Please supply a name for the new preset"), _("New Preset"), "", this);
    const String name = FromWx(typed).Trim();
    if (name.Empty())
        return;
    if (!ParameterPresets::IsUsable(name) || m_Choice->GetString(0).IsSameAs(ToWx(name), false)) {
        wxMessageBox(_("A preset cannot have this name:") + "\n" + ToWx(name),
                     wxASCII_STR(wxMessageBoxCaptionStr), wxOK | wxCENTRE, this);
        return;
    }

    if (m_Choice->GetCount() < k_FirstPreset)
        m_Choice->Append("");
    const int entry = static_cast<int>(m_Presets.Store(name, GetValue())) + k_FirstPreset;
    if (entry < static_cast<int>(m_Choice->GetCount()))
        m_Choice->SetString(entry, ToWx(name));
    else
        m_Choice->Append(ToWx(name));
    SelectPreset(entry);
}

void ParametersPage::DeletePreset()
{
    const int entry = m_Choice->GetSelection();
    SelectPreset(0);
    m_Presets.Delete(entry - k_FirstPreset);
    m_Choice->Delete(entry);
    if (m_Presets.Names().empty())
        m_Choice->Delete(1);
}

// All pages

void ParametersPages::ShowProduct(const std::shared_ptr<const Product>& product)
{
    const wxWindowUpdateLocker freeze(&m_Notebook);
    for (ParametersPage* const page : m_Pages)
        m_Notebook.DeletePage(m_Notebook.GetPageIndex(page));
    m_Pages.clear();
    for (size_t i = 0; product && i < product->GetParamCount(); i++) {
        const std::shared_ptr<const Parameter> parameter = product->GetParam(i);
        if (parameter->GetType() == Parameter::Parameters)
            m_Pages.push_back(
                new ParametersPage(m_Notebook, m_Pages.size() + 1, product->GetType(), parameter));
    }
}

void ParametersPages::Commit()
{
    for (ParametersPage* const page : m_Pages)
        page->Commit();
}

void ParametersPages::ToMap(OptionMap& values) const
{
    for (const ParametersPage* const page : m_Pages)
        values[page->Name()] = page->GetValue();
}

ParametersPage* ParametersPages::Find(const String& name) const
{
    const auto found = std::ranges::find_if(
        m_Pages, [&name](const ParametersPage* page) { return page->Name() %= name; });
    return found == m_Pages.end() ? nullptr : *found;
}

}
