#pragma once

#include <functional>

#include "lists/listctrlbase.h"

namespace plonix {

class EngineInfo;

/// Shows the farm's engines.
class EngineListCtrl : public ListCtrlBase {
public:
    using Filter = std::function<bool(const EngineInfo& engine)>;

    /// The owner calls Refilter when the filter's answers have changed.
    EngineListCtrl(wxWindow* parent, int id, Filter filter);

    ListKind Kind() const override { return ListKind::Engines; }
    vector<ColumnType> GetColumnTypes() const override;
    String GetDisplayText(int row, int column) const override;

protected:
    std::span<const int> DefaultColumns() const override;
    vector<UID> GetAllIDs() const override;
    std::optional<RowOrder::Record> Describe(const UID& id, const ColumnHeader* first,
                                             const ColumnHeader* second) const override;
    bool PassesFilter(const UID& id) const override;
    bool AlwaysRefills() const override { return true; }

    void PrepareToDraw(int row) override;
    void CleanupAfterDraw(int row) override;
    wxColour GetRowColor(int row) const override;
    wxColour GetRowBGColor(int row) const override;
    /// Also refills the list once a minute, because restrictions depend on the time.
    void OnTimer() override;

private:
    void OnActivated(wxListEvent& event);

    Filter m_Filter;
    std::shared_ptr<EngineInfo> m_Drawn;
    int m_Ticks = 0;
};

}
