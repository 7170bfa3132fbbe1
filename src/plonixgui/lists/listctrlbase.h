#pragma once

#include <array>
#include <optional>
#include <span>

#include <wx/timer.h>
#include <wx/wxdblistctrl.h>
#include <wx/wxtimed.h>

#include "farm/changefeed.h"
#include "lists/column.h"
#include "lists/columnlayout.h"
#include "lists/roworder.h"

namespace plonix {

/// The numbers are the first window IDs of the lists in views. The lists' options are stored under
/// their window IDs.
enum class ListKind { None = 0, Engines = 2500, Jobs = 2600, Work = 2700 };

/// The base of the lists of farm records: rows, selection, columns and sorting.
///
/// A visible list shows a change at the next tick, after 250 ms at most. A hidden one keeps the
/// changes until it is shown. Records stay selected while they move.
///
/// Identify a list by the event object of its events, and not by its window ID.
class ListCtrlBase : public wxDBListCtrl, public wxTimed {
public:
    ~ListCtrlBase() override;

    virtual ListKind Kind() const { return ListKind::None; }
    /// All lists that exist, hidden ones included, in the order of their creation.
    static const vector<ListCtrlBase*>& All();

    // Rows

    /// Returns the null ID if there is no such row.
    UID GetID(int row) const { return row < 0 ? UID::Null : m_Rows[row]; }
    /// Returns -1 if the record has no row.
    int RowOf(const UID& id) const { return m_Rows.RowOf(id); }

    /// Reads all records again.
    void Refill();
    /// Applies the filter again. Reads and sorts nothing else.
    void Refilter();
    /// Shows what has changed, if the list is visible. Of many changes, it shows the others later.
    void ShowChanges();

    // Selection

    /// All of them have a row.
    const set<UID>& GetSelectedIDs() const { return m_Selection; }
    bool HasSelection() const { return !m_Selection.empty(); }
    /// Also makes the row of `focus` the one from which keys and Shift extend the selection. Sends
    /// no events.
    void SetSelection(set<UID> selection, const UID& focus = UID::Null);
    bool IsRowSelected(int row) const override;
    /// Returns the rows in ascending order.
    std::vector<int> GetSelection() const override;

    // Columns. These save the layout, and the list stays sorted by the same columns.

    /// The columns that the column menu offers, in its order.
    virtual vector<ColumnType> GetColumnTypes() const = 0;
    virtual bool AllowsCustomColumns() const { return false; }
    /// Inserts a column of 100 pixels.
    void InsertColumn(int pos, int type, const String& label, const String& custom = {});
    void RemoveColumn(int column);
    /// Moves a column by `offset` places, but not beyond the first or the last place.
    void MoveColumn(int column, int offset);
    void SetDefaultColumns();
    /// Sorts by a column. If the list does already, reverses the order.
    void SortBy(int column);

protected:
    /// The options are stored in the section `name`, or under the window ID if it is empty. The
    /// derived constructor calls LoadColumnInfo and Refill at its end. Without a feed, the owner
    /// calls Refill after each change.
    ListCtrlBase(wxWindow* parent, int id, const String& name, ChangeFeed* feed);

    void LoadColumnInfo();

    /// The types of the columns of a new list.
    virtual std::span<const int> DefaultColumns() const = 0;

    // Records. RecordListCtrl implements these for one type.

    using Record = RowOrder::Source;
    /// Returns the record of a row. A visible list keeps those that have left their collection until
    /// it removes their rows.
    Record GetRecord(int row) const { return row < 0 ? nullptr : m_Rows.SourceOf(row); }
    virtual vector<std::pair<UID, Record>> GetAllRecords() const = 0;
    /// Returns null if the record no longer exists.
    virtual Record FindRecord(const UID& id) const = 0;
    virtual SortKey GetKey(const Record& record, const ColumnHeader& column) const = 0;
    virtual bool PassesFilter(const Record& record) const = 0;

    /// True if the sort key for this column can change with the records that a record depends on.
    virtual bool HasDependentKeys(const ColumnHeader&) const { return false; }
    /// True if each change requires all records to be read again.
    virtual bool AlwaysRefills() const { return false; }

    /// False while the list is hidden. Also false while the user presses the mouse button on a row:
    /// if the row moved away, the next motion of the mouse would select all rows up to it.
    bool CanMoveRows() const;
    /// Every 250 ms. Overrides call it.
    void OnTimer() override;
    void DoClear() override;

private:
    void OnItemSelected(wxListEvent& event);
    void OnItemDeselected(wxListEvent& event);

    void SaveColumnInfo();
    void AddDefaultColumns();
    /// Shows a new order of the columns, or other sort columns.
    void ColumnsChanged();
    const ColumnHeader* SortColumn(int column) const;
    void ShowSortImages();

    RowOrder::Direction GetDirection() const;
    SortKey GetKey(const Record& record, int column) const;
    /// The type of a column, and its content if the user has defined it.
    std::pair<int, String> ContentOf(int column) const;
    RowOrder::Record Describe(const UID& id, const Record& record) const;
    void Sort();
    /// Keeps the selection and the anchor while `change` changes the rows.
    void ChangeRows(const std::function<void()>& change);
    void DeselectHidden();

    const String m_Name;
    std::optional<ChangeFeed::Subscription> m_Changes;
    wxTimer m_OtherChanges;
    RowOrder m_Rows;
    set<UID> m_Selection;
    SortColumns m_SortColumns;
    std::array<std::pair<int, String>, 2> m_KeyContents; ///< What the keys of the rows stand for.
    bool m_ChangingRows = false;
};

}
