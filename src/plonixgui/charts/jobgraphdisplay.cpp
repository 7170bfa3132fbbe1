#include "charts/jobgraphdisplay.h"

#include <wx/intl.h>
#include <wx/sizer.h>

#include <plonix/job.h>
#include <wx/openwindows.h>
#include <wx/windowhelpers.h>
#include <wx/wxplonixframe.h>
#include <wx/wxpstring.h>

#include "charts/heatmapctrl.h"
#include "charts/histogramctrl.h"
#include "charts/workchartctrl.h"
#include "lists/filterrow.h"

namespace plonix {
namespace {

constexpr const char* o_JobGraphDlg = "JobGraphDlg";

GraphCtrlBase* NewChart(wxWindow* parent, ChartKind kind, bool inWindow)
{
    const String section = inWindow ? "GraphDlg-" : "GraphInfo-";
    switch (kind) {
    case ChartKind::Histogram: return new HistogramCtrl(parent, section, inWindow);
    case ChartKind::HeatMap: return new HeatMapCtrl(parent, section, inWindow);
    case ChartKind::WorkChart: break;
    }
    return new WorkChartCtrl(parent, inWindow);
}

}

JobGraphDisplay::JobGraphDisplay(wxWindow* parent, ChartKind kind, bool inWindow)
    : wxpPanel(parent),
      m_Chart(NewChart(this, kind, inWindow))
{
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(NewFilterRow(this, /*tooltip=*/"",
                            [this](const vector<String>& words) { m_Chart->SetFilter(words); }),
               wxSizerFlags().Expand().Border(wxLEFT | wxRIGHT | wxTOP));
    sizer->Add(m_Chart, wxSizerFlags(1).Expand().Border());
    SetSizer(sizer);
}

void JobGraphDisplay::AttachJob(const std::shared_ptr<JobInfo>& job)
{
    if (!SetTo(job))
        return;
    m_History = HistoryHold(); // until the new job's history is looked at
    m_Chart->AttachJob(job);
}

void JobGraphDisplay::OnUpdate()
{
    m_History.MoveTo(Watched());
    m_Chart->Rebuild();
}

/// The bars of running work get longer.
void JobGraphDisplay::OnTimer()
{
    if (Watched() && Watched()->History().ActiveWork() && IsShownOnScreen())
        m_Chart->Rebuild();
}

JobGraphInfoPanel::JobGraphInfoPanel(wxWindow* parent, ChartKind kind)
    : InfoPanel(parent),
      m_Display(new JobGraphDisplay(this, kind, /*inWindow=*/false))
{
    auto* const sizer = new wxBoxSizer(wxVERTICAL);
    sizer->Add(m_Display, wxSizerFlags(1).Expand());
    SetSizer(sizer);
}

void JobGraphInfoPanel::DoHide()
{
    InfoPanel::DoHide();
    AttachJob(nullptr);
}

void OpenJobChart(const std::shared_ptr<JobInfo>& job, ChartKind kind)
{
    auto* const frame = new wxPlonixFrame(
        "Job Graph - " + ToWx(job->GetJob()->Name() + " (" + job->GetJob()->TypeString() + ")"),
        wxDefaultPosition, wxSize(700, 550));
    auto* const display = new JobGraphDisplay(frame, kind, /*inWindow=*/true);
    display->AttachJob(job);
    wxKeepWindowPos(frame, o_JobGraphDlg);
    frame->Show();
    wxOpenUserWindow(frame, "Job Graph");
}

}
