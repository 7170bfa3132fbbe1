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
    {0, "Name", [](const ZjobsMsg& job) { return job.m_Name; },
     [](const ZjobsMsg& job) {
         return SortKey(job.m_Name, job.m_Date.TotalMilliseconds(), job.m_Size);
     }},
    {1, "Date", Date,
     [](const ZjobsMsg& job) {
         return SortKey(job.m_Date.TotalMilliseconds(), static_cast<double>(job.m_Size));
     }},
    {2, "Size", [](const ZjobsMsg& job) { return String(std::to_string(job.m_Size)); },
     [](const ZjobsMsg& job) { return SortKey(static_cast<double>(job.m_Size)); }},
};

constexpr int k_DefaultColumns[] = {0, 1, 2};

}

ZjobListCtrl::ZjobListCtrl(wxWindow* parent)
    : RecordListCtrl(parent, wxID_ANY, "ZjobList", &m_Feed, k_Columns, [this](const ZjobsMsg& job) {
          return ListItemPassesFilter({job.m_Name, Date(job)}, m_Words);
      })
{
    LoadColumnInfo();
}

void ZjobListCtrl::AddZjob(const std::shared_ptr<ZjobsMsg>& job)
{
    m_Feed.Mark(job->m_ID);
    m_Jobs.insert_or_assign(job->m_ID, job);
}

void ZjobListCtrl::RemoveZjob(const UID& id)
{
    m_Feed.Mark(id);
    m_Jobs.erase(id);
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
    m_Words = std::move(words);
    Refilter();
}

std::span<const int> ZjobListCtrl::DefaultColumns() const
{
    return k_DefaultColumns;
}

ZjobListCtrl::Records ZjobListCtrl::GetAll() const
{
    return {m_Jobs.begin(), m_Jobs.end()};
}

}
