#pragma once

#include <concepts>
#include <memory>
#include <vector>

#include <wx/colour.h>
#include <wx/cursor.h>
#include <wx/dc.h>
#include <wx/listbase.h>

#include <wx/celleditor.h>
#include <wx/wxppanel.h>
#include <zelk/string.h>

class wxImageList;

namespace plonix {
using namespace zelk;

class ListColumns;
class wxDBListBody;
class wxDBListHeader;
class wxpTextCtrl;

namespace Align {
enum Mode { Left = 0, Right = 2 };
}

/// The table of the graphical programs. It holds columns but no rows: a derived class supplies the
/// texts, the colors and the selection, and calls Insert, Remove and Clear to keep the number of
/// rows up to date. Texts and colors are requested for visible rows only.
///
/// The control reports what the user does by the toolkit's list events (wxEVT_LIST_ITEM_SELECTED,
/// _DESELECTED, _ACTIVATED, _RIGHT_CLICK, _COL_CLICK, _COL_RIGHT_CLICK, _COL_BEGIN_DRAG,
/// _COL_END_DRAG, _END_LABEL_EDIT) with row, column and point. It never changes the selection
/// itself: the derived class does when it handles wxEVT_LIST_ITEM_SELECTED and _DESELECTED, which
/// arrive before the operation that causes them returns. The string of an event that comes from the
/// mouse holds the modifier keys: "S" for Shift, "C" for Control, "A" for Alt.
class wxDBListCtrl : public wxpPanel {
public:
    static constexpr long k_NoHeader = 0x200;
    static constexpr long k_EditCells = 0x400; ///< used by wxpListBox and wxpListCtrl
    static constexpr long k_SingleSelection = 0x2000;

    struct ColumnHeader {
        String m_Label{};
        int m_Width = 150;
        int m_StartWidth = 0; ///< when the user began to resize the column
        bool m_Flag = true; ///< for the owner, such as the sort direction
        int m_Type = 0; ///< for the owner: what the column shows
        String m_Custom{}; ///< for the owner
        int m_Image = -1; ///< in the image list; -1 for none
        Align::Mode m_Align = Align::Left;
    };

    /// Rows are `extraHeight` percent higher than their text needs.
    explicit wxDBListCtrl(wxWindow* parent, int id = wxID_ANY, long style = 0,
                          long extraHeight = 0);
    ~wxDBListCtrl() override;

    // Columns

    /// Appends a column. A width of -1 means 150 pixels.
    void AddColumn(int type, const String& label, int width = -1, Align::Mode align = Align::Left);
    /// Inserts a left-aligned column. A negative width means 100 pixels.
    void InsertColumn(int pos, int type, const String& label, const String& custom, int width = -1);
    void InsertColumn(int pos, const wxString& label, int type, int width = -1);
    void RemoveColumn(int column);
    void RemoveAllColumns();
    /// Moves a column by `offset` places, but not beyond the first or the last place.
    void MoveColumn(int column, int offset);

    int GetColumnCount() const;
    const ColumnHeader& GetColumn(int column) const;
    String GetColumnName(int column) const { return GetColumn(column).m_Label; }
    int GetColumnType(size_t column) const { return GetColumn(column).m_Type; }
    int GetColumnSize(size_t column) const { return GetColumn(column).m_Width; }
    int GetColumnWidth(size_t column) const { return GetColumn(column).m_Width; }
    String GetColumnCustom(int column) const { return GetColumn(column).m_Custom; }
    Align::Mode GetColumnAlign(int column) const { return GetColumn(column).m_Align; }
    bool GetColumnFlag(int column) const { return GetColumn(column).m_Flag; }
    /// Returns the first column of that type, or -1.
    int FindColumnByType(int type) const;

    /// Leaves the scroll bars as they are, so that columns can be fitted to the window.
    void SetColumnWidth(int column, int width, bool redraw = true);
    void SetColumnLabel(int column, const String& label);
    void SetColumnCustom(int column, const String& custom);
    void SetColumnFlag(int column, bool flag);
    /// Shows an image of the image list in the column's head; -1 for none.
    void SetColumnImage(int column, int image);
    /// Sets the column that is drawn as the sort column; -1 for none.
    void SetHighlightColumn(int column);
    /// The caller keeps the ownership.
    void SetImageList(wxImageList* images) { m_ImageList = images; }

    // The widths, as one value in the program's options file

    void SaveColumnSizes(const String& section, const String& key) const;
    void RestoreColumnSizes(const String& section, const String& key);

    // Rows

    int GetItemCount() const;
    void Insert(int pos, size_t count, bool redraw);
    /// Inserts one row.
    void Insert(int pos, std::same_as<bool> auto redraw) { Insert(pos, 1, redraw); }
    /// Sends wxEVT_LIST_ITEM_DESELECTED for selected rows that are removed. IsRowSelected must
    /// still answer for these rows.
    void Remove(int pos, size_t count = 1);
    /// Calls DoClear and removes all rows. Sends no events.
    void Clear();

    // Selection

    virtual bool IsRowSelected(int row) const = 0;
    virtual std::vector<int> GetSelection() const = 0;
    /// Selects a row as a click does and scrolls it into view.
    void Select(int row, int column = 0);
    void DeselectAll();
    /// Selects a row and sends wxEVT_LIST_ITEM_ACTIVATED, as a double click does.
    void Activate(int row, int column = 0);

