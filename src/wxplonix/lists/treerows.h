#pragma once

#include <wx/wxdbtreelistctrl.h>

namespace plonix {

/// The rows of a tree: the nodes whose ancestors are all expanded, in depth-first order.
///
/// Built when they are first needed after a change, so that filling a tree costs nothing more.
class TreeRows {
public:
    /// `addChildren` is called for an expanded node when the first of its deferred rows is needed.
    TreeRows(wxDBTreeListItem& root, std::function<void(wxDBTreeListItem&)> addChildren)
        : m_Root(root),
          m_AddChildren(std::move(addChildren))
    {
    }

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
    void FillDeferredRows(wxDBTreeListItem& parent);

    wxDBTreeListItem& m_Root;
    const std::function<void(wxDBTreeListItem&)> m_AddChildren;
    std::vector<wxDBTreeListItem*> m_Nodes; // a deferred row holds its parent
    bool m_Valid = true;
};

}
