#include "lists/roworder.h"

#include <algorithm>
#include <cstring>
#include <ranges>
#include <span>
#include <unordered_set>

namespace plonix {
namespace {

void AppendDirected(std::string& key, std::string_view bytes, bool ascending)
{
    const size_t begin = key.size();
    key += bytes;
    if (!ascending) {
        for (char& byte : std::span(key).subspan(begin))
            byte = static_cast<char>(~byte);
    }
}

/// Returns eight bytes of a key as a number that sorts like them.
uint64 PartOf(const std::string& key, size_t offset)
{
    uint64 part = 0;
    if (offset < key.size())
        memcpy(&part, key.data() + offset, std::min(key.size() - offset, sizeof part));
    return __builtin_bswap64(part);
}

/// An entry, with the part of its key that is being compared. Following the pointer for each
/// comparison would take several times as long.
template <class Entry>
struct Item {
    uint64 part;
    Entry* entry;
};

/// Sorts items whose keys are equal before `offset`.
template <class Entry>
void SortFrom(std::span<Item<Entry>> items, size_t offset)
{
    for (Item<Entry>& item : items)
        item.part = PartOf(item.entry->key, offset);
    std::ranges::sort(items, {}, &Item<Entry>::part);

    for (auto first = items.begin(); first != items.end();) {
        const auto last = std::find_if(
            first, items.end(), [&](const Item<Entry>& item) { return item.part != first->part; });
        if (last - first > 1)
            SortFrom(std::span(first, last), offset + sizeof(uint64));
        first = last;
    }
}

}

void RowOrder::Assign(vector<Record> records, Direction direction)
{
    m_Direction = direction;
    m_Entries.reserve(records.size());
    m_Sorted.clear();
    m_Sorted.reserve(records.size());
    // Most records were there before, and their entries need no new memory.
    for (const Record& record : records) {
        Entry& entry = m_Entries[record.id];
        Encode(record, entry);
        m_Sorted.push_back(&entry);
    }
    if (m_Entries.size() > records.size()) {
        const std::unordered_set<const Entry*> current(m_Sorted.begin(), m_Sorted.end());
        std::erase_if(m_Entries, [&](const auto& item) { return !current.contains(&item.second); });
    }
    Sort(m_Sorted);
    m_Rows = Shown(m_Sorted);
}

void RowOrder::Update(vector<Record> changed, const vector<UID>& removed)
{
    // First take all moving records out of the sorted ones, which are searched by the old keys.
    Sorted leaving;
    for (const UID& id : removed) {
        if (const auto found = m_Entries.find(id); found != m_Entries.end())
            leaving.push_back(&found->second);
    }
    vector<Entry> entering;
    for (const Record& record : changed) {
        Entry entry;
        Encode(record, entry);
        const auto found = m_Entries.find(record.id);
        if (found != m_Entries.end()) {
            if (found->second.key == entry.key && found->second.shown == entry.shown) {
                found->second = std::move(entry); // the source may have been replaced
                continue;
            }
            leaving.push_back(&found->second);
        }
        entering.push_back(std::move(entry));
    }
    Remove(m_Sorted, leaving);
    Remove(m_Rows, leaving);

    for (const UID& id : removed)
        m_Entries.erase(id);
    Sorted added;
    for (Entry& entry : entering) {
        const UID id = entry.id;
        added.push_back(&m_Entries.insert_or_assign(id, std::move(entry)).first->second);
    }
    Sort(added);
    Insert(m_Sorted, added);
    Insert(m_Rows, Shown(added));
}

void RowOrder::Sort(Direction direction,
                    const std::function<Keys(const Source&, const Keys&)>& keysOf)
{
    m_Direction = direction;
    for (const auto& [address, entry] : InMemoryOrder()) {
        const Source source = entry->source.lock();
        SetKeys(source ? keysOf(source, entry->keys) : Keys(), *entry);
    }
    Sort(m_Sorted);
    m_Rows = Shown(m_Sorted);
}

void RowOrder::Filter(const std::function<bool(const Source&)>& passes)
{
    for (const auto& [address, entry] : InMemoryOrder()) {
        const Source source = entry->source.lock();
        entry->shown = source && passes(source);
    }
    m_Rows = Shown(m_Sorted);
}

void RowOrder::KeepSource(const UID& id)
{
    if (const auto found = m_Entries.find(id); found != m_Entries.end())
        found->second.kept = found->second.source.lock();
}

void RowOrder::Clear()
{
    m_Rows.clear();
    m_Sorted.clear();
    m_Entries.clear();
}

UID RowOrder::operator[](size_t row) const
{
    return row < m_Rows.size() ? m_Rows[row]->id : UID::Null;
}

int RowOrder::RowOf(const UID& id) const
{
    const auto found = m_Entries.find(id);
    if (found == m_Entries.end() || !found->second.shown)
        return -1;
    return static_cast<int>(PositionIn(m_Rows, &found->second));
}

bool RowOrder::IsShown(const UID& id) const
{
    const auto found = m_Entries.find(id);
    return found != m_Entries.end() && found->second.shown;
}

RowOrder::Source RowOrder::SourceOf(size_t row) const
{
    return row < m_Rows.size() ? m_Rows[row]->source.lock() : nullptr;
}

void RowOrder::Encode(const Record& record, Entry& entry) const
{
    entry.id = record.id;
    entry.shown = record.shown;
    entry.source = record.source;
    entry.address = record.source.get();
    entry.kept.reset();
    SetKeys(record.keys, entry);
}

void RowOrder::SetKeys(Keys keys, Entry& entry) const
{
    entry.keys = std::move(keys);
    const std::string_view id(reinterpret_cast<const char*>(entry.id.BinaryData()), sizeof(UID));
    const std::string& first = entry.keys.first.Bytes();
    const std::string& second = entry.keys.second.Bytes();

    entry.key.clear();
    entry.key.reserve(first.size() + second.size() + id.size());
    AppendDirected(entry.key, first, m_Direction.firstAscending);
    AppendDirected(entry.key, second, m_Direction.secondAscending);
    AppendDirected(entry.key, id, m_Direction.firstAscending);
}

void RowOrder::Sort(Sorted& entries)
{
    vector<Item<Entry>> items;
    items.reserve(entries.size());
    for (Entry* const entry : entries)
        items.push_back({0, entry});
    SortFrom(std::span(items), 0);
    std::ranges::transform(items, entries.begin(), &Item<Entry>::entry);
}

size_t RowOrder::PositionIn(const Sorted& sorted, const Entry* entry)
{
    return std::ranges::lower_bound(sorted, entry->key, {}, &Entry::key) - sorted.begin();
}

void RowOrder::Remove(Sorted& sorted, const Sorted& removed)
{
    vector<size_t> places;
    for (const Entry* entry : removed) {
        const size_t place = PositionIn(sorted, entry);
        if (place < sorted.size() && sorted[place] == entry)
            places.push_back(place);
    }
    if (places.empty())
        return;
    for (const size_t place : places)
        sorted[place] = nullptr;
    std::erase(sorted, nullptr);
}

void RowOrder::Insert(Sorted& sorted, const Sorted& added)
{
    // Few records are added to many, so each place is searched for, and the rest only moves. That
    // begins at the end, because there is room.
    auto rest = static_cast<std::ptrdiff_t>(sorted.size());
    sorted.resize(sorted.size() + added.size());
    auto free = sorted.end();
    for (Entry* const entry : std::views::reverse(added)) {
        const auto end = sorted.begin() + rest;
        const auto place =
            std::ranges::lower_bound(sorted.begin(), end, entry->key, {}, &Entry::key);
        free = std::move_backward(place, end, free);
        *--free = entry;
        rest = place - sorted.begin();
    }
}

vector<std::pair<const void*, RowOrder::Entry*>> RowOrder::InMemoryOrder() const
{
    vector<std::pair<const void*, Entry*>> entries;
    entries.reserve(m_Sorted.size());
    for (Entry* const entry : m_Sorted)
        entries.emplace_back(entry->address, entry);
    std::ranges::sort(entries);
    return entries;
}

RowOrder::Sorted RowOrder::Shown(const Sorted& entries)
{
    Sorted shown;
    shown.reserve(entries.size());
    std::ranges::copy_if(entries, std::back_inserter(shown), &Entry::shown);
    return shown;
}

}