    virtual String GetDisplayText(int row, int column) const = 0;

    // Drawing. Requests are merged; the redraw follows within 75 ms.

    void Redraw();
    void RedrawItem(int row);
    void RedrawItems(int row1, int row2);
    void RedrawCell(int row, int column);
    void RedrawCells(int row1, int row2, int column1, int column2);
    void RedrawColumn(int column);
    void RedrawColumns(int column1, int column2);

    /// Scrolls until the row is completely visible.
    void EnsureVisible(int row);
    /// Returns the position of a cell in the window that GetBody returns.
    wxRect GetCellRect(int row, int column) const;
    /// Returns the window that shows the rows and has the keyboard focus. Keys and mouse events
    /// arrive there.
    wxWindow* GetBody() const;
    /// Places a window over a cell, where it stays while the list scrolls. The previous one is
    /// hidden at once and destroyed in idle time. A null pointer only removes it.
    void Overlay(wxWindow* window, int row = 0, int column = 0);
    /// Logs every change of the scroll bars.
    void ReportScrollbars();

    bool Enable(bool enable = true) override;
    void SetFocus() override;
    void SetScrollPos(int orientation, int position, bool refresh = true) override;
    int GetScrollPos(int orientation) const override;
    int GetScrollThumb(int orientation) const override;
    int GetScrollRange(int orientation) const override;

protected:
    // What a derived class may change about the drawing. For each visible row, the control calls
    // PrepareToDraw, PrepareColors, DrawCell for each column, and CleanupAfterDraw. Below the last
    // row it draws empty ones, without calling DrawCell.

    virtual void PrepareToDraw(int /*row*/) {}
    /// The default is the display text.
    virtual String GetCellToolTip(int row, int column) const;
    virtual wxColour GetRowColor(int row) const;
    /// Also called for the empty rows below the last one.
    virtual wxColour GetRowBGColor(int row) const;
    /// Combines the row's colors with its state. `endRow` is the end of the rows being drawn,
    /// which may exceed the number of rows, and `hotRow` the row under the mouse or -1.
    virtual void PrepareColors(int row, int endRow, int hotRow, wxColour& text, wxColour& back);
    virtual void CleanupAfterDraw(int /*row*/) {}
    /// `dc` has the colors of the row and is clipped to `rect`. `hot` is true for the row under
    /// the mouse.
    virtual void DrawCell(wxDC& dc, int row, int column, wxRect rect, bool hot);
    /// Returns the cursor for a position in a cell. It must remain valid.
    virtual const wxCursor* CustomizeCursor(int row, int column, int x, int y);
    /// Called after a left click has changed the selection. `x` and `y` are relative to the cell.
    virtual void OnCellPressed(int /*row*/, int /*column*/, int /*x*/, int /*y*/,
                               const wxKeyboardState& /*modifiers*/)
    {
    }
    /// Removes the rows of the derived class.
    virtual void DoClear() {}
    /// Takes over the text of `m_Editor` for the cell (`m_EditRow`, `m_EditColumn`).
    virtual void CommitCellEdit() {}

    void AddColumn(const ColumnHeader& column);
    /// As Remove, but sends no events.
    void RemoveSilently(int pos, size_t count);
    /// For a derived class that moves the anchor itself.
    void SetItemCount(int count);
    /// Sends wxEVT_LIST_ITEM_DESELECTED.
    void DeselectRow(int row);

    /// The anchor: the row that Shift extends the selection from and that the arrow keys leave;
    /// -1 for none.
    virtual int GetLastSelect() const { return m_LastSelect; }
    virtual void SetLastSelect(int row)
    {
        m_LastSelect = row;
        if (row >= 0)
            m_KeyRow = row;
    }

    /// Draws a cell's text inside the padding and shortens it if necessary. Returns its width.
    /// `rect` becomes the rectangle without the padding.
    int DrawText(wxDC& dc, const String& text, wxRect& rect, Align::Mode align);
    /// Opens a text box over a cell, which stays with its row. CommitCellEdit and
    /// wxEVT_LIST_END_LABEL_EDIT follow unless the user cancels or the row is removed.
    void EnableEditOverlay(int row, int column);

    int GetRowHeight() const;
    static int GetCellPadding() { return 3; }
    const wxCursor* GetCurrentCursor() const;
    int FirstVisibleItem() const;
    int LastVisibleItem() const;
    bool IsScrollbarVisible(int orientation) const;

    const long m_Style;
    int m_EditRow = -1;
    int m_EditColumn = -1;
    wxpTextCtrl* m_Editor = nullptr;

private:
    friend class wxDBListBody;
    friend class wxDBListHeader;

    void InsertColumn(int pos, const ColumnHeader& column);
    void SendActivated(int row, int column);
    void CommitEdit();
    void MoveEdit(int row);
    void EndEdit(CellEditor::Result result);
    void EditNext(int cells);
    void OnKeyInOverlay(wxKeyEvent& event);
    void SendListEvent(wxEventType type, const wxPoint& point, int row, int column,
                       const wxString& text = wxString());

    std::unique_ptr<ListColumns> m_Columns;
    int m_LastSelect = -1;
    int m_KeyRow = -1; // the last anchor: where the arrow keys continue after its row was removed
    wxImageList* m_ImageList = nullptr;
    wxDBListHeader* m_Header;
    wxDBListBody* m_Body;
    std::unique_ptr<CellEditor> m_CellEditor;
};

}
