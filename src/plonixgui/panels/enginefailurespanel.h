#pragma once

#include "panels/recordpanel.h"

namespace plonix {

/// Lists the jobs that have failed on an engine, by product.
class EngineFailuresPanel : public RecordPanel<EngineInfo> {
public:
    explicit EngineFailuresPanel(wxWindow* parent);

private:
    class FailureLines;

    void OnUpdate() override;

    FailureLines* m_Lines;
};

}
