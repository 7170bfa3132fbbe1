#pragma once

#include "lists/recordlistctrl.h"

namespace plonix {

class EngineInfo;

/// Shows the farm's engines.
class EngineListCtrl : public RecordListCtrl<EngineInfo> {
public:
    /// The owner calls Refilter when the filter's answers have changed.
    EngineListCtrl(wxWindow* parent, int id, Filter filter);

    ListKind Kind() const override { return ListKind::Engines; }

protected:
    std::span<const int> DefaultColumns() const override;
    Records GetAll() const override;
    std::shared_ptr<EngineInfo> Find(const UID& id) const override;
    bool AlwaysRefills() const override { return true; }

    wxColour GetRowColor(int row) const override;
    wxColour GetRowBGColor(int row) const override;
    /// Also refills the list once a minute, because restrictions depend on the time.
    void OnTimer() override;

private:
    void OnActivated(wxListEvent& event);

    int m_Ticks = 0;
};

}
