#include <wx/wxdbtreelistctrl.h>

#include <algorithm>

#include <wx/wxpdrawing.h>

#include "lists/treerows.h"

namespace plonix {
namespace {

/// Returns the number of ancestors below the root.
int DepthOf(const wxDBTreeListItem& item)
{
    int depth = -1;
    for (const wxDBTreeListItem* parent = item.GetParent(); parent; parent = parent->GetParent())
        ++depth;
    return depth;
}

bool AreAncestors(const wxDBTreeListItem& item,
                  const std::function<bool(const wxDBTreeListItem&)>& expanded)
{
    for (const wxDBTreeListItem* parent = item.GetParent(); parent; parent = parent->GetParent())
        if (parent->GetParent() && !expanded(*parent))
            return false;
    return true;
}

void DrawExpandMark(wxDC& dc, const wxRect& rect, bool expanded)
{
    const wxColour line(0x64, 0x64, 0x64);
    const wxColour light(0xff, 0xff, 0xff);
    const wxColour dark(0xda, 0xda, 0xda);
    dc.GradientFillLinear(rect, expanded ? dark : light, expanded ? light : dark, wxSOUTH);

    const wxDCPenChanger pen(dc, line);
    const wxDCBrushChanger brush(dc, *wxTRANSPARENT_BRUSH);
    dc.DrawRectangle(rect);
    const int middle = rect.width / 2;
    dc.DrawLine(rect.x + 2, rect.y + middle, rect.GetRight() - 1, rect.y + middle);
    if (!expanded)
        dc.DrawLine(rect.x + middle, rect.y + 2, rect.x + middle, rect.GetBottom() - 1);
}

}

wxDBTreeListCtrl::wxDBTreeListCtrl(wxWindow* parent, int id, long style, long extraHeight)
    : wxDBListCtrl(parent, id, style, extraHeight),
      m_Rows(std::make_unique<TreeRows>(
          m_Root, [this](wxDBTreeListItem& item) { AddDeferredChildren(item); }))
{
    Bind(wxEVT_LIST_ITEM_SELECTED, &wxDBTreeListCtrl::OnItemSelected, this);
    Bind(wxEVT_LIST_ITEM_ACTIVATED, &wxDBTreeListCtrl::OnItemSelected, this);
    Bind(wxEVT_LIST_ITEM_DESELECTED, &wxDBTreeListCtrl::OnItemDeselected, this);
}

wxDBTreeListCtrl::~wxDBTreeListCtrl() = default;

// Nodes

wxDBTreeListItem* wxDBTreeListCtrl::AppendItem(wxDBTreeListItem item, bool redraw)
{
    wxDBTreeListItem& stored = m_Items.emplace_back(std::move(item));
    wxDBTreeListItem& parent = stored.GetParent() ? *stored.GetParent() : m_Root;
    if (parent.Link(stored, parent.ChildCount()))
        ShowNewItem(stored);
    if (redraw)
        Redraw();
    return &stored;
}

wxDBTreeListItem* wxDBTreeListCtrl::InsertItem(wxDBTreeListItem item,
                                               const wxDBTreeListItem::Order& comesBefore)
{
    wxDBTreeListItem& stored = m_Items.emplace_back(std::move(item));
    wxDBTreeListItem& parent = stored.GetParent() ? *stored.GetParent() : m_Root;
    const auto& siblings = parent.GetChildren();
    const auto next = std::ranges::find_if(
        siblings, [&](const wxDBTreeListItem* sibling) { return comesBefore(stored, *sibling); });
    if (parent.Link(stored, next - siblings.begin()))
        ShowNewItem(stored);
    return &stored;
}

void wxDBTreeListCtrl::ShowNewItem(wxDBTreeListItem& item)
{
    const auto isExpanded = [](const wxDBTreeListItem& node) { return node.IsExpanded(); };
    if (AreAncestors(item, isExpanded)) {
        m_Rows->Invalidate();
        SetItemCount(GetItemCount() + 1 + (item.m_Expanded ? item.m_DeferredRows : 0));
    } else if (m_AlwaysInsert) {
        for (wxDBTreeListItem* node = item.m_Parent; node; node = node->m_Parent)
            node->m_Expanded = true;
        UpdateRows();
    }
}

void wxDBTreeListCtrl::Sort(const wxDBTreeListItem::Order& comesBefore)
{
    std::ranges::stable_sort(m_Root.m_Children,
                             [&comesBefore](const wxDBTreeListItem* a, const wxDBTreeListItem* b) {
                                 return comesBefore(*a, *b);
                             });
    m_Rows->Invalidate();
    Redraw();
}

void wxDBTreeListCtrl::DoClear()
{
    m_Current = nullptr;
    m_Anchor = nullptr;
    m_Selection.clear();
    m_Root.Clear();
    m_Rows->Invalidate();
    m_Items.clear();
}

// Rows

wxDBTreeListItem* wxDBTreeListCtrl::ItemAtRow(int row) const
{
    return m_Rows->At(row);
}

int wxDBTreeListCtrl::RowWithItem(const wxDBTreeListItem* item) const
{
    return item ? m_Rows->RowOf(*item) : -1;
}

void wxDBTreeListCtrl::UpdateRows()
{
    m_Rows->Invalidate();
    SetItemCount(m_Rows->Count());
}

void wxDBTreeListCtrl::ExpandItem(wxDBTreeListItem* item, bool expand)
{
    if (item->m_Expanded == expand)
        return;
    const int row = RowWithItem(item);
    if (row >= 0 && !expand) {
        // The rows are removed first: the list still asks which of them are selected.
        int end = row + 1;
        while (ItemAtRow(end) && DepthOf(*ItemAtRow(end)) > DepthOf(*item))
            ++end;
        Remove(row + 1, end - row - 1);
    }
    SetExpanded(*item, expand);
    UpdateRows();
    Redraw();
}

void wxDBTreeListCtrl::SetExpanded(wxDBTreeListItem& item, bool expanded)
{
    if (expanded && item.m_Deferred && item.m_DeferredRows == 0)
        AddDeferredChildren(item);
    item.m_Expanded = expanded;
}

void wxDBTreeListCtrl::AddDeferredChildren(wxDBTreeListItem& item)
{
    if (!std::exchange(item.m_Deferred, false))
        return;
    item.m_DeferredRows = 0;
    // The caller counts the new rows.
    const bool expanded = std::exchange(item.m_Expanded, false);
    AddChildren(item);
    item.m_Expanded = expanded;
}

void wxDBTreeListCtrl::SetDeferredCount(wxDBTreeListItem& item, size_t count)
{
    const int added = static_cast<int>(count) - item.m_DeferredRows;
    if (added == 0)
        return;
    item.m_DeferredRows += added;
    const auto isExpanded = [](const wxDBTreeListItem& node) { return node.IsExpanded(); };
    if (item.m_Expanded && AreAncestors(item, isExpanded)) {
        m_Rows->Invalidate();
        SetItemCount(GetItemCount() + added);
    }
}

void wxDBTreeListCtrl::ExpandAll()
{
    SetExpanded([](const wxDBTreeListItem&) { return true; });
    Redraw();
}

void wxDBTreeListCtrl::ContractAll()
{
    SetExpanded([](const wxDBTreeListItem&) { return false; });
    Redraw();
}

void wxDBTreeListCtrl::SetExpanded(const std::function<bool(const wxDBTreeListItem&)>& expanded)
{
    for (const int row : GetSelection())
        if (const auto* item = ItemAtRow(row); item && !AreAncestors(*item, expanded))
            DeselectRow(row);
    for (wxDBTreeListItem& item : m_Items) // also those that this adds
        SetExpanded(item, expanded(item));
    UpdateRows();
}

void wxDBTreeListCtrl::PushExpandState()
{
    std::set<String>& keys = m_ExpandStates.emplace_back();
    for (const wxDBTreeListItem& item : m_Items)
        if (item.IsExpanded() && item.HasChildren())
            keys.insert(item.GetKey());
}

void wxDBTreeListCtrl::PopExpandState(bool redraw)
{
    if (m_ExpandStates.empty())
        return;
    const std::set<String> keys = std::move(m_ExpandStates.back());
    m_ExpandStates.pop_back();
    SetExpanded([&keys](const wxDBTreeListItem& item) {
        return item.HasChildren() ? keys.contains(item.GetKey()) : item.IsExpanded();
    });
    if (redraw)
        Redraw();
}

// Selection

bool wxDBTreeListCtrl::IsRowSelected(int row) const
{
    return m_Selection.contains(ItemAtRow(row));
}

std::vector<int> wxDBTreeListCtrl::GetSelection() const
{
    std::vector<int> rows;
    for (const wxDBTreeListItem* item : m_Selection)
        rows.push_back(RowWithItem(item));
    std::ranges::sort(rows);
    return rows;
}

void wxDBTreeListCtrl::OnItemSelected(wxListEvent& event)
{
    wxDBTreeListItem* item = ItemAtRow(event.GetIndex());
    if (!item)
        return;
    m_Current = item;
    m_Selection.insert(item);
    RedrawItem(event.GetIndex());
    if (event.GetEventType() == wxEVT_LIST_ITEM_ACTIVATED)
        Toggle(item, event.GetString().Contains('A'));
}

void wxDBTreeListCtrl::OnItemDeselected(wxListEvent& event)
{
    m_Selection.erase(ItemAtRow(event.GetIndex()));
    m_Current = nullptr;
    RedrawItem(event.GetIndex());
}

void wxDBTreeListCtrl::Toggle(wxDBTreeListItem* item, bool all)
{
    if (!item->HasChildren())
        return;
    if (!all)
        ExpandItem(item, !item->IsExpanded());
    else if (item->IsExpanded())
        ContractAll();
    else
        ExpandAll();
    // Rows that were hidden may have been deselected.
    if (m_Selection.contains(item))
        m_Current = item;
}

// Expand marks

bool wxDBTreeListCtrl::IsRightAligned() const
{
    return GetColumnAlign(0) == Align::Right;
}

/// Right-aligned texts are indented from the right, with the marks in a column at the left.
wxRect wxDBTreeListCtrl::MarkRect(const wxDBTreeListItem& item, const wxRect& cell) const
{
    const int indent = IsRightAligned() ? 0 : DepthOf(item) * IndentMargin();
    constexpr int k_Margin = (IndentMargin() - k_MarkSize) / 2;
    return {cell.x + indent + k_Margin, cell.y + (cell.height - k_MarkSize) / 2, k_MarkSize,
            k_MarkSize};
}

const wxCursor* wxDBTreeListCtrl::CustomizeCursor(int row, int column, int x, int y)
{
    return MarkAt(row, column, x, y) ? &m_ExpandCursor : wxSTANDARD_CURSOR;
}

void wxDBTreeListCtrl::OnCellPressed(int row, int column, int x, int y,
                                     const wxKeyboardState& modifiers)
{
    if (wxDBTreeListItem* item = MarkAt(row, column, x, y))
        Toggle(item, modifiers.AltDown());
}

wxDBTreeListItem* wxDBTreeListCtrl::MarkAt(int row, int column, int x, int y) const
{
    wxDBTreeListItem* item = column == 0 ? ItemAtRow(row) : nullptr;
    const wxRect cell(0, 0, 0, GetRowHeight());
    return item && item->HasChildren() && MarkRect(*item, cell).Contains(x, y) ? item : nullptr;
}

// Drawing

String wxDBTreeListCtrl::GetDisplayText(int row, int column) const
{
    const wxDBTreeListItem* item = ItemAtRow(row);
    if (!item)
        return String();
    try {
        return item->GetDisplayText(*this, column);
    } catch (...) {
        return String(); // the other cells can still be shown
    }
}

wxColour wxDBTreeListCtrl::GetRowBGColor(int row) const
{
    const wxColour color = wxDBListCtrl::GetRowBGColor(row);
    const wxDBTreeListItem* item = ItemAtRow(row);
    switch (item ? DepthOf(*item) : 0) {
    case 1: return Brighten(color, 3, 10, 12);
    case 2: return Brighten(color, 12, 10, 3);
    default: return color;
    }
}

void wxDBTreeListCtrl::DrawCell(wxDC& dc, int row, int column, wxRect rect, bool hot)
{
    const wxDBTreeListItem* item = column == 0 ? ItemAtRow(row) : nullptr;
    if (item) {
        if (item->HasChildren()) {
            const wxRect mark = MarkRect(*item, rect);
            DrawExpandMark(dc, mark, item->IsExpanded());
            if (IsRightAligned()) {
                // A long text must not run into the mark at its left.
                const int right = rect.GetRight();
                rect.x = std::min(mark.GetRight() + 2, right);
                rect.SetRight(right);
            }
        }

        const int step = IsRightAligned() ? IndentMargin() / 2 : IndentMargin();
        const int indent = (DepthOf(*item) + item->HasChildren()) * step;
        rect.width -= indent;
        if (!IsRightAligned())
            rect.x += indent;
    }
    wxDBListCtrl::DrawCell(dc, row, column, rect, hot);
}

}
