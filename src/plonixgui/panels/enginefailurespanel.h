#pragma once

#include "farm/watcher.h"
#include "lists/infopanel.h"

namespace plonix {

/// Lists the jobs that have failed on an engine, by product.
class EngineFailuresPanel : public InfoPanel, public EngineWatcher {
public:
    explicit EngineFailuresPanel(wxWindow* parent);

    void DoHide() override;

private:
    class FailureLines;

    void OnUpdate() override;

    FailureLines* m_Lines;
};

}
