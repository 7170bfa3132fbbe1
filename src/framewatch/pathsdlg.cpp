#include "pathsdlg.h"

#include <wx/sizer.h>

#include <plonix/plonixapp.h>
#include <wx/filedialogs.h>
#include <wx/wxpbutton.h>
#include <wx/wxpcheckbox.h>
#include <wx/wxplistbox.h>
#include <wx/wxpstring.h>
#include <wx/wxptextctrl.h>

#include "imageformats.h"

namespace plonix {
namespace {

constexpr int k_Gap = 5;
constexpr int k_PathWidth = 450;
constexpr const char* o_Options = "Options";
constexpr const char* o_GuessFrames = "GuessFrames";

wxArrayString ToWx(const vector<Path>& paths)
{
    wxArrayString texts;
    for (const Path& path : paths)
        texts.Add(plonix::ToWx(path));
    return texts;
}

}

PathsDlg::PathsDlg(wxWindow* parent, const vector<Path>& paths)
    : wxPlonixDlg(parent, _("Edit Image Formats"), "EditImageFormats", /*modal=*/true)
{
    m_Paths = new wxpListBox(this, wxID_ANY, ToWx(paths), wxLB_SINGLE);
    m_Paths->SetMinSize(wxSize(k_PathWidth, 150));
    m_Paths->Bind(wxEVT_LISTBOX, [this](wxCommandEvent&) { SelectionChanged(); });

    auto* buttons = new wxBoxSizer(wxVERTICAL);
    const auto addButton = [&](const wxString& label, void (PathsDlg::*handler)()) {
        auto* button = new wxpButton(this, wxID_ANY, label);
        button->Bind(wxEVT_BUTTON, [this, handler](wxCommandEvent&) { (this->*handler)(); });
        buttons->Add(button, wxSizerFlags().Expand().Border(wxBOTTOM, k_Gap));
        return button;
    };
    addButton(_("Add"), &PathsDlg::OnAdd);
    m_Edit = addButton(_("Edit"), &PathsDlg::OnEdit);
    m_Remove = addButton(_("Remove"), &PathsDlg::OnRemove);

    auto* row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(m_Paths, wxSizerFlags(1).Expand().Border(wxLEFT | wxRIGHT, k_Gap));
    row->Add(buttons, wxSizerFlags().Border(wxRIGHT, k_Gap));

    wxBoxSizer* sizer = StartControls();
    sizer->AddSpacer(k_Gap);
    sizer->Add(row, wxSizerFlags(1).Expand());
    AddButtons(sizer);
    sizer->SetSizeHints(this);
    SelectionChanged();
}

vector<Path> PathsDlg::GetPaths() const
{
    vector<Path> paths;
    for (const wxString& path : m_Paths->GetStrings())
        paths.push_back(FromWx(path));
    return paths;
}

void PathsDlg::SelectionChanged()
{
    const bool isSelected = m_Paths->GetSingleSelection() >= 0;
    m_Edit->Enable(isSelected);
    m_Remove->Enable(isSelected);
}

void PathsDlg::OnAdd()
{
    EditPathDlg dialog(this, wxString());
    if (dialog.ShowModal() == wxID_OK)
        m_Paths->Append(dialog.GetPath());
}

void PathsDlg::OnEdit()
{
    EditPathDlg dialog(this, m_Paths->GetStringSelection());
    if (dialog.ShowModal() == wxID_OK)
        m_Paths->SetString(m_Paths->GetSingleSelection(), dialog.GetPath());
}

void PathsDlg::OnRemove()
{
    m_Paths->Delete(m_Paths->GetSingleSelection());
    SelectionChanged();
}

EditPathDlg::EditPathDlg(wxWindow* parent, const wxString& path)
    : wxPlonixDlg(parent, _("Edit Image Format"), "EditImageFormat", /*modal=*/true)
{
    m_Path = new wxpTextCtrl(this, wxID_ANY, path, wxDefaultPosition, wxSize(k_PathWidth, -1));
    auto* browse = new wxpButton(this, wxID_ANY, _("Browse..."));
    browse->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { OnBrowse(); });
    m_GuessFrames = new wxpCheckBox(this, wxID_ANY, _("Guess Frames"));
    m_GuessFrames->SetValue(PlonixApp::GetOptions().GetValue(o_Options, o_GuessFrames, true));
    m_GuessFrames->Bind(wxEVT_CHECKBOX, [this](wxCommandEvent&) { OnCheckGuess(); });

    auto* row = new wxBoxSizer(wxHORIZONTAL);
    row->Add(browse, wxSizerFlags().CenterVertical());
    row->AddSpacer(k_Gap);
    row->Add(m_GuessFrames, wxSizerFlags().CenterVertical());
    row->AddSpacer(2 * k_Gap);
    AddButtons(row);

    wxBoxSizer* sizer = StartControls();
    sizer->Add(m_Path, wxSizerFlags(1).Expand().Border(wxALL, k_Gap));
    sizer->Add(row, wxSizerFlags().Expand().Border(wxALL, k_Gap));
    sizer->SetSizeHints(this);
}

wxString EditPathDlg::GetPath() const
{
    return m_Path->GetValue();
}

void EditPathDlg::OnBrowse()
{
    const Path file = AskForFile(this, FilePurpose::Open);
    if (!file.Empty())
        m_Path->SetValue(plonix::ToWx(m_GuessFrames->GetValue() ? GuessImageFormat(file) : file));
}

void EditPathDlg::OnCheckGuess()
{
    PlonixApp::GetOptions().SetValue(o_Options, o_GuessFrames, m_GuessFrames->GetValue());
}

}
