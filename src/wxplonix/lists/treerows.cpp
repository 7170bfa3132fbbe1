#include "lists/treerows.h"

#include <algorithm>

namespace plonix {

wxDBTreeListItem* TreeRows::At(int row)
{
    if (row < 0 || row >= Count())
        return nullptr;
    wxDBTreeListItem* const node = m_Nodes[row];
    if (node->m_Row != row)
        FillDeferredRows(*node);
    return m_Nodes[row];
}

int TreeRows::RowOf(const wxDBTreeListItem& node)
{
    // A hidden node may still hold the row that it had when it was visible.
    const auto& nodes = Nodes(); // numbers the nodes
    const int row = node.m_Row;
    return row >= 0 && row < std::ssize(nodes) && nodes[row] == &node ? row : -1;
}

void TreeRows::FillDeferredRows(wxDBTreeListItem& parent)
{
    const int count = parent.m_DeferredRows;
    m_AddChildren(parent);
    for (int i = 0; i < std::min(count, static_cast<int>(parent.ChildCount())); i++) {
        wxDBTreeListItem* const child = parent.m_Children[i];
        child->m_Row = parent.m_Row + 1 + i;
        m_Nodes[child->m_Row] = child;
    }
}

const std::vector<wxDBTreeListItem*>& TreeRows::Nodes()
{
    if (!std::exchange(m_Valid, true)) {
        m_Nodes.clear();
        Add(m_Root);
    }
    return m_Nodes;
}

void TreeRows::Add(wxDBTreeListItem& parent)
{
    for (wxDBTreeListItem* child : parent.m_Children) {
        child->m_Row = static_cast<int>(m_Nodes.size());
        m_Nodes.push_back(child);
        if (!child->m_Expanded)
            continue;
        m_Nodes.insert(m_Nodes.end(), child->m_DeferredRows, child);
        Add(*child);
    }
}

}
