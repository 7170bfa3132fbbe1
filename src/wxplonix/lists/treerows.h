#pragma once

#include <wx/wxdbtreelistctrl.h>

namespace plonix {

/// The rows of a tree: the nodes whose ancestors are all expanded, in depth-first order.
///
/// Built when they are first needed after a change, so that filling a tree costs nothing more.
class TreeRows {
public:
    explicit TreeRows(wxDBTreeListItem& root) : m_Root(root) {}

    /// Must be called after each change of the tree.
    void Invalidate() { m_Valid = false; }

    int Count() { return static_cast<int>(Nodes().size()); }
    /// Returns a null pointer if there is no such row.
    wxDBTreeListItem* At(int row);
    /// Returns -1 for hidden nodes.
    int RowOf(const wxDBTreeListItem& node);

private:
    const std::vector<wxDBTreeListItem*>& Nodes();
    void Add(wxDBTreeListItem& parent);

    wxDBTreeListItem& m_Root;
    std::vector<wxDBTreeListItem*> m_Nodes;
    bool m_Valid = true;
};

}
