#include "jobs/poolquestion.h"

#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/job.h>
#include <plonix/jobnames.h>
#include <wx/wxpbutton.h>
#include <wx/wxplonixdlg.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>

#include "farm/enginelist.h"
#include "farm/mastersettings.h"
#include "farm/pools.h"
#include "farm/refresh.h"
#include "properties/poolselector.h"

namespace plonix {
namespace {

class PoolDlg : public wxPlonixDlg {
public:
    PoolDlg(wxWindow* parent, const wxString& jobs)
        : wxPlonixDlg(parent, _("No Pool"), /*positionName=*/String(), /*modal=*/true),
          m_Pools(new PoolSelector(this, _("Choose a pool")))
    {
        const wxString message =
            wxString::Format(_("The farm has no pool for %s, so no engine would start the work.\n\n"
                               "Choose another pool, or submit anyway."),
                             jobs);
        auto* const text = NewStatic(message);
        text->Wrap(k_TextWidth);

        auto* const buttons = new wxBoxSizer(wxHORIZONTAL);
        buttons->AddStretchSpacer();
        auto* const submit = new wxpButton(this, wxID_OK, _("Submit to This Pool"));
        submit->SetDefault();
        submit->Disable();
        m_Pools->Bind(wxEVT_COMBOBOX, [this, submit](wxCommandEvent& event) {
            event.Skip();
            submit->Enable(HasChoice());
        });
        auto* const anyway = new wxpButton(this, wxID_IGNORE, _("Submit Anyway"));
        anyway->Bind(wxEVT_BUTTON, [this](wxCommandEvent&) { EndModal(wxID_IGNORE); });
        for (wxpButton* const button :
             {submit, anyway, new wxpButton(this, wxID_CANCEL, _("Cancel"))})
            buttons->Add(button, wxSizerFlags().Border(wxLEFT));

        wxBoxSizer* const sizer = StartControls();
        sizer->Add(text, wxSizerFlags().Expand().Border(wxALL, 20));
        sizer->Add(m_Pools, wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT, 20));
        sizer->Add(buttons, wxSizerFlags().Expand().Border(wxALL, 20));
        m_Pools->SetFocus();
    }

    UID GetPool() const { return m_Pools->GetPool(); }

private:
    static constexpr int k_TextWidth = 450;

    /// False again if the chosen pool was deleted meanwhile.
    bool HasChoice() const { return m_Pools->GetSelection() > 0; }
    bool TransferDataFromWindow() override { return HasChoice(); }

    PoolSelector* m_Pools;
};

wxString Describe(const vector<std::shared_ptr<Job>>& jobs)
{
    if (jobs.size() > 1)
        return wxString::Format(_("%zu of the jobs"), jobs.size());
    return wxString::Format(_("the job \"%s\""), ToWx(jobs.front()->Name()));
}

}

bool HasUsablePool(const UID& pool, const String& included)
{
    if (!HasConnection() || IsRefreshing())
        return true;
    if (!included.Empty() && GetMasterOption("IgnorePoolPriority").Bool())
        return true;
    return pool ? Pools::GetAll().contains(pool) || EngineList::FindEngine(pool) : UseWholeSystem();
}

std::optional<UID> AskForPool(wxWindow* parent, const wxString& jobs)
{
    PoolDlg dialog(parent, jobs);
    switch (dialog.ShowModal()) {
    case wxID_OK: return dialog.GetPool();
    case wxID_IGNORE: return UID::Full;
    default: return std::nullopt;
    }
}

bool ConfirmPools(const list<std::shared_ptr<Job>>& jobs, wxWindow* parent)
{
    vector<std::shared_ptr<Job>> unusable;
    for (const std::shared_ptr<Job>& job : jobs) {
        if (!HasUsablePool(job->Pool(), job->GetParameterString(p_IncludeEngines)))
            unusable.push_back(job);
    }
    if (unusable.empty())
        return true;

    const std::optional<UID> pool = AskForPool(parent, Describe(unusable));
    if (!pool)
        return false;
    for (const std::shared_ptr<Job>& job : unusable) {
        if (*pool != UID::Full)
            job->SetPool(*pool);
    }
    return true;
}

}
