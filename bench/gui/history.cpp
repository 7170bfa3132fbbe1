#include <wx/frame.h>
#include <wx/listctrl.h>
#include <wx/uiaction.h>
#include <wx/wxplonixframe.h>

#include <plonix/jobhistory.h>
#include <plonixlib/testjobs.h>
#include <support/gui.h>
#include <support/sandbox.h>
#include <zelk/application.h>
#include <zelk/format.h>

#include "charts/historyctrl.h"
#include "farm/jobinfo.h"
#include "farm/joblist.h"
#include "farm/watcher.h"
#include "farm/windows.h"
#include "gui/events.h"

// The longest event while a user works with the history and the charts of a job that has 20,000 units
// of work and 100,000 status records. None should take longer than 100 ms. Needs no display of its
// own: build/farm/bench/history_bench

namespace {

using namespace plonix;
using namespace std::chrono_literals;
using namespace bench;

constexpr int k_Units = 20'000;
constexpr int k_Engines = 500;

/// Four units of five need one run of four records, the others two of them, the first of which fails.
JobHistory MakeHistory(const Job& job)
{
    vector<UID> engines(k_Engines);
    for (UID& engine : engines)
        engine = UID(/*generate=*/true);

    JobHistory history;
    const Time start = Time::CurrentTime() - 24h;
    for (int i = 0; i < k_Units; i++) {
        Time at = start + std::chrono::seconds(i / k_Engines * 1000);
        const UID& engine = engines[i % k_Engines];
        for (int tries = i % 4 == 0 ? 2 : 1; tries > 0; tries--) {
            const UID run(/*generate=*/true);
            const auto append = [&](int status, const char* note) {
                history.Append(job, SFormat("%05d", i), run, engine, {status, at, note});
                at += std::chrono::seconds(60 + i % 97);
            };
            append(JobStatus::Assigned, "");
            append(JobStatus::InProgress, "Started");
            append(JobStatus::Changed, "Rendering the second half");
            if (i < k_Units - 200)
                append(tries > 1 ? JobStatus::Unsuccessful : JobStatus::Complete, "Rendered");
        }
    }
    return history;
}

template <class Window>
Window* Find(wxWindow& parent)
{
    for (wxWindow* const child : parent.GetChildren()) {
        if (auto* const found = dynamic_cast<Window*>(child))
            return found;
        if (auto* const found = Find<Window>(*child))
            return found;
    }
    return nullptr;
}

wxWindow& NewestWindow()
{
    return *wxTopLevelWindows.GetLast()->GetData();
}

void MeasureTree(const std::shared_ptr<JobInfo>& job)
{
    Report("open the history", [&] { OpenJobHistory(job); });
    auto& tree = *Find<HistoryCtrl>(NewestWindow());
    Report("update", [&] {
        JobWatcher::MarkAll();
        JobWatcher::UpdateMarked();
    });
    for (int column = 0; column < 5; column++) {
        Report(SFormat("sort by column %d", column), [&] {
            wxListEvent event(wxEVT_LIST_COL_CLICK, tree.GetId());
            event.m_col = column;
            tree.ProcessWindowEvent(event);
        });
    }
    Report("expand all", [&] { tree.ExpandAll(); });
    Report("scroll", [&] { tree.SetScrollPos(wxVERTICAL, 100'000); });
    NewestWindow().Destroy();
    HandleEvents(100ms);
}

void MeasureChart(const char* name, const std::shared_ptr<JobInfo>& job, ChartKind kind)
{
    Report(name, [&] { OpenJobChart(job, kind); });
    wxWindow& frame = NewestWindow();
    frame.Raise();
    const wxPoint middle = frame.ClientToScreen(wxPoint() + frame.GetClientSize() / 2);
    double longest = 0;
    for (int i = 0; i < 10; i++) {
        wxUIActionSimulator().MouseMove(middle + wxPoint(10 * i, 6 * i));
        longest = std::max(longest, HandleEvents(150ms));
    }
    Report("  move the mouse", longest);
    Report("  update", [&] {
        JobWatcher::MarkAll();
        JobWatcher::UpdateMarked();
    });
    frame.Destroy();
    HandleEvents(100ms);
}

}

int main(int, char** argv)
{
    test::EnterSandbox(argv);
    const test::FakeProgram program;
    test::StartGui(new wxApp);
    const std::shared_ptr<Job> job = test::NewJob();
    JobList::InsertJob(job, /*withStatus=*/true);
    const std::shared_ptr<JobInfo> info = JobList::FindJobInfo(job->ID());
    const HistoryHold hold(info);
    JobHistory history = MakeHistory(*job);
    JobList::SetHistory(job->ID(), history);

    // The first window of a process loads fonts, icons and colors.
    auto* const main = new wxPlonixFrame("Main window");
    main->Show();
    HandleEvents(500ms);

    MeasureTree(info);
    MeasureChart("open the histogram", info, ChartKind::Histogram);
    MeasureChart("open the heat map", info, ChartKind::HeatMap);
    MeasureChart("open the work chart", info, ChartKind::WorkChart);
    zelk::EndProgram(0);
}
