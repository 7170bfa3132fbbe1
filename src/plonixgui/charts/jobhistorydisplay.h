#pragma once

#include <array>
#include <memory>

#include <wx/wxppanel.h>
#include <wx/wxtimed.h>

#include "farm/jobinfo.h"
#include "farm/watcher.h"
#include "lists/infopanel.h"

class wxFlexGridSizer;

namespace plonix {

class HistoryCtrl;
class wxpTextCtrl;

/// Sums up the work that was done for a job, above the tree of its history.
class JobHistoryDisplay : public wxpPanel, public JobWatcher, private wxTimed {
public:
    /// `inWindow` is true in a window of its own.
    JobHistoryDisplay(wxWindow* parent, bool inWindow);

    /// Shows another job, or none if it is null.
    void AttachJob(const std::shared_ptr<JobInfo>& job);
    /// Lets the user move through the tree with the keyboard.
    void SetFocus() override;

private:
    enum Field {
        k_PercentDone,
        k_ElapsedTime,
        k_RemainingTime,
        k_AverageFinish,
        k_FirstStart,
        k_LatestFinish,
        k_TotalEngineTime,
        k_FinishedEngineTime,
        k_EstimatedEngineTime,
        k_WorkTimes,
        k_FinishedWork,
        k_LongestTime,
        k_MostTries,
        k_FieldCount
    };

    wxFlexGridSizer* NewGrid() const;
    void AddFields(wxWindow* parent, wxFlexGridSizer& grid, int first, int end);
    void SetField(Field field, const String& text);
    void SetDuration(Field field, Time duration, const String& suffix = {});

    void OnUpdate() override;
    bool IsVisible() const override { return IsShownOnScreen(); }
    void OnTimer() override;
    void ShowProgress();
    void ShowTimes();
    void ShowEstimates();

    std::array<wxpTextCtrl*, k_FieldCount> m_Fields{};
    HistoryCtrl* m_Tree;
    HistoryHold m_History;
    bool m_EstimatesDue = false; // the job has changed since they were computed
};

/// The history as a page of the info pane.
class JobHistoryInfoPanel : public InfoPanel {
public:
    explicit JobHistoryInfoPanel(wxWindow* parent);

    void AttachJob(const std::shared_ptr<JobInfo>& job) { m_Display->AttachJob(job); }
    void DoHide() override;

private:
    JobHistoryDisplay* m_Display;
};

}
