#include "panels/infopane.h"

#include <array>

#include <wx/control.h>
#include <wx/intl.h>
#include <wx/sizer.h>
#include <wx/wupdlock.h>

#include <plonix/job.h>
#include <plonix/plonixapp.h>
#include <wx/wxpnotebook.h>
#include <wx/wxpstatictext.h>
#include <wx/wxpstring.h>
#include <zelk/optionsfile.h>

#include "charts/jobgraphdisplay.h"
#include "charts/jobhistorydisplay.h"
#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/jobinfo.h"
#include "farm/joblist.h"
#include "farm/worklist.h"
#include "panels/activeworkpanel.h"
#include "panels/detailspanels.h"
#include "panels/enginefailurespanel.h"
#include "panels/enginehistorypanel.h"
#include "panels/enginestatuspanel.h"
#include "panels/joberrorspanel.h"

namespace plonix {
namespace {

constexpr const char* o_Window = "Window";
constexpr const char* o_Selections = "InfoSelections";

/// The numbers are the positions in "InfoSelections".
enum Kind { k_Nothing, k_Work, k_Job, k_Engine, k_KindCount };

/// The options that keep the arrangement of the tabs for each kind.
constexpr const char* k_PerspectiveKeys[k_KindCount] = {
    nullptr, "InfoPerpective-WORK", "InfoPerpective-JOB", "InfoPerpective-ENGINE"};

}

/// The notebook and all panels. Only the panels of the current kind are pages of the notebook, and
/// only those that are visible read the record.
class InfoPane::Pages {
public:
    explicit Pages(wxWindow* parent) : m_Book(new wxpNotebook(parent))
    {
        ReadSelections();
        CreatePanels();
        Fill();
        m_Book->Bind(wxEVT_AUINOTEBOOK_PAGE_CHANGED, &Pages::OnPageChanged, this);
        m_Book->Bind(wxEVT_AUINOTEBOOK_END_DRAG, [this](wxAuiNotebookEvent& event) {
            event.Skip();
            m_Book->CallAfter([this] { SavePerspective(); });
        });
    }

    wxWindow* GetWindow() const { return m_Book; }

    void Show(Kind kind)
    {
        if (kind == m_Kind)
            return;
        SavePerspective();
        m_Kind = kind;
        Fill();
    }

    /// Shows the records on the visible pages without waiting for the next tick.
    static void Update()
    {
        JobWatcher::UpdateMarked();
        EngineWatcher::UpdateMarked();
    }

    /// On the pages that jobs and units of work have in common.
    void ShowHistory(const std::shared_ptr<JobInfo>& job)
    {
        m_JobErrors->SetJob(job);
        m_JobHistory->AttachJob(job);
        for (JobGraphInfoPanel* const chart : m_JobCharts)
            chart->AttachJob(job);
    }

    // The panels that show a record

    JobDetailsPanel* m_WorkDetails;
    JobDetailsPanel* m_JobDetails;
    JobErrorsPanel* m_JobErrors;
    ActiveWorkPanel* m_JobWork;
    EngineDetailsPanel* m_EngineDetails;
    EngineStatusPanel* m_EngineStatus;
    ActiveWorkPanel* m_EngineWork;
    EngineFailuresPanel* m_EngineFailures;
    EngineHistoryPanel* m_EngineHistory;
    JobHistoryInfoPanel* m_JobHistory;
    std::array<JobGraphInfoPanel*, 3> m_JobCharts;

private:
    struct Page {
        wxString caption;
        InfoPanel* panel;
    };

