#include "settings/poollist.h"

#include <algorithm>

#include <wx/wxpstring.h>

#include "farm/pools.h"

namespace plonix {

PoolList::PoolList(wxWindow* parent) : wxpListBox(parent, wxID_ANY, {}, wxLB_SINGLE) {}

void PoolList::SetPools(const vector<UID>& pools)
{
    const UID selected = GetSelectedPool();
    Clear();
    m_Pools = pools;
    for (const UID& pool : m_Pools)
        Append(ToWx(GetPoolName(pool)));
    SelectPool(selected);
}

UID PoolList::GetSelectedPool() const
{
    const int selected = GetSingleSelection();
    return selected < 0 ? UID::Null : m_Pools[selected];
}

void PoolList::SelectPool(const UID& pool)
{
    const auto found = std::ranges::find(m_Pools, pool);
    SetSelection(found == m_Pools.end() ? -1 : static_cast<int>(found - m_Pools.begin()));
}

}
