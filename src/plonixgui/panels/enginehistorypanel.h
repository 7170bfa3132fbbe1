#pragma once

#include "panels/recordpanel.h"

namespace plonix {

/// Lists an engine's latest events, which it requests when it is first looked at.
class EngineHistoryPanel : public RecordPanel<EngineInfo> {
public:
    explicit EngineHistoryPanel(wxWindow* parent);

private:
    class EventList;

    void OnUpdate() override;

    EventList* m_List;
};

}
