#include "charts/heatmapctrl.h"

#include <algorithm>
#include <cmath>

#include <wx/dc.h>

#include <plonix/jobhistory.h>
#include <wx/wxpdrawing.h>
#include <wx/wxpstring.h>
#include <zelk/format.h>

#include "charts/chartduration.h"

namespace plonix {
namespace {

constexpr int k_Margin = 2;
constexpr double k_Faded = 0.68;

const char* Describe(RunState state)
{
    switch (state) {
    case RunState::Active: return "Active";
    case RunState::Finished: return "Finished";
    case RunState::Canceled: return "Canceled";
    case RunState::Failed: return "Failed";
    case RunState::None: break;
    }
    return "Pending";
}

}

HeatMapCtrl::HeatMapCtrl(wxWindow* parent, const String& section, bool inWindow)
    : SampleChart(parent, ChartKind::HeatMap, section, "HeatTotalTime", inWindow)
{
}

void HeatMapCtrl::Build(const JobHistory& history, const wxSize& size)
{
    m_Cells.clear();
    for (const auto& [name, runs] : history) {
        vector<String> texts;
        AddTexts(texts, name, runs, ShowsLastRun());
        m_Cells.push_back({name, GetSample(runs, GetSampleKind()),
                           GetRunState(*GetJob(), runs.LastRun().LastStatus()),
                           PassesFilter(texts)});
    }
    m_Colors = {static_cast<double>(history.ShortestFinishedTime().TotalMilliseconds()),
                static_cast<double>(history.AverageWorkTime().TotalMilliseconds()),
                GetLongestSample(history, GetSampleKind())};

    m_Plot = size - wxSize(2 * k_Margin, GetCharHeight() + 3 * k_Margin);
    if (m_Plot.x < 1 || m_Plot.y < 1)
        return;
    const double count = static_cast<double>(m_Cells.size());
    m_Columns = static_cast<int>(std::ceil(std::sqrt(count * m_Plot.x / m_Plot.y)));
    m_Rows = static_cast<int>(std::ceil(count / m_Columns));
}

wxRect HeatMapCtrl::RectOf(size_t cell) const
{
    const int column = static_cast<int>(cell) % m_Columns;
    const int row = static_cast<int>(cell) / m_Columns;
    const auto at = [](int index, int count, int length) {
        return static_cast<int>(static_cast<int64>(index) * length / count) + k_Margin;
    };
    const wxPoint first(at(column, m_Columns, m_Plot.x), at(row, m_Rows, m_Plot.y));
    const wxPoint end(at(column + 1, m_Columns, m_Plot.x), at(row + 1, m_Rows, m_Plot.y));
    return {first, wxSize(std::max(1, end.x - first.x), std::max(1, end.y - first.y))};
}

void HeatMapCtrl::Draw(wxDC& dc, const JobHistory& history, const wxSize& size)
{
    if (m_Plot.x < 1 || m_Plot.y < 1)
        return;

    const Cell* hot = nullptr;
    wxRect hotArea;
    dc.SetPen(*wxTRANSPARENT_PEN);
    for (size_t i = 0; i < m_Cells.size(); i++) {
        const Cell& cell = m_Cells[i];
        const wxRect area = RectOf(i);
        if (IsHot(area)) {
            hot = &cell;
            hotArea = area;
        }
        const wxColour color = GetColor(cell.sample, m_Colors, cell.state);
        dc.SetBrush(cell.passes ? color : Blend(color, k_GraphBackground, k_Faded));
        dc.DrawRectangle(area);
    }
    DrawGrid(dc);
    dc.DrawText(ToWx(GetFooter()), k_Margin, size.y - dc.GetCharHeight() - k_Margin);
    if (!hot)
        return;
    DrawHotCell(dc, *hot, hotArea);
    DrawTip(dc, Describe(*hot, history), size);
}

void HeatMapCtrl::DrawGrid(wxDC& dc) const
{
    constexpr int k_SmallestCell = 4;
    if (m_Plot.x / m_Columns < k_SmallestCell || m_Plot.y / m_Rows < k_SmallestCell)
        return;

    dc.SetPen(ThinPen(wxColour(48, 48, 48)));
    for (int column = 0; column <= m_Columns; column++) {
        const int x = k_Margin + column * m_Plot.x / m_Columns;
        dc.DrawLine(x, k_Margin, x, k_Margin + m_Plot.y);
    }
    for (int row = 0; row <= m_Rows; row++) {
        const int y = k_Margin + row * m_Plot.y / m_Rows;
        dc.DrawLine(k_Margin, y, k_Margin + m_Plot.x, y);
    }
}

void HeatMapCtrl::DrawHotCell(wxDC& dc, const Cell& cell, wxRect area) const
{
    area.Inflate(std::max(3, area.width / 5), std::max(3, area.height / 5));
    dc.SetPen(wxPen(k_GraphBackground, 2));
    dc.SetBrush(Highlight(GetColor(cell.sample, m_Colors, cell.state)));
    dc.DrawRectangle(area);
}

String HeatMapCtrl::Describe(const Cell& cell, const JobHistory& history)
{
    const String peak = GetSampleKind() == Sample::Tries
        ? SFormat("%.0f", cell.sample)
        : FormatDuration(Time(static_cast<int64>(cell.sample)));
    String text = "Peak: " + peak + "\tStatus: " + plonix::Describe(cell.state) + "\n";
    if (const auto runs = history[cell.unit]; runs != history.end())
        text += DescribeRuns(cell.unit, runs->second, ShowsLastRun());
    return text;
}

String HeatMapCtrl::GetFooter() const
{
    const String grid = SFormat("%zu [%d x %d]: ", m_Cells.size(), m_Columns, m_Rows);
    if (GetSampleKind() == Sample::Tries)
        return grid + SFormat("(max: %.0f)", m_Colors.high);
    const String longest = FormatShortDuration(m_Colors.high);
    return grid
        + (m_Colors.low > 0
               ? "(finished: " + FormatShortDuration(m_Colors.low) + " - " + longest + ")"
               : "(max: " + longest + ")");
}

}
