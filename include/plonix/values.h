#pragma once

#include <memory>
#include <span>
#include <string_view>
#include <utility>

#include <plonix/stringhelpers.h>

namespace plonix {

/// An immutable set of named values, sorted case-insensitively by name.
///
/// Copies share their storage, so a copy is a cheap snapshot that any thread can read.
class Values {
public:
    using Entry = std::pair<String, String>;

    Values() = default;
    explicit Values(const OptionMap& values);
    /// The entries may be in any order. Of several with the same name, the first is kept.
    explicit Values(vector<Entry> entries);

    /// Returns null if there is no such value. The pointer is valid while this object is.
    const String* Find(std::string_view name) const;

    auto begin() const { return Entries().begin(); }
    auto end() const { return Entries().end(); }
    size_t Size() const { return Entries().size(); }
    bool Empty() const { return Entries().empty(); }
    OptionMap ToMap() const { return {begin(), end()}; }
    /// True if one is an unchanged copy of the other. Equal values need not be.
    bool SharesStorageWith(const Values& other) const { return m_Entries == other.m_Entries; }

    // These return a changed copy. A name that is already present keeps its spelling.

    [[nodiscard]] Values With(std::string_view name, const String& value) const;
    [[nodiscard]] Values Without(std::string_view name) const;
    /// Adds the values of `other`, replacing those with the same name.
    [[nodiscard]] Values With(const Values& other) const;

private:
    static Values FromSorted(vector<Entry> entries);

    std::span<const Entry> Entries() const
    {
        return m_Entries ? std::span(*m_Entries) : std::span<const Entry>();
    }

    std::shared_ptr<const vector<Entry>> m_Entries;
};

}
