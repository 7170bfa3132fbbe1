#pragma once

#include <memory>

#include <wx/wxppanel.h>
#include <wx/wxtimed.h>

#include "farm/jobinfo.h"
#include "farm/watcher.h"
#include "farm/windows.h"
#include "lists/infopanel.h"

namespace plonix {

class GraphCtrlBase;

/// A chart that follows one job, with a filter above it.
class JobGraphDisplay : public wxpPanel, public JobWatcher, private wxTimed {
public:
    JobGraphDisplay(wxWindow* parent, ChartKind kind, bool inWindow);

    /// Shows another job, or none if it is null.
    void AttachJob(const std::shared_ptr<JobInfo>& job);

private:
    void OnUpdate() override;
    bool IsVisible() const override { return IsShownOnScreen(); }
    void OnTimer() override;

    GraphCtrlBase* m_Chart;
    HistoryHold m_History;
};

/// The chart as a page of the info pane.
class JobGraphInfoPanel : public InfoPanel {
public:
    JobGraphInfoPanel(wxWindow* parent, ChartKind kind);

    void AttachJob(const std::shared_ptr<JobInfo>& job) { m_Display->AttachJob(job); }
    void DoHide() override;

private:
    JobGraphDisplay* m_Display;
};

}
