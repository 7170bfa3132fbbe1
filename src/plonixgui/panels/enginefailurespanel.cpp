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
#include "farm/windows.h"
#include "panels/filterrow.h"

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

    void Show(const EngineInfo* engine)
    {
        Clear();
        m_Jobs.clear();
        m_Engine = engine ? engine->ID() : UID::Null;
        if (!engine)
            return;

        const auto failures = Failures::AllEngineFailures(m_Engine);
        AddLine((failures.empty() ? "No " : "") + String(" Failures on ") + engine->Name());
        AddLine("");
        for (const auto& [type, items] : failures)
            AddType(type, items);
    }

private:
    struct LineJob {
        UID job;
        UID type;
    };

    void AddLine(const String& text, const LineJob& job = {})
    {
        Append(text);
        m_Jobs.push_back(job);
    }

    void AddType(const UID& type, const vector<Failures::FailureItem>& items)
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
                AddLine("    * " + NameOf(type, "Missing Type") + " *", {UID::Null, type});
            AddJob(job.get(), item, type);
        }
        if (any)
            AddLine("");
    }

    void AddJob(const Job* job, const Failures::FailureItem& item, const UID& type)
    {
        const LineJob line{item.job, type};
        const String counts =
            SFormat("%llu (total: %llu) ", item.failures, item.failures + item.resetFailures);
        if (!job)
            return AddLine(counts + "Job removed {" + item.job.ToString() + "}", line);
        AddLine(counts + job->Name(), line);
        AddLine("      Created " + job->Created().Format("%H:%M %a %d %b") + " by " + job->Creator()
                    + StateOf(*job),
                line);
    }

    void OnRightClick(wxMouseEvent& event)
    {
        if (GetSelectedLine() < 0) {
            OnLeftClick(event);
            OnLeftUp(event);
        }
        const int index = MouseToLine(event.GetY());
        const LineJob line =
            index >= 0 && index < static_cast<int>(m_Jobs.size()) ? m_Jobs[index] : LineJob();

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
        if (job) {
            menu.Append(k_OpenHistory, _("Open Job History"));
            menu.AppendSeparator();
            menu.Append(k_ResetJob, _("Reset Job Failure Counts"));
        }
        menu.Append(k_ResetEngine, _("Reset Engine Failure Counts"));
        menu.AppendSeparator();

        const UID engine = m_Engine; // the selection can change while the menu is open
        menu.Bind(
            wxEVT_MENU, [&job](wxCommandEvent&) { OpenJobHistory(job); }, k_OpenHistory);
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
    vector<LineJob> m_Jobs; // one for each line
};

EngineFailuresPanel::EngineFailuresPanel(wxWindow* parent)
    : InfoPanel(parent),
      m_Lines(new FailureLines(this))
{
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(NewFilterRow(this, /*tooltip=*/"",
                            [this](const vector<String>& words) {
                                m_Lines->SetWords(words);
                                m_Lines->Show(Watched().get());
                            }),
               wxSizerFlags().Expand().Border(wxTOP | wxLEFT | wxRIGHT));
    sizer->Add(m_Lines, wxSizerFlags(1).Expand().Border());
    SetSizer(sizer);
}

void EngineFailuresPanel::DoHide()
{
    SetTo(nullptr);
    InfoPanel::DoHide();
}

void EngineFailuresPanel::OnUpdate()
{
    m_Lines->Show(Watched().get());
}

}
