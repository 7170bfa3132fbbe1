#include "properties/poolselector.h"

#include <algorithm>

#include <wx/intl.h>
#include <wx/wupdlock.h>

#include <plonix/settingevents.h>
#include <wx/wxpstring.h>

#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/mastersettings.h"
#include "farm/pools.h"

namespace plonix {

PoolSelector::PoolSelector(wxWindow* parent, const wxString& label)
    : wxpChoice(parent, wxID_ANY),
      m_Label(label)
{
    Fill();
    SetSelection(0);
    ChangePoolEvt::AddHandler(this, [this](ChangePoolEvt&) { OnPoolsChanged(); });
    DeletePoolEvt::AddHandler(this, [this](DeletePoolEvt&) { OnPoolsChanged(); });
    Bind(wxEVT_COMBOBOX_CLOSEUP, [this](wxCommandEvent& event) {
        event.Skip();
        if (std::exchange(m_IsOutdated, false))
            CallAfter([this] { OnPoolsChanged(); }); // the list has yet to report the chosen entry
    });
}

PoolSelector::~PoolSelector()
{
    DisconnectAll();
}

void PoolSelector::Add(const wxString& name, const UID& id)
{
    Append(name);
    m_IDs.push_back(id);
}

/// Pools come before engines, both ordered by name.
void PoolSelector::Fill()
{
    using Names = std::multimap<String, UID>;

    if (!m_Label.empty())
        Add(m_Label, UID::Full);
    if (UseWholeSystem())
        Add(_("Whole System"), UID::Null);

    Names pools;
    for (const auto& [id, name] : Pools::GetAll())
        pools.emplace(name, id);
    Names engines;
    for (const auto& [id, engine] : EngineList::GetAllEngines())
        engines.emplace(engine->Name(), id);
    for (const Names& names : {pools, engines}) {
        for (const auto& [name, id] : names)
            Add(ToWx(name), id);
    }
}

void PoolSelector::OnPoolsChanged()
{
    // A click would choose another pool than the one that it was aimed at.
    if (IsPopupShown()) {
        m_IsOutdated = true;
        return;
    }
    const wxWindowUpdateLocker freeze(this);
    const UID selected = GetPool();
    Clear();
    m_IDs.clear();
    Fill();
    SelectPool(selected);
}

UID PoolSelector::GetPool() const
{
    const int selection = GetSelection();
    return selection < 0 ? UID::Null : m_IDs[selection];
}

void PoolSelector::SelectPool(const UID& pool)
{
    const auto found = std::ranges::find(m_IDs, pool);
    SetSelection(found == m_IDs.end() ? wxNOT_FOUND : static_cast<int>(found - m_IDs.begin()));
}

}
