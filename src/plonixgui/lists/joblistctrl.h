#pragma once

#include <functional>

#include "lists/listctrlbase.h"

namespace plonix {

class JobInfo;

/// Shows the farm's jobs.
class JobListCtrl : public ListCtrlBase {
public:
    using Filter = std::function<bool(const JobInfo& job)>;

    /// The owner calls Refilter when the filter's answers have changed.
    JobListCtrl(wxWindow* parent, int id, Filter filter);

    ListKind Kind() const override { return ListKind::Jobs; }
    vector<ColumnType> GetColumnTypes() const override;
    bool AllowsCustomColumns() const override { return true; }
    String GetDisplayText(int row, int column) const override;

protected:
    std::span<const int> DefaultColumns() const override;
    vector<UID> GetAllIDs() const override;
    std::optional<RowOrder::Record> Describe(const UID& id, const ColumnHeader* first,
                                             const ColumnHeader* second) const override;
    bool PassesFilter(const UID& id) const override;

    void PrepareToDraw(int row) override;
    void CleanupAfterDraw(int row) override;
    wxColour GetRowColor(int row) const override;
    wxColour GetRowBGColor(int row) const override;
    void DrawCell(wxDC& dc, int row, int column, wxRect rect, bool hot) override;

private:
    void OnActivated(wxListEvent& event);

    Filter m_Filter;
    std::shared_ptr<JobInfo> m_Drawn;
};

}
