#include "lists/listctrlbase.h"

#include <wx/translation.h>
#include <wx/utils.h>

#include <plonix/plonixapp.h>
#include <wx/sortarrows.h>
#include <wx/wxpstring.h>

namespace plonix {
namespace {

constexpr const char* o_AllColumns = "AllColumns";
constexpr const char* o_SortCol = "SortCol";
constexpr const char* o_Sort2Col = "Sort2Col";

vector<ListCtrlBase*>& AllLists()
{
    static auto& lists = *new vector<ListCtrlBase*>;
    return lists;
}

}

ListCtrlBase::ListCtrlBase(wxWindow* parent, int id, const String& name, ChangeFeed* feed)
    : wxDBListCtrl(parent, id),
      m_Name(name.Empty() ? String(std::to_string(id)) : name)
{
    if (feed)
        m_Changes.emplace(*feed, [this](const UID& id) {
            if (IsShownOnScreen())
                m_Rows.KeepSource(id);
        });
    AllLists().push_back(this);
    SetImageList(&SortArrows());

    m_OtherChanges.Bind(wxEVT_TIMER, [this](wxTimerEvent&) { ShowChanges(); });
    Bind(wxEVT_LIST_COL_CLICK, [this](wxListEvent& event) { SortBy(event.GetColumn()); });
    Bind(wxEVT_LIST_COL_END_DRAG, [this](wxListEvent&) { SaveColumnInfo(); });
    Bind(wxEVT_LIST_ITEM_SELECTED, &ListCtrlBase::OnItemSelected, this);
    Bind(wxEVT_LIST_ITEM_DESELECTED, &ListCtrlBase::OnItemDeselected, this);
}

ListCtrlBase::~ListCtrlBase()
{
    std::erase(AllLists(), this);
}

const vector<ListCtrlBase*>& ListCtrlBase::All()
{
    return AllLists();
}

// Rows

void ListCtrlBase::Refill()
{
    if (m_Changes)
        m_Changes->Take();

    vector<std::pair<UID, Record>> all = GetAllRecords();
    // In the order of the memory, 50,000 jobs are read in three quarters of the time.
    std::ranges::sort(all, {}, &std::pair<UID, Record>::second);
    vector<RowOrder::Record> records;
    records.reserve(all.size());
    for (const auto& [id, record] : all)
        records.push_back(Describe(id, record));
    ChangeRows([&] { m_Rows.Assign(std::move(records), GetDirection()); });
    Redraw();
}

void ListCtrlBase::Refilter()
{
    ChangeRows(
        [this] { m_Rows.Filter([this](const Record& record) { return PassesFilter(record); }); });
    Redraw();
}

void ListCtrlBase::Sort()
{
    using Keys = RowOrder::Keys;

    // Reading all records takes most of the time. A reversed order needs none of them, and a new sort
    // column usually leaves the old one as the second.
    const auto old = std::exchange(
        m_KeyContents, {ContentOf(m_SortColumns.first), ContentOf(m_SortColumns.second)});
    const auto findOld = [&old](const auto& content) -> SortKey Keys::* {
        return content == old[0] ? &Keys::first : content == old[1] ? &Keys::second : nullptr;
    };
    SortKey Keys::* const first = findOld(m_KeyContents[0]);
    SortKey Keys::* const second = findOld(m_KeyContents[1]);

    const UID anchor = GetID(GetLastSelect());
    m_Rows.Sort(GetDirection(), [&](const Record& record, const Keys& keys) {
        return Keys{first ? keys.*first : GetKey(record, m_SortColumns.first),
                    second ? keys.*second : GetKey(record, m_SortColumns.second)};
    });
    SetLastSelect(RowOf(anchor));
    Redraw();
}

void ListCtrlBase::ShowChanges()
{
    if (!m_Changes || m_Changes->Empty() || !CanMoveRows())
        return;

    // The window must answer the user while 50,000 jobs arrive.
    constexpr size_t k_MaxChanges = 2'000;
    constexpr int k_Pause = 25; // milliseconds

    const ChangeFeed::Changes changes = m_Changes->Take(k_MaxChanges);
    if (changes.all || AlwaysRefills())
        return Refill();
    if (!m_Changes->Empty())
        m_OtherChanges.StartOnce(k_Pause);

    vector<RowOrder::Record> changed;
    vector<UID> removed;
    const auto update = [&](const UID& id) {
        if (const Record record = FindRecord(id))
            changed.push_back(Describe(id, record));
        else
            removed.push_back(id);
    };
    std::ranges::for_each(changes.ids, update);

    const bool canMove = std::ranges::any_of(std::array{m_SortColumns.first, m_SortColumns.second},
                                             [this](int column) {
                                                 const ColumnHeader* header = SortColumn(column);
                                                 return header && HasDependentKeys(*header);
                                             });
    const auto passes = [this](const UID& id) {
        const Record record = FindRecord(id);
        return record && PassesFilter(record);
    };
    for (const UID& id : changes.dependents) {
        if (canMove || passes(id) != m_Rows.IsShown(id))
            update(id);
    }

    const auto visibleIDs = [this] {
        vector<UID> visible;
        for (int row = FirstVisibleItem(); row <= LastVisibleItem(); row++)
            visible.push_back(GetID(row));
        return visible;
    };
    const vector<UID> before = visibleIDs();
    ChangeRows([&] { m_Rows.Update(std::move(changed), removed); });

    // Painting takes longer than all else, and most changes are outside of the visible rows.
    const auto hasChanged = [&](const UID& id) {
        return changes.ids.contains(id) || changes.dependents.contains(id);
    };
    if (std::ranges::any_of(before, hasChanged) || visibleIDs() != before)
        Redraw();
}

RowOrder::Direction ListCtrlBase::GetDirection() const
{
    const auto isAscending = [this](int column) {
        const ColumnHeader* header = SortColumn(column);
        return !header || header->m_Flag;
    };
    return {isAscending(m_SortColumns.first), isAscending(m_SortColumns.second)};
}

SortKey ListCtrlBase::GetKey(const Record& record, int column) const
{
    const ColumnHeader* header = SortColumn(column);
    return header ? GetKey(record, *header) : SortKey();
}

std::pair<int, String> ListCtrlBase::ContentOf(int column) const
{
    const ColumnHeader* header = SortColumn(column);
    return header ? std::pair(header->m_Type, header->m_Custom) : std::pair(-1, String());
}

RowOrder::Record ListCtrlBase::Describe(const UID& id, const Record& record) const
{
    return {.id = id,
            .keys = {GetKey(record, m_SortColumns.first), GetKey(record, m_SortColumns.second)},
            .shown = PassesFilter(record),
            .source = record};
}

void ListCtrlBase::ChangeRows(const std::function<void()>& change)
{
    const UID anchor = GetID(GetLastSelect());
    change();
    DeselectHidden();

    // The control would report removed rows as deselected, but they are only its last rows.
    m_ChangingRows = true;
    const int before = GetItemCount();
    const int now = static_cast<int>(m_Rows.Size());
    if (now > before)
        Insert(before, now - before, /*redraw=*/false);
    else if (now < before)
        Remove(now, before - now);
    m_ChangingRows = false;

    SetLastSelect(RowOf(anchor));
}

void ListCtrlBase::DeselectHidden()
{
    std::erase_if(m_Selection, [this](const UID& id) { return !m_Rows.IsShown(id); });
}

bool ListCtrlBase::CanMoveRows() const
{
    return IsShownOnScreen() && !(GetBody()->HasCapture() && wxGetMouseState().LeftIsDown());
}

void ListCtrlBase::OnTimer()
{
    ShowChanges();
}

void ListCtrlBase::DoClear()
{
    m_Rows.Clear();
    m_Selection.clear();
}

// Selection

void ListCtrlBase::SetSelection(set<UID> selection, const UID& focus)
{
    m_Selection = std::move(selection);
    DeselectHidden();
    SetLastSelect(RowOf(focus));
    Redraw();
}

bool ListCtrlBase::IsRowSelected(int row) const
{
    return !m_ChangingRows && m_Selection.contains(GetID(row));
}

std::vector<int> ListCtrlBase::GetSelection() const
{
    std::vector<int> rows;
    for (const UID& id : m_Selection) {
        if (const int row = RowOf(id); row >= 0)
            rows.push_back(row);
    }
    std::ranges::sort(rows);
    return rows;
}

void ListCtrlBase::OnItemSelected(wxListEvent& event)
{
    event.Skip();
    const int row = static_cast<int>(event.GetIndex());
    if (const UID id = GetID(row)) {
        m_Selection.insert(id);
        RedrawItem(row);
    }
}

void ListCtrlBase::OnItemDeselected(wxListEvent& event)
{
    event.Skip();
    const int row = static_cast<int>(event.GetIndex());
    if (m_Selection.erase(GetID(row)) > 0)
        RedrawItem(row);
}

// Columns

void ListCtrlBase::LoadColumnInfo()
{
    OptionsFile& options = PlonixApp::GetOptions();
    for (const ColumnHeader& column :
         StringToColumns(options.GetValue(m_Name, o_AllColumns, String::Null)))
        AddColumn(column);
    if (GetColumnCount() == 0)
        AddDefaultColumns();

    m_SortColumns = {options.GetValue(m_Name, o_SortCol, 0),
                     options.GetValue(m_Name, o_Sort2Col, -1)};
    m_SortColumns.Validate(GetColumnCount());
    m_KeyContents = {ContentOf(m_SortColumns.first), ContentOf(m_SortColumns.second)};
    ShowSortImages();
}

void ListCtrlBase::SaveColumnInfo()
{
    vector<ColumnHeader> columns;
    for (int column = 0; column < GetColumnCount(); column++)
        columns.push_back(GetColumn(column));

    OptionsFile& options = PlonixApp::GetOptions();
    const OptionsFile::PauseAutoWrite pause(options);
    options.SetValue(m_Name, o_AllColumns, ColumnsToString(columns));
    options.SetValue(m_Name, o_SortCol, m_SortColumns.first);
    options.SetValue(m_Name, o_Sort2Col, m_SortColumns.second);
}

void ListCtrlBase::AddDefaultColumns()
{
    const vector<ColumnType> types = GetColumnTypes();
    for (const int type : DefaultColumns()) {
        const auto found = std::ranges::find(types, type, &ColumnType::type);
        AddColumn(type, FromWx(wxGetTranslation(found->title)), found->width);
    }
}

void ListCtrlBase::SetDefaultColumns()
{
    RemoveAllColumns();
    AddDefaultColumns();
    m_SortColumns = {};
    ColumnsChanged();
}

void ListCtrlBase::InsertColumn(int pos, int type, const String& label, const String& custom)
{
    wxDBListCtrl::InsertColumn(pos, type, label, custom, /*width=*/100);
    m_SortColumns.OnInserted(pos);
    ColumnsChanged();
}

void ListCtrlBase::RemoveColumn(int column)
{
    wxDBListCtrl::RemoveColumn(column);
    m_SortColumns.OnRemoved(column);
    ColumnsChanged();
}

void ListCtrlBase::MoveColumn(int column, int offset)
{
    wxDBListCtrl::MoveColumn(column, offset);
    m_SortColumns.OnMoved(column, std::clamp(column + offset, 0, GetColumnCount() - 1));
    ColumnsChanged();
}

void ListCtrlBase::SortBy(int column)
{
    if (column == m_SortColumns.first)
        SetColumnFlag(column, !GetColumnFlag(column));
    else
        m_SortColumns.Choose(column);
    ColumnsChanged();
}

void ListCtrlBase::ColumnsChanged()
{
    SaveColumnInfo();
    ShowSortImages();
    Sort();
}

const wxDBListCtrl::ColumnHeader* ListCtrlBase::SortColumn(int column) const
{
    return column >= 0 && column < GetColumnCount() ? &GetColumn(column) : nullptr;
}

void ListCtrlBase::ShowSortImages()
{
    for (int column = 0; column < GetColumnCount(); column++) {
        const bool ascending = GetColumnFlag(column);
        SortArrow arrow = k_NoArrow;
        if (column == m_SortColumns.first)
            arrow = ascending ? k_Ascending : k_Descending;
        else if (column == m_SortColumns.second)
            arrow = ascending ? k_SecondAscending : k_SecondDescending;
        SetColumnImage(column, arrow);
    }
    SetHighlightColumn(m_SortColumns.first);
}

}
