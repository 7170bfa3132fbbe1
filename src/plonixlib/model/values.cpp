#include <plonix/values.h>

#include <algorithm>

namespace plonix {
namespace {

bool NameBefore(const Values::Entry& a, const Values::Entry& b)
{
    return String::ciless()(a.first, b.first);
}

/// Returns the entry with this name, or the place where it belongs.
auto PlaceOfName(const Values& values, std::string_view name)
{
    return std::partition_point(values.begin(), values.end(), [name](const Values::Entry& entry) {
        return String::ciless()(entry.first, name);
    });
}

}

Values::Values(const OptionMap& values) : Values(FromSorted({values.begin(), values.end()})) {}

Values::Values(vector<Entry> entries)
{
    // Entries from a stream are nearly always in order and unique already.
    const auto outOfOrder = std::not_fn(NameBefore);
    if (std::ranges::adjacent_find(entries, outOfOrder) != entries.end()) {
        std::ranges::stable_sort(entries, NameBefore);
        entries.erase(std::unique(entries.begin(), entries.end(), outOfOrder), entries.end());
    }
    *this = FromSorted(std::move(entries));
}

Values Values::FromSorted(vector<Entry> entries)
{
    Values values;
    values.m_Entries = std::make_shared<const vector<Entry>>(std::move(entries));
    return values;
}

const String* Values::Find(std::string_view name) const
{
    const auto place = PlaceOfName(*this, name);
    return place != end() && (place->first %= name) ? &place->second : nullptr;
}

Values Values::With(std::string_view name, const String& value) const
{
    const auto place = PlaceOfName(*this, name);
    const bool present = place != end() && (place->first %= name);
    if (present && place->second == value)
        return *this;

    vector<Entry> entries;
    entries.reserve(Size() + 1);
    entries.insert(entries.end(), begin(), place);
    entries.emplace_back(present ? std::string_view(place->first) : name, value);
    entries.insert(entries.end(), present ? place + 1 : place, end());
    return FromSorted(std::move(entries));
}

Values Values::Without(std::string_view name) const
{
    const auto place = PlaceOfName(*this, name);
    if (place == end() || !(place->first %= name))
        return *this;

    vector<Entry> entries;
    entries.reserve(Size() - 1);
    entries.insert(entries.end(), begin(), place);
    entries.insert(entries.end(), place + 1, end());
    return FromSorted(std::move(entries));
}

Values Values::With(const Values& other) const
{
    if (Empty())
        return other;
    if (other.Empty())
        return *this;

    OptionMap merged = ToMap();
    for (const auto& [name, value] : other)
        merged[name] = value;
    return Values(merged);
}

}
