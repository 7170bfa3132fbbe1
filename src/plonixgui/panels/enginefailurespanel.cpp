#include "panels/enginefailurespanel.h"

#include <wx/control.h>
#include <wx/intl.h>
#include <wx/menu.h>
#include <wx/sizer.h>

#include <plonix/dispatchmessages.h>
#include <plonix/enginemessages.h>
#include <plonix/failures.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/messenger.h>
#include <plonix/product.h>
#include <wx/listfilter.h>
#include <wx/wxpstring.h>
#include <wx/wxtextlinectrl.h>
#include <zelk/format.h>

#include "farm/engineinfo.h"
#include "farm/jobinfo.h"
#include "farm/joblist.h"
#include "farm/mastersettings.h"
#include "farm/windows.h"
#include "lists/filterrow.h"

namespace plonix {
namespace {

String StateOf(const Job& job)
{
    if (job.IsFinished())
        return job.IsCanceled() ? " Canceled" : " Finished";
    return job.IsPaused() ? " Paused" : " in queue";
}

String NameOf(const UID& type, const char* missing)
{
    const std::shared_ptr<const Product> product = JobFactory::GetProduct(type);
    return product ? product->Name() : SFormat("%s {%s}", missing, type.ToString().c_str());
}

}

class EngineFailuresPanel::FailureLines : public wxTextLineCtrl {
public:
    explicit FailureLines(wxWindow* parent) : wxTextLineCtrl(parent)
    {
        SetBGColor(ColorName::WindowBGDarker, -10);
        Bind(wxEVT_RIGHT_DOWN, &FailureLines::OnRightClick, this);
    }

    void SetWords(const vector<String>& words) { m_Words = words; }

    /// Keeps the selection and the scroll position if nothing has changed.
    void Show(const EngineInfo* engine)
    {
        const UID id = engine ? engine->ID() : UID::Null;
        const bool sameEngine = std::exchange(m_Engine, id) == id;
        vector<Line> lines = engine ? Describe(*engine) : vector<Line>();
        if (lines == m_Content)
            return;
        const int position = sameEngine ? GetScrollPos(wxVERTICAL) : 0;
        m_Content = std::move(lines);
        Clear();
        for (const Line& line : m_Content)
            Append(line.text);
        SetScrollPos(wxVERTICAL, position);
    }

private:
    struct Line {
        String text;
        UID job{}; ///< Null for headings.
        UID type{};

        bool operator==(const Line&) const = default;
    };

    vector<Line> Describe(const EngineInfo& engine) const
    {
        const auto failures = Failures::AllEngineFailures(engine.ID());
        vector<Line> lines = {
            {(failures.empty() ? "No Failures on " : "Failures on ") + engine.Name()}, {""}};
        for (const auto& [type, items] : failures)
            AddType(lines, type, items);
        return lines;
    }

    void AddType(vector<Line>& lines, const UID& type,
                 const vector<Failures::FailureItem>& items) const
    {
        const std::shared_ptr<const Product> product = JobFactory::GetProduct(type);
        bool any = false;
        for (const Failures::FailureItem& item : items) {
            const std::shared_ptr<Job> job = JobList::GetJobA(item.job);
            vector<String> names;
            if (product)
                names.push_back(product->Name());
            if (job)
                names.push_back(job->Name());
            if (!ListItemPassesFilter(names, m_Words))
                continue;
            if (!std::exchange(any, true))
                lines.push_back({"    * " + NameOf(type, "Missing Type") + " *", UID::Null, type});
            AddJob(lines, job.get(), item, type);
        }
        if (any)
            lines.push_back({""});
    }

    static void AddJob(vector<Line>& lines, const Job* job, const Failures::FailureItem& item,
                       const UID& type)
    {
        const auto add = [&](const String& text) { lines.push_back({text, item.job, type}); };
        const String counts =
            SFormat("%llu (total: %llu) ", item.failures, item.failures + item.resetFailures);
        if (!job)
            return add(counts + "Job removed {" + item.job.ToString() + "}");
        add(counts + job->Name());
        add("      Created " + job->Created().Format("%H:%M %a %d %b")
            + (job->Creator().Empty() ? "" : " by " + job->Creator()) + StateOf(*job));
    }

    void OnRightClick(wxMouseEvent& event)
    {
        if (GetSelectedLine() < 0) {
            OnLeftClick(event);
            OnLeftUp(event);
        }
        const int index = MouseToLine(event.GetY());
        const Line line =
            index >= 0 && index < static_cast<int>(m_Content.size()) ? m_Content[index] : Line();

        enum { k_OpenHistory = 1, k_ResetJob, k_ResetEngine };
        wxMenu menu;
        const std::shared_ptr<JobInfo> job = JobList::FindJobInfo(line.job);
        const auto addTitle = [&menu](const String& text) {
            menu.Append(wxID_ANY, wxControl::EscapeMnemonics(ToWx(text)))->Enable(false);
        };
        if (line.job != UID::Null) {
            addTitle(job ? job->GetJob()->Name() : "Missing Job {" + line.job.ToString() + "}");
            addTitle(NameOf(line.type, "Missing Product"));
            menu.AppendSeparator();
        }
        const bool canReset = !IsRestricted("Reset Failures");
        if (job) {
            menu.Append(k_OpenHistory, _("Open Job History"));
            menu.AppendSeparator();
        }
        if (job && canReset)
            menu.Append(k_ResetJob, _("Reset Job Failure Counts"));
        if (canReset) {
            menu.Append(k_ResetEngine, _("Reset Engine Failure Counts"));
            menu.AppendSeparator();
        }

        const UID engine = m_Engine; // the selection can change while the menu is open
        menu.Bind(wxEVT_MENU, [&job](wxCommandEvent&) { OpenJobHistory(job); }, k_OpenHistory);
        menu.Bind(
            wxEVT_MENU,
            [&line](wxCommandEvent&) { Messenger::Send(ResetJobFailuresMsg::Create(line.job)); },
            k_ResetJob);
        menu.Bind(
            wxEVT_MENU,
            [&engine](wxCommandEvent&) { Messenger::Send(ResetEngineFailuresMsg::Create(engine)); },
            k_ResetEngine);
        HandleContextMenu(menu, /*append=*/true);
    }

    UID m_Engine;
    vector<String> m_Words;
    vector<Line> m_Content;
};

EngineFailuresPanel::EngineFailuresPanel(wxWindow* parent)
    : RecordPanel(parent),
      m_Lines(new FailureLines(this))
{
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(NewFilterRow(this, /*tooltip=*/"",
                            [this](const vector<String>& words) {
                                m_Lines->SetWords(words);
                                m_Lines->Show(Watched().get());
                            }),
               wxSizerFlags().Expand().Border(wxTOP | wxLEFT | wxRIGHT));
    sizer->Add(m_Lines->GetSearchPanel(), wxSizerFlags().Expand());
    sizer->Add(m_Lines, wxSizerFlags(1).Expand().Border());
    SetSizer(sizer);
}

void EngineFailuresPanel::OnUpdate()
{
    m_Lines->Show(Watched().get());
}

}
