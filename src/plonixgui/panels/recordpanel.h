#pragma once

#include "farm/watcher.h"
#include "lists/infopanel.h"

namespace plonix {

/// A page of the info pane that follows one record. It is updated while the user can see it.
template <class Info>
class RecordPanel : public InfoPanel, public Watcher<Info> {
public:
    using InfoPanel::InfoPanel;

    void DoHide() override
    {
        this->SetTo(nullptr);
        InfoPanel::DoHide();
    }

protected:
    bool IsVisible() const override { return IsShownOnScreen(); }
};

}
