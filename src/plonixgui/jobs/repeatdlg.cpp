#include "jobs/repeatdlg.h"

#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/job.h>
#include <wx/openwindows.h>
#include <wx/wxpbutton.h>
#include <wx/wxplistbox.h>
#include <wx/wxpstatictext.h>

#include "farm/windows.h"
#include "jobs/repeatfile.h"

namespace plonix {
namespace {

RepeatDlg* s_Modeless = nullptr;

}

RepeatDlg::RepeatDlg(wxWindow* parent, bool modal)
    : wxPlonixDlg(parent, _("Repeat a Job"), "RepeatDlg", modal)
{
    wxBoxSizer* const sizer = StartControls();
    m_Label = NewStatic("");
    sizer->Add(m_Label, wxSizerFlags().Expand().Border(wxTOP | wxLEFT | wxRIGHT));
    m_List = new wxpListBox(this);
    m_List->SetMinSize(wxSize(450, 250));
    sizer->Add(m_List, wxSizerFlags(1).Expand().Border());

    m_OK = new wxpButton(this, wxID_OK, modal ? _("OK") : _("Repeat"));
    m_OK->SetDefault();
    auto* const cancel = new wxpButton(this, wxID_CANCEL, modal ? _("Cancel") : _("Close"));
    auto* const buttons = new wxBoxSizer(wxHORIZONTAL);
    buttons->Add(m_OK, wxSizerFlags().CentreVertical().Border());
    buttons->Add(cancel, wxSizerFlags().CentreVertical().Border());
    sizer->Add(buttons, wxSizerFlags().Right());

    m_List->Bind(wxEVT_LISTBOX, [this](wxCommandEvent&) { UpdateButton(); });
    m_List->Bind(wxEVT_LISTBOX_DCLICK, [this](wxCommandEvent&) { m_OK->EmulateClick(); });
    Fill();
    CallAfter([this] { m_List->SetFocus(); }); // for the arrow keys
    if (modal)
        return;
    m_OK->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { OnRepeat(); });
    s_Modeless = this;
    Show();
    wxOpenUserWindow(this, "Submit Job");
}

RepeatDlg::~RepeatDlg()
{
    if (s_Modeless == this)
        s_Modeless = nullptr;
}

void RepeatDlg::Fill()
{
    m_List->Clear();
    RepeatFile::Get().FillList(*m_List);
    const auto count = RepeatFile::Get().SectionCount();
    m_Label->SetLabel(wxString::Format(_("Last %u Job%s submitted from this program"), count,
                                       count == 1 ? "" : "s"));
    UpdateButton();
}

void RepeatDlg::UpdateButton()
{
    m_OK->Enable(m_List->GetSingleSelection() >= 0);
}

std::shared_ptr<Job> RepeatDlg::GetJob() const
{
    return RepeatFile::Get().RepeatJob(*m_List, m_List->GetSingleSelection());
}

void RepeatDlg::OnRepeat()
{
    if (const std::shared_ptr<Job> job = GetJob())
        OpenJobCopy(job);
}

void RepeatDlg::Open()
{
    if (s_Modeless)
        s_Modeless->Raise();
    else
        new RepeatDlg(nullptr, /*modal=*/false);
}

void RepeatDlg::UpdateList()
{
    if (s_Modeless)
        s_Modeless->Fill();
}

}
