#include "lists/zjoblistctrl.h"

#include <plonix/archivemessages.h>
#include <wx/listfilter.h>

namespace plonix {
namespace {

String Date(const ZjobsMsg& job)
{
    return job.m_Date.Format("%Y/%m/%d %H:%M");
}

constexpr Column<ZjobsMsg> k_Columns[] = {
    {0, "Name", [](const ZjobsMsg& job) { return job.m_Name; }},
    {1, "Date", Date,
     [](const ZjobsMsg& job) {
         return SortKey(job.m_Date.TotalMilliseconds(), static_cast<double>(job.m_Size));
     }},
    {2, "Size", [](const ZjobsMsg& job) { return String(std::to_string(job.m_Size)); },
     [](const ZjobsMsg& job) { return SortKey(static_cast<double>(job.m_Size)); }},
};

constexpr int k_DefaultColumns[] = {0, 1, 2};

SortKey KeyOf(const ZjobsMsg& job, const wxDBListCtrl::ColumnHeader* header)
{
    const Column<ZjobsMsg>* const column = header ? FindColumn(k_Columns, header->m_Type) : nullptr;
    return column ? column->GetKey(job) : SortKey();
}

}

ZjobListCtrl::ZjobListCtrl(wxWindow* parent) : ListCtrlBase(parent, wxID_ANY, "ZjobList", &m_Feed)
{
    LoadColumnInfo();
}

void ZjobListCtrl::AddZjob(const std::shared_ptr<ZjobsMsg>& job)
{
    m_Jobs.insert_or_assign(job->m_ID, job);
    m_Feed.Mark(job->m_ID);
}

void ZjobListCtrl::RemoveZjob(const UID& id)
{
    m_Jobs.erase(id);
    m_Feed.Mark(id);
}

void ZjobListCtrl::RemoveAll()
{
    m_Jobs.clear();
    Refill();
}

std::shared_ptr<ZjobsMsg> ZjobListCtrl::FindZjob(const UID& id) const
{
    const auto found = m_Jobs.find(id);
    return found == m_Jobs.end() ? nullptr : found->second;
}

void ZjobListCtrl::SetFilter(std::vector<String> words)
{
    m_Filter = std::move(words);
    Refilter();
}

vector<ColumnType> ZjobListCtrl::GetColumnTypes() const
{
    return ListTypes(k_Columns);
}

std::span<const int> ZjobListCtrl::DefaultColumns() const
{
    return k_DefaultColumns;
}

vector<UID> ZjobListCtrl::GetAllIDs() const
{
    vector<UID> ids;
    for (const auto& [id, job] : m_Jobs)
        ids.push_back(id);
    return ids;
}

std::optional<RowOrder::Record> ZjobListCtrl::Describe(const UID& id, const ColumnHeader* first,
                                                       const ColumnHeader* second) const
{
    const std::shared_ptr<ZjobsMsg> job = FindZjob(id);
    if (!job)
        return {};
    return RowOrder::Record{.id = id, .first = KeyOf(*job, first), .second = KeyOf(*job, second)};
}

bool ZjobListCtrl::PassesFilter(const UID& id) const
{
    const std::shared_ptr<ZjobsMsg> job = FindZjob(id);
    return job && ListItemPassesFilter({job->m_Name, Date(*job)}, m_Filter);
}

String ZjobListCtrl::GetDisplayText(int row, int column) const
{
    const std::shared_ptr<ZjobsMsg> job = FindZjob(GetID(row));
    const Column<ZjobsMsg>* const found = FindColumn(k_Columns, GetColumnType(column));
    return job && found ? found->text(*job) : String();
}

}
