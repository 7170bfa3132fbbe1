#include "jobs/enginechecklist.h"

#include <plonix/parametervalues.h>
#include <wx/wxpstring.h>

#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/pools.h"

namespace plonix {

EngineCheckList::EngineCheckList(wxWindow* parent) : wxpCheckListBox(parent, wxID_ANY)
{
    Names pools;
    for (const auto& [id, name] : Pools::GetAll())
        pools.emplace(name, id);
    Add(pools);

    Names engines;
    for (const auto& [id, engine] : EngineList::GetAllEngines())
        engines.emplace(engine->Name(), id);
    Add(engines);
}

void EngineCheckList::Add(const Names& entries)
{
    for (const auto& [name, id] : entries) {
        Append(ToWx(name));
        m_IDs.push_back(id);
    }
}

void EngineCheckList::SetChecked(const String& ids)
{
    m_Unlisted = StringToUIDSet(ids);
    const wxEventBlocker silent(this, wxEVT_CHECKLISTBOX);
    for (unsigned i = 0; i < GetCount(); i++)
        Check(i, m_Unlisted.erase(m_IDs[i]) > 0);
    Refresh();
}

String EngineCheckList::GetChecked() const
{
    set<UID> checked = m_Unlisted;
    for (unsigned i = 0; i < GetCount(); i++) {
        if (IsChecked(i))
            checked.insert(m_IDs[i]);
    }
    return UIDsToString(checked);
}

}
