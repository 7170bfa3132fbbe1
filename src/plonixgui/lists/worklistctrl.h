#pragma once

#include "lists/recordlistctrl.h"

namespace plonix {

struct WorkInfo;

/// Shows the units of work in progress.
class WorkListCtrl : public RecordListCtrl<WorkInfo> {
public:
    /// The owner calls Refilter when the filter's answers have changed.
    WorkListCtrl(wxWindow* parent, int id, Filter filter);

    ListKind Kind() const override { return ListKind::Work; }
    bool AllowsCustomColumns() const override { return true; }

protected:
    std::span<const int> DefaultColumns() const override;
    Records GetAll() const override;
    std::shared_ptr<WorkInfo> Find(const UID& id) const override;
    String Expand(const WorkInfo& work, const String& text) const override;
    bool HasDependentKeys(const ColumnHeader& column) const override;

    /// Also redraws the elapsed times.
    void OnTimer() override;

private:
    void OnActivated(wxListEvent& event);
};

}
