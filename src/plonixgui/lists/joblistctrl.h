#pragma once

#include "lists/recordlistctrl.h"

namespace plonix {

class Job;
class JobInfo;

/// Tells what becomes of a finished job or unit of work.
String DescribeFinish(const Job& job);

/// Shows the farm's jobs.
class JobListCtrl : public RecordListCtrl<JobInfo> {
public:
    /// The owner calls Refilter when the filter's answers have changed.
    JobListCtrl(wxWindow* parent, int id, Filter filter);

    ListKind Kind() const override { return ListKind::Jobs; }
    bool AllowsCustomColumns() const override { return true; }

protected:
    std::span<const int> DefaultColumns() const override;
    Records GetAll() const override;
    std::shared_ptr<JobInfo> Find(const UID& id) const override;
    String Expand(const JobInfo& job, const String& text) const override;

    wxColour GetRowColor(int row) const override;
    wxColour GetRowBGColor(int row) const override;
    void DrawCell(wxDC& dc, int row, int column, wxRect rect, bool hot) override;

private:
    void OnActivated(wxListEvent& event);
};

}
