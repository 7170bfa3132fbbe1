#include "jobs/replacedlg.h"

#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/plonixapp.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxpcombobox.h>
#include <wx/wxplistbox.h>
#include <wx/wxppanel.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <zelk/optionsfile.h>

#include "jobs/storeditems.h"

namespace plonix {
namespace {

constexpr const char* o_Replace = "Replace";
constexpr const char* o_SearchFor = "SearchFor";
constexpr const char* o_ReplaceWith = "ReplaceWith";
constexpr const char* o_CaseSensitive = "CaseSensitive";
constexpr const char* o_History = "History";
constexpr const char* k_Arrow = " -> "; // between the two strings of a history entry
constexpr size_t k_MaxItems = 20;

vector<String> ReadItems(const char* option)
{
    return SplitItems(PlonixApp::GetOptions().GetValue(o_Replace, option, String()));
}

void Remember(const char* option, const String& latest)
{
    vector<String> items = ReadItems(option);
    RememberItem(items, latest, k_MaxItems);
    PlonixApp::GetOptions().SetValue(o_Replace, option, JoinItems(items));
}

}

ReplaceDlg::ReplaceDlg(wxWindow* parent)
    : wxPlonixDlg(parent, _("Search and Replace"), "Replace", /*modal=*/true)
{
    const wxSizerFlags below = wxSizerFlags().Expand().Border(wxTOP | wxLEFT | wxRIGHT);
    wxBoxSizer* const sizer = StartControls();
    m_Search = AddBox(*sizer, _("Search for"), o_SearchFor);
    m_Replacement = AddBox(*sizer, _("Replace with"), o_ReplaceWith);
    m_CaseSensitive = new wxpCheckBox(this, wxID_ANY, _("Case Sensitive"));
    m_CaseSensitive->SetValue(PlonixApp::GetOptions().GetValue(o_Replace, o_CaseSensitive, true));
    sizer->Add(m_CaseSensitive, below);
    sizer->Add(NewLine(), below);

    sizer->Add(NewStatic(_("History")), below);
    m_History = new wxpListBox(this, wxID_ANY, {}, wxLB_SINGLE);
    m_History->SetMinSize(wxSize(400, 150));
    for (const String& item : ReadItems(o_History))
        m_History->Append(ToWx(item));
    sizer->Add(m_History, wxSizerFlags(1).Expand().Border());
    AddButtons(sizer);

    m_History->Bind(wxEVT_LISTBOX, [this](wxCommandEvent&) { OnSelected(); });
    m_History->Bind(wxEVT_LISTBOX_DCLICK, [this](wxCommandEvent&) {
        if (auto* const ok = dynamic_cast<wxpButton*>(FindWindow(wxID_OK)))
            ok->EmulateClick();
    });
}

wxpComboBox* ReplaceDlg::AddBox(wxSizer& sizer, const wxString& label, const char* option)
{
    sizer.Add(NewStatic(label), wxSizerFlags().Border(wxTOP | wxLEFT | wxRIGHT));
    auto* const box = new wxpComboBox(this, wxID_ANY);
    for (const String& item : ReadItems(option))
        box->Append(ToWx(item));
    sizer.Add(box, wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT));
    return box;
}

void ReplaceDlg::OnSelected()
{
    const wxString item = m_History->GetStringSelection();
    if (item.empty())
        return;
    const size_t arrow = item.find(k_Arrow);
    m_Search->SetValue(item.substr(0, arrow));
    m_Replacement->SetValue(arrow == wxString::npos ? item : item.substr(arrow + strlen(k_Arrow)));
}

String ReplaceDlg::SearchText() const
{
    return FromWx(m_Search->GetValue());
}

String ReplaceDlg::Replacement() const
{
    return FromWx(m_Replacement->GetValue());
}

bool ReplaceDlg::IsCaseSensitive() const
{
    return m_CaseSensitive->GetValue();
}

bool ReplaceDlg::TransferDataFromWindow()
{
    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    Remember(o_SearchFor, SearchText());
    Remember(o_ReplaceWith, Replacement());
    Remember(o_History, SearchText() + k_Arrow + Replacement());
    options.SetValue(o_Replace, o_CaseSensitive, IsCaseSensitive());
    return true;
}

}
