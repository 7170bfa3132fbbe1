#include "filelist.h"

#include <plonix/plonixapp.h>
#include <wx/sortarrows.h>
#include <wx/wxplonixcolors.h>
#include <wx/wxpstring.h>

#include "analysis.h"

namespace plonix {
namespace {

constexpr const char* o_FileListCols = "FileListCols";
constexpr const char* o_Window = "Window";

struct ColumnRow {
    const char* title; // also the key of the width in the options
    int width; // unless the sample needs more
    const char* sample = "";
};

/// In the order of FileColumn.
constexpr ColumnRow k_Columns[] = {{wxTRANSLATE("Filename"), 275},
                                   {wxTRANSLATE("Size"), 100},
                                   {wxTRANSLATE("Date"), 100, "0000/00/00 00:00:00"}};

ColorName ColorOf(Verdict verdict)
{
    switch (verdict) {
    case Verdict::Unchecked:
    case Verdict::Missing: return ColorName::TextGrey;
    case Verdict::TooSmall: return ColorName::TextRed;
    case Verdict::OddSize: return ColorName::TextOrange;
    case Verdict::Good: return ColorName::Text;
    }
    return ColorName::Text;
}

}

FileList::FileList(wxWindow* parent) : wxDBListCtrl(parent)
{
    wxFont font = GetFont();
    font.SetPointSize(font.GetPointSize() - 1);
    GetBody()->SetFont(font);

    OptionsFile& options = PlonixApp::GetOptions();
    for (const ColumnRow& column : k_Columns) {
        const int needed = GetBody()->GetTextExtent(column.sample).x + 3 * GetCellPadding();
        const int width = std::max(column.width, needed);
        AddColumn(0, FromWx(wxGetTranslation(column.title)),
                  options.GetValue(o_FileListCols, column.title, width));
    }
    m_SortColumn = std::clamp(options.GetValue(o_Window, "SortCol", 0), 0, GetColumnCount() - 1);
    m_Ascending = options.GetValue(o_Window, "SortAscending", true);

    SetImageList(&SortArrows());
    ShowSortColumn();

    Bind(wxEVT_LIST_ITEM_SELECTED,
         [this](wxListEvent& event) { SelectRow(event.GetIndex(), true); });
    Bind(wxEVT_LIST_ITEM_DESELECTED,
         [this](wxListEvent& event) { SelectRow(event.GetIndex(), false); });
    Bind(wxEVT_LIST_COL_CLICK, [this](wxListEvent& event) { SetSortCol(event.GetColumn()); });
}

void FileList::SetFiles(FrameFiles files)
{
    Clear();
    m_Files = std::move(files);
    m_Rows.Reset(m_Files.Count());
    Sort();
    Insert(0, m_Files.Count(), /*redraw=*/true);
}

void FileList::Judge(const AnalysisSettings& settings)
{
    m_Files.Judge(settings);
    Redraw();
}

void FileList::SetSortCol(int column)
{
    if (column < 0 || column >= GetColumnCount())
        return;
    m_Ascending = column != m_SortColumn || !m_Ascending;
    SetColumnImage(m_SortColumn, k_NoArrow);
    m_SortColumn = column;
    ShowSortColumn();
    Sort();
}

void FileList::ShowSortColumn()
{
    SetColumnImage(m_SortColumn, m_Ascending ? k_Ascending : k_Descending);
    SetHighlightColumn(m_SortColumn);
}

void FileList::Sort()
{
    m_Rows.Sort(m_Files, static_cast<FileColumn>(m_SortColumn), m_Ascending);
    Redraw();
}

void FileList::SelectRow(int row, bool select)
{
    if (!IsValid(row))
        return;
    m_Rows.Select(row, select);
    RedrawItem(row);
}

void FileList::SelectFiles(const vector<size_t>& files)
{
    m_Rows.SelectFiles(files);
    Redraw();
}

Path FileList::CurrentSelection() const
{
    Path first;
    for (const size_t file : SelectedFiles()) {
        const Path path = m_Files.PathOf(file);
        if (first.Empty() || path < first)
            first = path;
    }
    return first;
}

void FileList::SaveColumnWidths() const
{
    for (int i = 0; i < GetColumnCount(); ++i)
        PlonixApp::GetOptions().SetValue(o_FileListCols, k_Columns[i].title, GetColumnWidth(i));
}

bool FileList::IsRowSelected(int row) const
{
    return IsValid(row) && m_Rows.IsSelected(row);
}

String FileList::GetDisplayText(int row, int column) const
{
    return IsValid(row) ? FileText(m_Files, m_Rows.FileAt(row), static_cast<FileColumn>(column))
                        : String();
}

wxColour FileList::GetRowColor(int row) const
{
    return wxpGetColor(IsValid(row) ? ColorOf(m_Files.GetVerdict(m_Rows.FileAt(row)))
                                    : ColorName::Text);
}

void FileList::DoClear()
{
    m_Files = {};
    m_Rows.Reset(0);
}

}
