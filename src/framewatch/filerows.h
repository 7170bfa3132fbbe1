#pragma once

#include "framefiles.h"

namespace plonix {

enum class FileColumn { Name, Size, Date };

/// Returns what a column of the list shows for a file. Columns about its contents are empty while
/// the file is missing.
String FileText(const FrameFiles& files, size_t file, FileColumn column);

/// The order in which files are listed, and which of them are selected.
class FileRows {
public:
    /// Lists this many files in the order of their frames, and selects none.
    void Reset(size_t count);

    int Count() const { return static_cast<int>(m_Ascending.size()); }
    size_t FileAt(int row) const
    {
        return m_Ascending[m_IsAscending ? row : m_Ascending.size() - 1 - row];
    }

    /// Missing files come first. Files that compare equal keep their order, or, in descending order,
    /// its reverse.
    void Sort(const FrameFiles& files, FileColumn column, bool ascending);

    bool IsSelected(int row) const { return m_Selected[FileAt(row)]; }
    void Select(int row, bool select) { m_Selected[FileAt(row)] = select; }
    /// Selects these files and no others.
    void SelectFiles(const vector<size_t>& files);
    vector<int> SelectedRows() const;
    /// In the order of the frames.
    vector<size_t> SelectedFiles() const;

private:
    vector<size_t> m_Ascending;
    bool m_IsAscending = true;
    vector<bool> m_Selected; // by file
};

}
