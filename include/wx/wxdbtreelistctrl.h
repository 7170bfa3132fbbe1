#pragma once

#include <functional>
#include <list>
#include <set>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include <wx/wxdblistctrl.h>

namespace plonix {

class TreeRows;
class wxDBTreeListCtrl;

/// A node of a tree list. Callers fill one and pass it to AppendItem or InsertItem, which store a
/// copy; a class derived from it can only set the fields in its constructor.
class wxDBTreeListItem {
public:
    using TextCallback =
        std::function<String(const wxDBTreeListCtrl&, const wxDBTreeListItem&, int column)>;
    using ColorCallback = std::function<wxColour(const wxDBTreeListCtrl&, const wxDBTreeListItem&)>;
    /// Returns true if `a` comes before `b`.
    using Order = std::function<bool(const wxDBTreeListItem& a, const wxDBTreeListItem& b)>;

    wxDBTreeListItem() = default;
    /// Without a parent, the node is at the top level.
    explicit wxDBTreeListItem(String key, TextCallback text = {}, ColorCallback color = {},
                              wxDBTreeListItem* parent = nullptr);

    /// Identifies the node among its siblings and in saved expand states.
    const String& GetKey() const { return m_Key; }

    /// For the owner: what the node stands for.
    void SetData(size_t data) { m_Data = data; }
    size_t GetData() const { return m_Data; }

    /// Only for nodes that are not in a tree yet. Use wxDBTreeListCtrl::ExpandItem for others.
    void Expand(bool expand) { m_Expanded = expand; }
    bool IsExpanded() const { return m_Expanded; }
    /// For collapsed nodes with children that are added later, by wxDBTreeListCtrl::AddChildren.
    void DeferChildren() { m_Deferred = true; }
    /// For nodes whose children have no children themselves. These are added when the user sees one
    /// of them, also if the node is expanded earlier.
    void DeferChildren(size_t count)
    {
        m_Deferred = true;
        m_DeferredRows = static_cast<int>(count);
    }
    bool HasDeferredChildren() const { return m_Deferred; }

    wxDBTreeListItem* GetParent() const { return m_Parent; }
    void SetParent(wxDBTreeListItem* parent) { m_Parent = parent; }

    bool HasChildren() const { return m_Deferred || !m_Children.empty(); }
    size_t ChildCount() const { return m_Children.size(); }
    wxDBTreeListItem* operator[](size_t index) const { return m_Children[index]; }
    const std::vector<wxDBTreeListItem*>& GetChildren() const { return m_Children; }
    /// Returns a null pointer if no child has that key.
    wxDBTreeListItem* FindChild(const String& key) const;

    /// Empty without a callback.
    String GetDisplayText(const wxDBTreeListCtrl& tree, int column) const;
    wxColour GetColor(const wxDBTreeListCtrl& tree) const;

private:
    friend class wxDBTreeListCtrl;
    friend class TreeRows;

    /// Returns false, and links nothing, if a sibling has the same key.
    bool Link(wxDBTreeListItem& child, size_t index);
    void Clear();

    TextCallback m_GetText;
    ColorCallback m_GetColor;
    String m_Key;
    wxDBTreeListItem* m_Parent = nullptr;
    std::vector<wxDBTreeListItem*> m_Children;
    std::unordered_map<std::string_view, wxDBTreeListItem*>
        m_ChildrenByKey; ///< unless they are few
    size_t m_Data = 0;
    bool m_Expanded = true;
    bool m_Deferred = false;
    int m_DeferredRows = 0;
    int m_Row = -1; ///< -1 while an ancestor is collapsed; kept by TreeRows
};

/// A tree as the rows of a list: each node whose ancestors are all expanded is a row. Activating a
/// row, or clicking its expand mark, expands or collapses it; with Alt, the whole tree.
///
/// The selection belongs to the nodes, and nodes that are hidden leave it. The tree handles the
/// selection and activation events itself, so other handlers must skip them.
class wxDBTreeListCtrl : public wxDBListCtrl {
public:
    explicit wxDBTreeListCtrl(wxWindow* parent, int id = wxID_ANY, long style = 0,
                              long extraHeight = 0);
    ~wxDBTreeListCtrl() override;

