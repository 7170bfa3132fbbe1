#pragma once

#include <wx/font.h>

#include <wx/wxdblistctrl.h>

namespace plonix {

/// A table of strings with the interface of wxListCtrl. Columns are those of wxDBListCtrl and are
/// added first.
class wxpListCtrl : public wxDBListCtrl {
public:
    /// Accepts the styles of wxDBListCtrl.
    explicit wxpListCtrl(wxWindow* parent, int id = wxID_ANY, long style = 0);
    ~wxpListCtrl() override;

    /// Returns the row.
    long InsertItem(long row, const String& text, int image = -1);
    long InsertItem(long row, int image = -1);
    /// Sends no event for a selected row. Ignores an invalid row, as do the functions below.
    void DeleteItem(int row);

    void SetItem(int row, int column, const String& text);
    void SetItemText(int row, const wxString& text);
    void SetItemFont(int row, const wxFont& font);
    void SetItemTextColour(int row, const wxColour& colour);

    /// Returns the first selected row after `item`, or -1. Pass -1 to begin.
    int GetNextItem(int item, int geometry = wxLIST_NEXT_ALL,
                    int state = wxLIST_STATE_SELECTED) const;
    size_t GetSelectedItemCount() const { return GetSelection().size(); }

    bool IsRowSelected(int row) const override;
    /// Returns the rows in the order in which they were selected.
    std::vector<int> GetSelection() const override;
    String GetDisplayText(int row, int column) const override;

protected:
    wxColour GetRowColor(int row) const override;
    void DrawCell(wxDC& dc, int row, int column, wxRect rect, bool hot) override;
    void DoClear() override;
    void CommitCellEdit() override;

private:
    struct Row {
        std::vector<String> m_Cells;
        wxFont m_Font{};
        wxColour m_Color{};
        int m_Image = -1;
        /// Increases with each selected row; 0 for a row that is not selected.
        uint64 m_Selected = 0;
    };

    void OnItemSelected(wxListEvent& event);
    void OnItemDeselected(wxListEvent& event);
    void OnItemActivated(wxListEvent& event);
    bool IsValid(int row) const;

    std::vector<Row> m_Rows;
    uint64 m_Selections = 0;
};

}
