#pragma once

#include <wx/wxdblistctrl.h>

namespace plonix {

/// Writes the columns of a list as one option value.
String ColumnsToString(const vector<wxDBListCtrl::ColumnHeader>& columns);
/// Skips what it cannot read.
vector<wxDBListCtrl::ColumnHeader> StringToColumns(const String& text);

/// The columns that a list is sorted by. Their indexes follow their columns.
struct SortColumns {
    int first = 0;
    int second = -1; ///< -1 for none.

    /// Corrects values that do not fit the number of columns.
    void Validate(int count);
    /// Makes a column the first one. The old first one becomes the second.
    void Choose(int column);

    // Call these after the columns of the list have changed.

    void OnInserted(int column);
    void OnRemoved(int column);
    void OnMoved(int from, int to);
};

}