    /// Stores the node as the last child of its parent and returns it, for example as the
    /// parent of later nodes. It stays where it is until the tree is cleared. A node whose key a
    /// sibling already has is stored but not shown.
    wxDBTreeListItem* AppendItem(wxDBTreeListItem item, bool redraw = false);
    /// Stores the node before the first sibling that it comes before. Does not redraw.
    wxDBTreeListItem* InsertItem(wxDBTreeListItem item, const wxDBTreeListItem::Order& comesBefore);
    /// Sorts the top level only and redraws. Equal nodes keep their order.
    void Sort(const wxDBTreeListItem::Order& comesBefore);

    /// Returns the invisible parent of the top level.
    wxDBTreeListItem* GetRoot() { return &m_Root; }
    const wxDBTreeListItem* GetRoot() const { return &m_Root; }
    /// Returns the node that was selected last, or a null pointer.
    wxDBTreeListItem* GetCurrentItem() const { return m_Current; }

    /// Returns a null pointer if there is no such row.
    wxDBTreeListItem* ItemAtRow(int row) const;
    /// Returns -1 for the root and for hidden nodes.
    int RowWithItem(const wxDBTreeListItem* item) const;

    void ExpandItem(wxDBTreeListItem* item, bool expand);
    void ExpandAll();
    void ContractAll();

    /// Returns the indentation of each level in pixels.
    static constexpr int IndentMargin() { return k_MarkSize + 4; }

    bool IsRowSelected(int row) const override;
    /// Returns the rows in ascending order.
    std::vector<int> GetSelection() const override;
    /// Empty if the node's callback throws.
    String GetDisplayText(int row, int column) const override;

protected:
    /// Appends the deferred children of a node.
    virtual void AddChildren(wxDBTreeListItem&) {}
    /// Changes the number of children that a node has deferred.
    void SetDeferredCount(wxDBTreeListItem& item, size_t count);

    // An owner that refills the tree saves the expanded nodes before and restores them afterwards.
    // Saved states are a stack, and Clear keeps them.

    void PushExpandState();
    /// Nodes with children that were not expanded, or did not exist, become collapsed. Does nothing
    /// if no state is saved.
    void PopExpandState(bool redraw);
    bool HaveSavedExpandState() const { return !m_ExpandStates.empty(); }

    /// Expands the ancestors of each new node, so that it is shown.
    bool m_AlwaysInsert = false;

    int GetLastSelect() const override { return RowWithItem(m_Anchor); }
    void SetLastSelect(int row) override { m_Anchor = ItemAtRow(row); }

    wxColour GetRowBGColor(int row) const override;
    void DrawCell(wxDC& dc, int row, int column, wxRect rect, bool hot) override;
    const wxCursor* CustomizeCursor(int row, int column, int x, int y) override;
    void OnCellPressed(int row, int column, int x, int y,
                       const wxKeyboardState& modifiers) override;
    void DoClear() override;

private:
    static constexpr int k_MarkSize = 11;

    void OnItemSelected(wxListEvent& event);
    void OnItemDeselected(wxListEvent& event);
    void Toggle(wxDBTreeListItem* item, bool all);

    void AddDeferredChildren(wxDBTreeListItem& item);
    void SetExpanded(wxDBTreeListItem& item, bool expanded);
    void ShowNewItem(wxDBTreeListItem& item);
    void SetExpanded(const std::function<bool(const wxDBTreeListItem&)>& expanded);
    void UpdateRows();

    bool IsRightAligned() const;
    wxRect MarkRect(const wxDBTreeListItem& item, const wxRect& cell) const;
    /// Returns the node whose expand mark is at a position in a cell, or a null pointer.
    wxDBTreeListItem* MarkAt(int row, int column, int x, int y) const;

    std::list<wxDBTreeListItem> m_Items;
    wxDBTreeListItem m_Root;
    std::unique_ptr<TreeRows> m_Rows;
    std::unordered_set<const wxDBTreeListItem*> m_Selection;
    wxDBTreeListItem* m_Current = nullptr;
    wxDBTreeListItem* m_Anchor = nullptr;
    std::vector<std::set<String>> m_ExpandStates;
    const wxCursor m_ExpandCursor{wxCURSOR_RIGHT_ARROW};
};

}
