#pragma once

#include <functional>

#include "lists/listctrlbase.h"

namespace plonix {

struct WorkInfo;

/// Shows the units of work in progress.
class WorkListCtrl : public ListCtrlBase {
public:
    using Filter = std::function<bool(const WorkInfo& work)>;

    /// The owner calls Refilter when the filter's answers have changed.
    WorkListCtrl(wxWindow* parent, int id, Filter filter);

    ListKind Kind() const override { return ListKind::Work; }
    vector<ColumnType> GetColumnTypes() const override;
    bool AllowsCustomColumns() const override { return true; }
    String GetDisplayText(int row, int column) const override;

protected:
    std::span<const int> DefaultColumns() const override;
    vector<UID> GetAllIDs() const override;
    std::optional<RowOrder::Record> Describe(const UID& id, const ColumnHeader* first,
                                             const ColumnHeader* second) const override;
    bool PassesFilter(const UID& id) const override;
    bool HasDependentKeys(const ColumnHeader& column) const override;

    void PrepareToDraw(int row) override;
    void CleanupAfterDraw(int row) override;
    /// Also redraws the elapsed times.
    void OnTimer() override;

private:
    void OnActivated(wxListEvent& event);

    Filter m_Filter;
    std::shared_ptr<WorkInfo> m_Drawn;
};

}