    void CreatePanels()
    {
        m_WorkDetails = new JobDetailsPanel(m_Book);
        m_JobDetails = new JobDetailsPanel(m_Book);
        m_JobErrors = new JobErrorsPanel(m_Book);
        m_JobWork = new ActiveWorkPanel(m_Book, ListKind::Jobs);
        m_EngineDetails = new EngineDetailsPanel(m_Book);
        m_EngineStatus = new EngineStatusPanel(m_Book);
        m_EngineWork = new ActiveWorkPanel(m_Book, ListKind::Engines);
        m_EngineFailures = new EngineFailuresPanel(m_Book);
        m_EngineHistory = new EngineHistoryPanel(m_Book);
        m_JobHistory = new JobHistoryInfoPanel(m_Book);
        const Page charts[] = {NewChart(ChartKind::Histogram, _("Histogram")),
                               NewChart(ChartKind::HeatMap, _("Heat Map")),
                               NewChart(ChartKind::WorkChart, _("Work Chart"))};

        m_Pages[k_Nothing] = {{_("Nothing Selected"), new InfoPanel(m_Book)}};
        m_Pages[k_Work] = {{_("Work Details"), m_WorkDetails},
                           {_("Job Details"), m_JobDetails},
                           {_("History"), m_JobHistory},
                           {_("Errors"), m_JobErrors},
                           charts[0],
                           charts[1],
                           charts[2]};
        m_Pages[k_Job] = {{_("Details"), m_JobDetails},
                          {_("History"), m_JobHistory},
                          {_("Errors"), m_JobErrors},
                          charts[0],
                          charts[1],
                          charts[2],
                          {_("Active Work"), m_JobWork}};
        m_Pages[k_Engine] = {{_("Details"), m_EngineDetails},
                             {_("Status"), m_EngineStatus},
                             {_("Active Work"), m_EngineWork},
                             {_("Failures"), m_EngineFailures},
                             {_("History"), m_EngineHistory}};
    }

    Page NewChart(ChartKind kind, const wxString& caption)
    {
        auto* const panel = new JobGraphInfoPanel(m_Book, kind);
        m_JobCharts[static_cast<size_t>(kind)] = panel;
        return {caption, panel};
    }

    void Fill()
    {
        const wxWindowUpdateLocker freeze(m_Book);
        m_Filling = true;
        while (m_Book->GetPageCount() > 0) {
            static_cast<InfoPanel*>(m_Book->GetPage(0))->DoHide();
            m_Book->RemovePage(0);
        }
        m_JobWork->ClearSelection();
        m_EngineWork->ClearSelection();

        for (const Page& page : m_Pages[m_Kind]) {
            page.panel->Show();
            m_Book->AddPage(page.panel, page.caption);
        }
        const int selected = m_Selections[m_Kind];
        if (selected >= 0 && selected < static_cast<int>(m_Book->GetPageCount()))
            m_Book->SetSelection(selected);
        if (const char* const key = k_PerspectiveKeys[m_Kind]) {
            m_Book->LoadPerspective(
                ToWx(PlonixApp::GetOptions().GetValue(o_Window, key, String())));
        }
        m_Filling = false;
    }

    void OnPageChanged(wxAuiNotebookEvent& event)
    {
        event.Skip();
        const int selected = event.GetSelection();
        if (m_Filling || selected < 0)
            return;
        Update();
        static_cast<InfoPanel*>(m_Book->GetPage(selected))->Redraw();
        m_Selections[m_Kind] = selected;
        SaveSelections();
    }

    void ReadSelections()
    {
        const vector<String> stored =
            StringToStrings(PlonixApp::GetOptions().GetValue(o_Window, o_Selections, String()));
        for (size_t i = 0; i < std::min(stored.size(), m_Selections.size()); i++)
            m_Selections[i] = stored[i].Int();
    }

    void SaveSelections() const
    {
        vector<String> selections;
        for (const int selection : m_Selections)
            selections.push_back(std::to_string(selection));
        PlonixApp::GetOptions().SetValue(o_Window, o_Selections, JoinStrings(selections, ", "));
    }

    void SavePerspective() const
    {
        if (const char* const key = k_PerspectiveKeys[m_Kind])
            PlonixApp::GetOptions().SetValue(o_Window, key, FromWx(m_Book->SavePerspective()));
    }

