#include "charts/workchartctrl.h"

#include <algorithm>

#include <wx/dc.h>

#include <plonix/job.h>
#include <plonix/jobhistory.h>
#include <wx/wxpdrawing.h>
#include <zelk/format.h>

#include "charts/chartduration.h"
#include "farm/enginelist.h"

namespace plonix {
namespace {

constexpr int k_LabelWidth = 25;
constexpr int k_SummaryWidth = 19;
constexpr int k_HighestLane = 250;
constexpr int k_NarrowestBar = 4;
constexpr int k_ActivityMargin = 6;
constexpr double k_Faded = 0.68;

}

WorkChartCtrl::WorkChartCtrl(wxWindow* parent, bool inWindow)
    : GraphCtrlBase(parent, ChartKind::WorkChart, inWindow)
{
}

void WorkChartCtrl::Build(const JobHistory& history, const wxSize& size)
{
    m_Timeline = GetWorkTimeline(*GetJob(), history, Time::CurrentTime(), GetEngineName);
    const auto milliseconds = [](Time time) {
        return static_cast<double>(time.TotalMilliseconds());
    };
    m_Colors = {milliseconds(history.ShortestWorkTime()), milliseconds(history.AverageWorkTime()),
                milliseconds(history.LongestFinished().Empty() ? history.LongestWorkTime()
                                                               : history.LongestFinishedTime())};
    m_Size = size;
    m_RowsHeight = size.y * 9 / 10;
    const int width = std::max(1, size.x - k_LabelWidth);
    const int64 span = (m_Timeline.end - m_Timeline.start).TotalMilliseconds();
    m_TimePerPixel = std::max<int64>(1, (span + width - 1) / width);
}

int WorkChartCtrl::TimeToX(Time time) const
{
    return k_LabelWidth
        + static_cast<int>((time - m_Timeline.start).TotalMilliseconds() / m_TimePerPixel);
}

int WorkChartCtrl::LaneToY(int lane) const
{
    const int height = std::min(m_RowsHeight, m_Timeline.laneCount * k_HighestLane);
    return static_cast<int>(static_cast<int64>(lane) * height / m_Timeline.laneCount);
}

void WorkChartCtrl::Draw(wxDC& dc, const JobHistory& history, const wxSize& size)
{
    dc.SetPen(*wxTRANSPARENT_PEN);
    dc.SetBrush(k_GraphEmpty);
    dc.DrawRectangle(0, 0, k_LabelWidth, size.y);
    if (m_Timeline.laneCount == 0)
        return;

    m_Tip.Clear();
    m_HotBand = wxRect();
    m_HotBars.clear();
    int lane = 0;
    for (const WorkTimeline::Engine& engine : m_Timeline.engines) {
        DrawEngine(dc, history, engine, lane);
        lane += static_cast<int>(engine.lanes.size());
    }
    DrawActivity(dc, history);

    if (!m_HotBand.IsEmpty()) {
        constexpr int k_Alpha = 100;
        DrawShade(dc, wxRect(0, 0, size.x, m_HotBand.y), k_Alpha);
        DrawShade(dc,
                  wxRect(0, m_HotBand.GetBottom() + 1, size.x, size.y - m_HotBand.GetBottom() - 1),
                  k_Alpha);
    }
    for (const HotBar& bar : m_HotBars) {
        dc.SetPen(wxPen(k_GraphBackground, 2));
        dc.SetBrush(Highlight(bar.color));
        dc.DrawRectangle(wxRect(bar.area).Inflate(5));
    }
    if (!m_Tip.Empty())
        DrawTip(dc, m_Tip, size);
}

void WorkChartCtrl::DrawEngine(wxDC& dc, const JobHistory& history,
                               const WorkTimeline::Engine& engine, int firstLane)
{
    const int lanes = static_cast<int>(engine.lanes.size());
    const int top = LaneToY(firstLane);
    const wxRect band(0, top, m_Size.x, std::max(1, LaneToY(firstLane + lanes) - top));
    const wxRect row(k_LabelWidth, band.y, band.width - k_LabelWidth, band.height);
    const bool striped = (&engine - m_Timeline.engines.data()) % 2 != 0;
    dc.SetPen(*wxTRANSPARENT_PEN);
    if (IsUnderMouse(band)) {
        m_Tip += (m_Tip.Empty() ? "" : "\n") + engine.name; // engines can share a line of pixels
        m_HotBand = band;
        SetHotEngine(engine.id);
        const wxColour color = Brighten(k_GraphBackground, striped ? 31 : 25);
        DrawGradedRectangle(dc, row, color, Blend(color, k_GraphOrange, 0.2), 1.8F,
                            GradedEdges::Both);
    } else if (striped) {
        dc.SetBrush(Brighten(k_GraphBackground, 6));
        dc.DrawRectangle(row);
    }

    DrawSummary(dc, engine, wxRect(0, band.y, k_LabelWidth, band.height));
    for (int i = 0; i < lanes; i++) {
        const int y = LaneToY(firstLane + i);
        DrawLane(dc, history, engine, engine.lanes[i], y,
                 std::max(1, LaneToY(firstLane + i + 1) - y));
    }
}

/// Stacks the shares of finished, active, canceled and failed work.
void WorkChartCtrl::DrawSummary(wxDC& dc, const WorkTimeline::Engine& engine, const wxRect& area)
{
    struct Part {
        RunState state;
        const char* label;
        const wxColour& color;
    };
    static const Part parts[] = {{RunState::Finished, "Finished", k_GraphBlue},
                                 {RunState::Active, "Active", k_GraphGreen},
                                 {RunState::Canceled, "Canceled", k_GraphOrange},
                                 {RunState::Failed, "Failed", k_GraphRed}};

    int64 total = 0;
    for (const auto& [state, time] : engine.times)
        total += time.TotalMilliseconds();
    if (total == 0)
        return;

    const bool hot = IsHot(area);
    dc.SetPen(*wxTRANSPARENT_PEN);
    int bottom = area.GetBottom();
    for (const Part& part : parts) {
        const auto found = engine.times.find(part.state);
        const Time time = found == engine.times.end() ? Time() : found->second;
        const int64 share = time.TotalMilliseconds();
        const int height = static_cast<int>(area.height * share / total);
        if (share > 0) {
            dc.SetBrush(Brighten(part.color, hot ? 75 : 0));
            dc.DrawRectangle(0, bottom - std::max(1, height) + 1, k_SummaryWidth,
                             std::max(1, height));
        }
        bottom -= height;
        if (hot) {
            m_Tip += String("\n") + part.label + ":\t" + FormatDuration(time)
                + SFormat("\t%lld%%", static_cast<long long>(100 * share / total));
        }
    }
}

void WorkChartCtrl::DrawLane(wxDC& dc, const JobHistory& history,
                             const WorkTimeline::Engine& engine, const WorkTimeline::Lane& lane,
                             int y, int height)
{
    constexpr int k_OutlinedHeight = 5;
    dc.SetPen(height >= k_OutlinedHeight ? ThinPen(k_GraphBackground) : *wxTRANSPARENT_PEN);
    for (const WorkTimeline::Bar& bar : lane) {
        const int x = TimeToX(bar.start);
        const wxRect area(x, y, std::max(k_NarrowestBar, TimeToX(bar.finish) - x), height);
        const double duration = static_cast<double>((bar.finish - bar.start).TotalMilliseconds());
        wxColour color = GetValueColor(duration, m_Colors, bar.state);
        const bool hot = IsHot(area);
        if (hot || !Filter().empty()) {
            const WorkRun& run = history.FindWork(bar.run);
            if (hot) {
                AddNote(bar.unit, run);
                m_HotBars.push_back({area, color});
                m_Tip += "\n" + GetJob()->Name() + ": " + bar.unit + "\nStarted:\t"
                    + bar.start.Format(k_DateTimeNoMS) + "\nRun Time:\t"
                    + FormatDuration(bar.finish - bar.start) + "\nNote:\t"
                    + WrapNote(run.LastNote());
            }
            if (!PassesFilter({bar.unit, run.LastNote(), engine.name}))
                color = Blend(color, k_GraphBackground, k_Faded);
        }
        dc.SetBrush(color);
        dc.DrawRectangle(area);
    }
}

void WorkChartCtrl::DrawActivity(wxDC& dc, const JobHistory& history)
{
    const int top = m_RowsHeight + k_ActivityMargin;
    const int bottom = m_Size.y - k_ActivityMargin;
    const int height = bottom - top;
    if (height < 1)
        return;
    dc.SetPen(*wxTRANSPARENT_PEN);
    dc.SetBrush(k_GraphEmpty);
    dc.DrawRectangle(0, m_RowsHeight, m_Size.x, m_Size.y - m_RowsHeight);
    dc.SetBrush(k_GraphBackground);
    dc.DrawRectangle(k_LabelWidth, top, m_Size.x - k_LabelWidth, height);

    const double most = m_Timeline.mostActive;
    unsigned active = 0;
    int x = k_LabelWidth;
    int y = bottom;
    const auto& steps = m_Timeline.activity;
    for (auto step = steps.begin(); step != steps.end();) {
        const int next = TimeToX(step->at);
        const int width = std::max(1, next - x);
        wxColour color = GetValueColor(active, {0, most / 2, most}, RunState::Finished);
        const wxRect column(x, top, width, height);
        dc.SetPen(*wxTRANSPARENT_PEN);
        if (IsHot(column)) {
            dc.SetBrush(Brighten(k_GraphBackground, 25));
            dc.DrawRectangle(column);
            color = Brighten(color, 75);
            m_Tip = DescribeActivity(history, *step, active);
        }
        dc.SetBrush(color);
        dc.DrawRectangle(x, y, width, bottom - y);

        // Many steps can share a pixel. It shows the highest, unless the last one lasts longer.
        unsigned highest = 0;
        for (; step != steps.end() && TimeToX(step->at) == next; ++step) {
            active = step->active;
            highest = std::max(highest, active);
        }
        if (step != steps.end() && TimeToX(step->at) == next + 1)
            active = highest;
        const int nextY = bottom - static_cast<int>(active * height / most);
        if (y < bottom) {
            dc.SetPen(wxPen(Blend(color, k_GraphWhite, 0.4), 2));
            dc.DrawLine(x, y, next, y);
            dc.DrawLine(next, y, next, nextY);
        }
        x = next;
        y = nextY;
    }
}

String WorkChartCtrl::DescribeActivity(const JobHistory& history, const WorkTimeline::Step& step,
                                       unsigned active) const
{
    return step.at.Format() + SFormat("\t%u active", active) + "\nFirst work started:\t"
        + history.FirstWorkStartTime().Format(k_DateTimeNoMS) + "\nLatest work finished:\t"
        + history.LatestWorkFinishTime().Format(k_DateTimeNoMS);
}

}
