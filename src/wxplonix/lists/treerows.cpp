#include "lists/treerows.h"

namespace plonix {

wxDBTreeListItem* TreeRows::At(int row)
{
    const auto& nodes = Nodes();
    return row >= 0 && row < static_cast<int>(nodes.size()) ? nodes[row] : nullptr;
}

int TreeRows::RowOf(const wxDBTreeListItem& node)
{
    // A hidden node may still hold the row that it had when it was visible.
    return At(node.m_Row) == &node ? node.m_Row : -1;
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
        if (child->m_Expanded)
            Add(*child);
    }
}

}
