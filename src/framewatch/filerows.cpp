#include "filerows.h"

#include <numeric>

#include <zelk/format.h>

namespace plonix {

String FileText(const FrameFiles& files, size_t file, FileColumn column)
{
    constexpr uint64 k_Kilobyte = 1024;

    if (column == FileColumn::Name)
        return files.PathOf(file);
    const FrameFiles::Found& found = files.Last(file);
    if (!found)
        return {};
    return column == FileColumn::Size ? SFormat("%llu KB", found->size / k_Kilobyte)
                                      : found->modified.Format(k_DateTimeNoMS);
}

void FileRows::Reset(size_t count)
{
    m_Ascending.resize(count);
    std::iota(m_Ascending.begin(), m_Ascending.end(), 0);
    m_IsAscending = true;
    m_Selected.assign(count, false);
}

void FileRows::Sort(const FrameFiles& files, FileColumn column, bool ascending)
{
    m_IsAscending = ascending;
    const auto sortBy = [&](auto key) { std::ranges::stable_sort(m_Ascending, {}, key); };
    switch (column) {
    case FileColumn::Name: return sortBy([](size_t file) { return file; });
    case FileColumn::Size:
        return sortBy([&](size_t file) {
            const FrameFiles::Found& found = files.Last(file);
            return found ? std::optional(found->size) : std::nullopt;
        });
    case FileColumn::Date:
        return sortBy([&](size_t file) {
            const FrameFiles::Found& found = files.Last(file);
            return found ? std::optional(found->modified) : std::nullopt;
        });
    }
}

void FileRows::SelectFiles(const vector<size_t>& files)
{
    m_Selected.assign(m_Selected.size(), false);
    for (const size_t file : files)
        m_Selected[file] = true;
}

vector<int> FileRows::SelectedRows() const
{
    vector<int> rows;
    for (int row = 0; row < Count(); ++row) {
        if (IsSelected(row))
            rows.push_back(row);
    }
    return rows;
}

vector<size_t> FileRows::SelectedFiles() const
{
    vector<size_t> files;
    for (size_t file = 0; file < m_Selected.size(); ++file) {
        if (m_Selected[file])
            files.push_back(file);
    }
    return files;
}

}
