#pragma once

#include "farm/watcher.h"
#include "lists/infopanel.h"

namespace plonix {

/// Lists an engine's latest events.
class EngineHistoryPanel : public InfoPanel, public EngineWatcher {
public:
    explicit EngineHistoryPanel(wxWindow* parent);

    void DoHide() override;
    /// Requests the history when the page is first looked at.
    void Redraw() override;

private:
    class EventList;

    void OnUpdate() override;

    EventList* m_List;
};

}
