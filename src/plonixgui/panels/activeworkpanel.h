#pragma once

#include "lists/infopanel.h"
#include "lists/listctrlbase.h"

namespace plonix {

/// Lists the units of work in progress of one job, or on one engine.
class ActiveWorkPanel : public InfoPanel {
public:
    /// `kind` is that of the record whose work is listed: Jobs or Engines.
    ActiveWorkPanel(wxWindow* parent, ListKind kind);

    /// The null ID lists nothing.
    void SetRecord(const UID& record);
    void ClearSelection() { m_List->SetSelection({}); }

private:
    UID m_Record;
    ListCtrlBase* m_List;
};

}