    wxpNotebook* m_Book;
    std::array<vector<Page>, k_KindCount> m_Pages;
    std::array<int, k_KindCount> m_Selections{}; // the page that was last open for each kind
    Kind m_Kind = k_Nothing;
    bool m_Filling = false; // page changes are not the user's
};

/// Calls InfoPane::Follow after each change to a record.
template <class Info>
class InfoPane::Follower : public Watcher<Info> {
public:
    explicit Follower(InfoPane& pane) : m_Pane(pane) {}

private:
    void OnUpdate() override
    {
        if (const std::shared_ptr<Info> shown = this->Watched())
            m_Pane.Follow(shown);
    }

    InfoPane& m_Pane;
};

InfoPane::InfoPane(wxWindow* parent)
    : wxpPanel(parent),
      m_Pages(std::make_unique<Pages>(this)),
      m_Title(InfoPanel::NewStatic(this, "", /*bold=*/true)),
      m_Engine(std::make_unique<Follower<EngineInfo>>(*this)),
      m_Job(std::make_unique<Follower<JobInfo>>(*this))
{
    m_Title->Hide();
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(m_Title, wxSizerFlags().Border());
    sizer->Add(m_Pages->GetWindow(), wxSizerFlags(1).Expand());
    SetSizer(sizer);
}

InfoPane::~InfoPane() = default;

void InfoPane::Follow(const std::shared_ptr<EngineInfo>& shown)
{
    const std::shared_ptr<EngineInfo> current = EngineList::FindEngine(shown->ID());
    if (current && current != shown)
        return SetToEngine(current);
    ShowRemoved(!current, shown->Name());
}

void InfoPane::Follow(const std::shared_ptr<JobInfo>& shown)
{
    const std::shared_ptr<JobInfo> current = JobList::FindJobInfo(shown->ID());
    if (current && current != shown)
        return SetToJob(current);
    ShowRemoved(!current, shown->GetJob()->Name());
}

void InfoPane::ShowRemoved(bool removed, const String& name)
{
    if (removed)
        m_Title->SetLabel(wxControl::EscapeMnemonics(_("Removed: ") + ToWx(name)));
    if (m_Title->Show(removed))
        Layout();
}

void InfoPane::SetToNone()
{
    m_Pages->Show(k_Nothing);
    m_Engine->SetTo(nullptr);
    m_Job->SetTo(nullptr);
    ShowRemoved(false, {});
}

void InfoPane::SetToEngine(const std::shared_ptr<EngineInfo>& engine)
{
    const wxWindowUpdateLocker freeze(this);
    m_Pages->Show(k_Engine);
    m_Pages->m_EngineDetails->SetTo(engine);
    m_Pages->m_EngineStatus->SetTo(engine);
    m_Pages->m_EngineFailures->SetTo(engine);
    m_Pages->m_EngineHistory->SetTo(engine);
    m_Pages->m_EngineWork->SetRecord(engine ? engine->ID() : UID::Null);
    m_Engine->SetTo(engine);
    m_Job->SetTo(nullptr);
    m_Pages->Update();
}

void InfoPane::SetToJob(const std::shared_ptr<JobInfo>& job)
{
    const wxWindowUpdateLocker freeze(this);
    m_Pages->Show(k_Job);
    m_Pages->m_JobDetails->SetJob(job, job ? job->GetJob() : nullptr);
    m_Pages->ShowHistory(job);
    m_Pages->m_JobWork->SetRecord(job ? job->ID() : UID::Null);
    m_Engine->SetTo(nullptr);
    m_Job->SetTo(job);
    m_Pages->Update();
}

void InfoPane::SetToWork(const std::shared_ptr<WorkInfo>& work)
{
    const wxWindowUpdateLocker freeze(this);
    const std::shared_ptr<JobInfo> job = work ? work->job : nullptr;
    m_Pages->Show(k_Work);
    m_Engine->SetTo(nullptr);
    m_Job->SetTo(nullptr);
    ShowRemoved(false, {});
    m_Pages->m_WorkDetails->SetJob(job, work ? work->work : nullptr);
    m_Pages->m_JobDetails->SetJob(job, job ? job->GetJob() : nullptr);
    m_Pages->ShowHistory(job);
    m_Pages->Update();
}

}
