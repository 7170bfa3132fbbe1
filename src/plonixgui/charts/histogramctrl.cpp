#include "charts/histogramctrl.h"

#include <algorithm>
#include <chrono>
#include <cmath>

#include <wx/dc.h>
#include <wx/intl.h>
#include <wx/menu.h>

#include <plonix/job.h>
#include <plonix/jobhistory.h>
#include <plonix/plonixapp.h>
#include <wx/wxpdrawing.h>
#include <zelk/format.h>
#include <zelk/optionsfile.h>

#include "charts/chartduration.h"

namespace plonix {
namespace {

constexpr const char* o_Scale = "Scale"; // 1 is logarithmic
constexpr double k_LowestTop = 5000; // milliseconds
constexpr int k_RefreshDelay = 100;
constexpr double k_Faded = 0.68;

double Milliseconds(Time time)
{
    return static_cast<double>(time.TotalMilliseconds());
}

}

double GetSample(const WorkHistory& unit, Sample sample)
{
    switch (sample) {
    case Sample::TotalTime: return Milliseconds(unit.TotalTime());
    case Sample::LastRunTime: return Milliseconds(unit.LastRun().RunTime());
    case Sample::Tries: return unit.Tries();
    }
    return 0;
}

double GetLongestSample(const JobHistory& history, Sample sample)
{
    double longest = 1;
    for (const auto& [name, unit] : history)
        longest = std::max(longest, GetSample(unit, sample));
    return longest;
}

// SampleChart

SampleChart::SampleChart(wxWindow* parent, ChartKind kind, const String& section,
                         const char* sampleKey, bool inWindow)
    : GraphCtrlBase(parent, kind, inWindow),
      m_Section(section),
      m_SampleKey(sampleKey)
{
    SetRefreshDelay(k_RefreshDelay);
}

String SampleChart::OptionsSection() const
{
    return m_Section + GetJob()->TypeString();
}

void SampleChart::AttachJob(const std::shared_ptr<JobInfo>& job)
{
    GraphCtrlBase::AttachJob(job);
    ResetScale();
    if (job) {
        const int stored = PlonixApp::GetOptions().GetValue(OptionsSection(), m_SampleKey, 0);
        m_Sample = static_cast<Sample>(std::clamp(stored, 0, 2));
    }
}

template <class Option>
void SampleChart::AppendChoice(wxMenu& menu, const wxString& label, const char* key, Option& option,
                               Option value)
{
    const auto choose = [this, key, &option, value] {
        if (!GetJob()) // the info pane has changed while the menu was open
            return;
        option = value;
        PlonixApp::GetOptions().SetValue(OptionsSection(), key, static_cast<int>(value));
        ResetScale();
        Rebuild();
    };
    wxMenuItem* const item = AppendItem(menu, label, choose, wxITEM_RADIO);
    item->Check(value == option);
    item->Enable(GetJob());
}

void SampleChart::AppendOptions(wxMenu& menu)
{
    AppendChoice(menu, _("Total Time"), m_SampleKey, m_Sample, Sample::TotalTime);
    AppendChoice(menu, _("Last Run Time"), m_SampleKey, m_Sample, Sample::LastRunTime);
    AppendChoice(menu, _("Number of Tries"), m_SampleKey, m_Sample, Sample::Tries);
}

wxColour SampleChart::GetColor(double value, const ColorScale& scale, RunState state) const
{
    return m_Sample == Sample::Tries ? GetTriesColor(value, scale.high, state)
                                     : GetValueColor(value, scale, state);
}

// HistogramCtrl

HistogramCtrl::HistogramCtrl(wxWindow* parent, const String& section, bool inWindow)
    : SampleChart(parent, ChartKind::Histogram, section, "GraphTotalTime", inWindow)
{
}

void HistogramCtrl::AttachJob(const std::shared_ptr<JobInfo>& job)
{
    SampleChart::AttachJob(job);
    if (job)
        m_Logarithmic = PlonixApp::GetOptions().GetValue(OptionsSection(), o_Scale, 0) == 1;
}

void HistogramCtrl::AppendOptions(wxMenu& menu)
{
    SampleChart::AppendOptions(menu);
    menu.AppendSeparator();
    AppendChoice(menu, _("Logarithmic"), o_Scale, m_Logarithmic, true);
    AppendChoice(menu, _("Linear"), o_Scale, m_Logarithmic, false);
}

double HistogramCtrl::Scaled(double value) const
{
    return m_Logarithmic ? std::log(std::max(1.0, value)) : value;
}

/// The scale of times grows in steps, so that the bars of a running job do not change all the time.
void HistogramCtrl::BuildScale(const JobHistory& history)
{
    m_Longest = GetLongestSample(history, GetSampleKind());
    if (GetSampleKind() == Sample::Tries) {
        m_Top = m_Longest;
    } else {
        m_Top = std::max(m_Top, k_LowestTop);
        while (m_Top < m_Longest)
            m_Top *= 1.22;
    }
    m_Colors = {Scaled(Milliseconds(history.ShortestWorkTime())),
                Scaled(Milliseconds(history.AverageWorkTime())), Scaled(m_Top)};
}

void HistogramCtrl::Build(const JobHistory& history, const wxSize& size)
{
    constexpr double k_Narrowest = 2; // pixels

    BuildScale(history);
    m_Bars.clear();
    m_HotBar = nullptr;
    const double step = (size.x - 5) / static_cast<double>(history.size());
    double x = 2;
    for (auto unit = history.begin(); unit != history.end() && x < size.x - 4;) {
        Bar bar{.left = static_cast<int>(x), .right = 0};
        double sum = 0;
        vector<String> texts;
        for (const double start = x; unit != history.end() && x < start + k_Narrowest; ++unit) {
            const auto& [name, runs] = *unit;
            bar.units.push_back(name);
            bar.state = std::max(bar.state, GetRunState(*GetJob(), runs.LastRun().LastStatus()));
            sum += GetSample(runs, GetSampleKind());
            AddTexts(texts, name, runs, ShowsLastRun());
            x += step;
        }
        bar.right = static_cast<int>(x);
        bar.value = Scaled(sum / static_cast<double>(bar.units.size()));
        bar.passes = PassesFilter(texts);
        bar.top = size.y - HeightOf(bar.value, size.y - 4);
        m_Bars.push_back(std::move(bar));
    }
}

int HistogramCtrl::HeightOf(double value, int height) const
{
    const double top = Scaled(m_Top);
    return top > 0 ? static_cast<int>(std::clamp(value / top, 0.0, 1.0) * height) : 0;
}

void HistogramCtrl::Draw(wxDC& dc, const JobHistory& history, const wxSize& size)
{
    m_HotBar = nullptr;
    for (const Bar& bar : m_Bars)
        DrawBar(dc, bar, size);
    DrawOutlines(dc, size.y);
    DrawLimits(dc, history, size);
    if (!m_HotBar)
        return;

    String tip = GetJob()->Name() + ":";
    for (const String& unit : m_HotBar->units) {
        if (const auto runs = history[unit]; runs != history.end())
            tip += DescribeRuns(unit, runs->second, ShowsLastRun());
    }
    DrawTip(dc, tip, size);
}

void HistogramCtrl::DrawBar(wxDC& dc, const Bar& bar, const wxSize& size)
{
    const int width = bar.right - bar.left;
    const wxRect filled(bar.left, bar.top, width, size.y - bar.top);
    const bool barIsHot = IsHot(filled);
    const bool columnIsHot = barIsHot || IsHot(wxRect(bar.left, 0, width, bar.top));
    wxColour color = GetColor(bar.value, m_Colors, bar.state);
    if (barIsHot) {
        m_HotBar = &bar;
        color = Highlight(color);
    }

    dc.SetPen(*wxTRANSPARENT_PEN);
    const wxColour back = columnIsHot ? k_GraphEmpty : k_GraphBackground;
    if (!bar.passes)
        color = Blend(color, k_GraphBackground, k_Faded);
    if (columnIsHot || !bar.passes) {
        dc.SetBrush(bar.passes ? back : Brighten(back, -18));
        dc.DrawRectangle(bar.left, 0, width, size.y);
    }
    dc.SetBrush(color);
    dc.DrawRectangle(filled);
}

void HistogramCtrl::DrawOutlines(wxDC& dc, int height) const
{
    constexpr int k_GridDistance = 10;

    dc.SetPen(ThinPen(wxColour(0, 32, 132)));
    int next = 2;
    for (const Bar& bar : m_Bars) {
        if (bar.left < next)
            continue;
        dc.DrawLine(bar.left, bar.top + 2, bar.left, height);
        next = bar.left + k_GridDistance;
    }
    dc.SetPen(*wxBLACK_PEN);
    const Bar* previous = nullptr;
    for (const Bar& bar : m_Bars) {
        dc.DrawLine(bar.left, bar.top, bar.right, bar.top);
        if (previous) {
            dc.DrawLine(bar.left, std::min(previous->top, bar.top), bar.left,
                        std::max(previous->top, bar.top) + 1);
        }
        previous = &bar;
    }
}

/// Draws lines at the longest, the average and the shortest time, and labels that do not overlap.
void HistogramCtrl::DrawLimits(wxDC& dc, const JobHistory& history, const wxSize& size) const
{
    const int lineHeight = dc.GetCharHeight() + 2;
    if (GetSampleKind() == Sample::Tries) {
        DrawLabel(dc, SFormat("Most Tries: %.0f", m_Longest), lineHeight);
        return;
    }

    struct Limit {
        double time;
        wxColour color;
        wxPenStyle style;
    };
    const wxColour grey(140, 140, 140);
    const double shortest =
        Milliseconds(history.ShortestFinished().Empty() ? history.ShortestWorkTime()
                                                        : history.ShortestFinishedTime());
    const Limit limits[] = {
        {m_Longest, grey, wxPENSTYLE_DOT},
        {Milliseconds(history.AverageWorkTime()), wxColour(245, 165, 35), wxPENSTYLE_SHORT_DASH},
        {shortest, grey, wxPENSTYLE_DOT}};
    int next = lineHeight;
    int below = static_cast<int>(std::size(limits)); // labels that still need space
    for (const Limit& limit : limits) {
        const int y = size.y - HeightOf(Scaled(limit.time), size.y - 4);
        if (limit.time > 0) {
            // The darker line keeps the other visible on light bars.
            dc.SetPen(wxPen(limit.color, 1, limit.style));
            dc.DrawLine(2, y, size.x - 1, y);
            dc.SetPen(wxPen(Blend(*wxBLACK, limit.color, 0.65), 1, limit.style));
            dc.DrawLine(2, y + 1, size.x - 1, y + 1);
        }
        const int label = std::min(std::max(y + 2, next), size.y - below-- * lineHeight - 4);
        DrawLabel(dc, FormatShortDuration(limit.time), label);
        next = label + lineHeight;
    }
}

}
