#pragma once

#include <array>
#include <compare>
#include <concepts>

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// What a column sorts a record by: up to three numbers, and then a string.
///
/// Numbers that are not a number come last.
struct SortKey {
    SortKey() = default;
    explicit SortKey(std::convertible_to<double> auto... values)
        : numbers{Comparable(static_cast<double>(values))...}
    {
        static_assert(sizeof...(values) <= 3);
    }
    /// Compares bytes.
    explicit SortKey(String string) : text(std::move(string)) {}
    static SortKey IgnoringCase(String string) { return SortKey(std::move(string.MakeLower())); }

    std::array<double, 3> numbers{};
    String text;

    std::strong_ordering operator<=>(const SortKey& other) const;
    bool operator==(const SortKey& other) const = default;

private:
    static double Comparable(double number);
};

}
