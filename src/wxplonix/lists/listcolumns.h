#pragma once

#include <wx/wxdblistctrl.h>

namespace plonix {

/// The columns of a list from left to right, without gaps, and which of them is highlighted.
class ListColumns {
public:
    using Column = wxDBListCtrl::ColumnHeader;

    static constexpr int k_MinWidth = 20;

    int Count() const { return static_cast<int>(m_Columns.size()); }
    const Column& operator[](int column) const { return m_Columns[column]; }
    Column& operator[](int column) { return m_Columns[column]; }

    void Insert(int pos, const Column& column);
    void Remove(int column);
    void Clear() { m_Columns.clear(); }
    /// Returns the new place, which is in the list for every `offset`.
    int Move(int column, int offset);

    int Highlight() const { return m_Highlight; }
    void SetHighlight(int column) { m_Highlight = column; }

    int FindType(int type) const;
    /// Returns the column at a distance from the left edge of the first one, or -1. The right edge
    /// of the last column belongs to it. Stores the distance from the column's left edge.
    int At(int x, int* offset = nullptr) const;
    /// Returns the column whose right edge is within three pixels of that distance, or -1.
    int EdgeAt(int x) const;
    int Left(int column) const;

    String Widths() const;
    /// Returns the change of the total width. Missing widths stay as they are.
    int SetWidths(const String& widths);

private:
    std::vector<Column> m_Columns;
    int m_Highlight = -1;
};

}
