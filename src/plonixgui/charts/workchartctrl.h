#pragma once

#include "charts/graphctrlbase.h"
#include "charts/worktimeline.h"

namespace plonix {

/// Shows when each engine worked on a job, and below that how many runs were in progress.
class WorkChartCtrl : public GraphCtrlBase {
public:
    WorkChartCtrl(wxWindow* parent, bool inWindow);

private:
    struct HotBar {
        wxRect area;
        wxColour color;
    };

    void Build(const JobHistory& history, const wxSize& size) override;
    void Draw(wxDC& dc, const JobHistory& history, const wxSize& size) override;

    int TimeToX(Time time) const;
    /// The top of a lane. Lanes share pixels if there are too many.
    int LaneToY(int lane) const;
    void DrawEngine(wxDC& dc, const JobHistory& history, const WorkTimeline::Engine& engine,
                    int firstLane);
    void DrawSummary(wxDC& dc, const WorkTimeline::Engine& engine, const wxRect& area);
    void DrawLane(wxDC& dc, const JobHistory& history, const WorkTimeline::Engine& engine,
                  const WorkTimeline::Lane& lane, int y, int height);
    void DrawActivity(wxDC& dc, const JobHistory& history);
    String DescribeActivity(const JobHistory& history, const WorkTimeline::Step& step,
                            unsigned active) const;

    WorkTimeline m_Timeline;
    ColorScale m_Colors;
    wxSize m_Size;
    int m_RowsHeight = 0;
    int64 m_TimePerPixel = 1; // in milliseconds

    // What the mouse is on, found while drawing
    String m_Tip;
    wxRect m_HotBand;
    vector<HotBar> m_HotBars;
};

}
