#pragma once

#include "charts/histogramctrl.h"

namespace plonix {

/// One cell for each unit of work, in rows that fill the chart.
class HeatMapCtrl : public SampleChart {
public:
    HeatMapCtrl(wxWindow* parent, const String& section, bool inWindow);

private:
    struct Cell {
        String unit;
        double sample;
        RunState state;
        bool passes;
    };

    void Build(const JobHistory& history, const wxSize& size) override;
    void Draw(wxDC& dc, const JobHistory& history, const wxSize& size) override;

    wxRect RectOf(size_t cell) const;
    void DrawGrid(wxDC& dc) const;
    void DrawHotCell(wxDC& dc, const Cell& cell, wxRect area) const;
    String GetFooter() const;
    String Describe(const Cell& cell, const JobHistory& history);

    vector<Cell> m_Cells;
    ColorScale m_Colors;
    int m_Columns = 0;
    int m_Rows = 0;
    wxSize m_Plot; // without the footer
};

}
