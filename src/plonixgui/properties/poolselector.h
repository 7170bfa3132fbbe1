#pragma once

#include <plonix/handlerlist.h>
#include <wx/wxpchoice.h>
#include <zelk/uid.h>

namespace plonix {

struct ChangePoolEvt;
struct DeletePoolEvt;

/// Chooses where a job may run: everywhere, in a pool, or on one engine. Follows the farm's pools, but
/// not while its list is open.
class PoolSelector : public wxpChoice, public Receiver {
public:
    /// With a label, the first entry stands for UID::Full.
    explicit PoolSelector(wxWindow* parent, const wxString& label = {});
    ~PoolSelector() override;

    /// The null ID if nothing is selected.
    UID GetPool() const;
    /// Selects nothing if there is no such entry.
    void SelectPool(const UID& pool);

private:
    void Fill();
    void Add(const wxString& name, const UID& id);
    void OnPoolsChanged();

    const wxString m_Label;
    vector<UID> m_IDs; // one for each entry
    bool m_IsOutdated = false; // the pools have changed while the list was open
};

}
