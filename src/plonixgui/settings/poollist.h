#pragma once

#include <wx/wxplistbox.h>
#include <zelk/uid.h>

namespace plonix {

/// A list of pools by name, in the order in which they were added.
class PoolList : public wxpListBox {
public:
    explicit PoolList(wxWindow* parent);

    /// Replaces the pools. The selected pool stays selected if it is still listed.
    void SetPools(const vector<UID>& pools);
    const vector<UID>& GetPools() const { return m_Pools; }

    /// The null ID if none is selected.
    UID GetSelectedPool() const;
    void SelectPool(const UID& pool);

private:
    vector<UID> m_Pools; // one for each entry
};

}
