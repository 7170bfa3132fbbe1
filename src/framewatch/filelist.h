#pragma once

#include <wx/wxdblistctrl.h>

#include "filerows.h"

namespace plonix {

/// The list of the files of one image format.
class FileList : public wxDBListCtrl {
public:
    explicit FileList(wxWindow* parent);

    const FrameFiles& Files() const { return m_Files; }
    /// Replaces all rows.
    void SetFiles(FrameFiles files);

    /// Stores what was found at a file's path. Returns whether that differs from before.
    bool Update(size_t file, const FrameFiles::Found& found) { return m_Files.Update(file, found); }
    void Judge(const AnalysisSettings& settings);

    /// Sorts by another column, or reverses the order of the current one.
    void SetSortCol(int column);
    void Sort();

    void SelectFiles(const vector<size_t>& files);
    vector<size_t> SelectedFiles() const { return m_Rows.SelectedFiles(); }
    /// Returns the first selected path in byte order; empty if nothing is selected.
    Path CurrentSelection() const;

    void SaveColumnWidths() const;

    bool IsRowSelected(int row) const override;
    vector<int> GetSelection() const override { return m_Rows.SelectedRows(); }
    String GetDisplayText(int row, int column) const override;

protected:
    wxColour GetRowColor(int row) const override;
    void DoClear() override;

private:
    bool IsValid(int row) const { return row >= 0 && row < m_Rows.Count(); }
    void SelectRow(int row, bool select);
    void ShowSortColumn();

    FrameFiles m_Files;
    FileRows m_Rows;
    int m_SortColumn;
    bool m_Ascending;
};

}
