#include "lists/roworder.h"

#include <algorithm>

namespace plonix {
namespace {

std::strong_ordering Directed(std::strong_ordering order, bool ascending)
{
    return ascending ? order : 0 <=> order;
}

}

void RowOrder::Assign(vector<Record> records, Direction direction)
{
    m_Direction = direction;
    m_Records.clear();
    m_Sorted.clear();
    m_Sorted.reserve(records.size());
    for (Record& record : records) {
        const UID id = record.id;
        m_Sorted.push_back(&m_Records.emplace(id, std::move(record)).first->second);
    }
    std::ranges::sort(m_Sorted,
                      [this](const Record* a, const Record* b) { return IsBefore(a, b); });
    CollectRows();
}

void RowOrder::Update(vector<Record> changed, const vector<UID>& removed)
{
    // First take all moving records out of the sorted ones, which are searched by the old keys.
    vector<size_t> places;
    const auto takeOut = [&](const UID& id) {
        if (const auto found = m_Records.find(id); found != m_Records.end())
            places.push_back(PositionIn(m_Sorted, &found->second));
    };
    for (const UID& id : removed)
        takeOut(id);
    for (const Record& record : changed)
        takeOut(record.id);
    for (const size_t place : places)
        m_Sorted[place] = nullptr;
    std::erase(m_Sorted, nullptr);

    for (const UID& id : removed)
        m_Records.erase(id);
    Sorted added;
    for (Record& record : changed) {
        const UID id = record.id;
        added.push_back(&m_Records.insert_or_assign(id, std::move(record)).first->second);
    }
    InsertSorted(std::move(added));
    CollectRows();
}

void RowOrder::Filter(const std::function<bool(const UID&)>& passes)
{
    for (auto& [id, record] : m_Records)
        record.shown = passes(id);
    CollectRows();
}

void RowOrder::Clear()
{
    m_Rows.clear();
    m_Sorted.clear();
    m_Records.clear();
}

UID RowOrder::operator[](size_t row) const
{
    return row < m_Rows.size() ? m_Rows[row]->id : UID::Null;
}

int RowOrder::RowOf(const UID& id) const
{
    const auto found = m_Records.find(id);
    if (found == m_Records.end() || !found->second.shown)
        return -1;
    return static_cast<int>(PositionIn(m_Rows, &found->second));
}

bool RowOrder::IsShown(const UID& id) const
{
    const auto found = m_Records.find(id);
    return found != m_Records.end() && found->second.shown;
}

bool RowOrder::IsBefore(const Record* a, const Record* b) const
{
    if (const auto order = a->first <=> b->first; order != 0)
        return Directed(order, m_Direction.firstAscending) < 0;
    if (const auto order = a->second <=> b->second; order != 0)
        return Directed(order, m_Direction.secondAscending) < 0;
    return Directed(a->id <=> b->id, m_Direction.firstAscending) < 0;
}

size_t RowOrder::PositionIn(const Sorted& sorted, const Record* record) const
{
    const auto before = [this](const Record* a, const Record* b) { return IsBefore(a, b); };
    return std::ranges::lower_bound(sorted, record, before) - sorted.begin();
}

void RowOrder::InsertSorted(Sorted added)
{
    const auto before = [this](const Record* a, const Record* b) { return IsBefore(a, b); };
    std::ranges::sort(added, before);

    // Few records are added to many, so each place is searched for, and the rest is only copied.
    Sorted merged;
    merged.reserve(m_Sorted.size() + added.size());
    auto rest = m_Sorted.begin();
    for (const Record* record : added) {
        const auto place = std::upper_bound(rest, m_Sorted.end(), record, before);
        merged.insert(merged.end(), rest, place);
        merged.push_back(record);
        rest = place;
    }
    merged.insert(merged.end(), rest, m_Sorted.end());
    m_Sorted = std::move(merged);
}

void RowOrder::CollectRows()
{
    m_Rows.clear();
    std::ranges::copy_if(m_Sorted, std::back_inserter(m_Rows), &Record::shown);
}

}
