#pragma once

#include <wx/wxpchecklistbox.h>
#include <zelk/uid.h>

namespace plonix {

/// Ticks pools and engines. IDs that the farm does not know now stay ticked.
class EngineCheckList : public wxpCheckListBox {
public:
    explicit EngineCheckList(wxWindow* parent);

    /// Takes and returns IDs that are joined by commas, as in the values of a job.
    void SetChecked(const String& ids);
    String GetChecked() const;

private:
    using Names = std::multimap<String, UID>; ///< Several engines can have the same name.

    void Add(const Names& entries);

    vector<UID> m_IDs; // one for each entry
    set<UID> m_Unlisted;
};

}
