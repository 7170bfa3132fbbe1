#pragma once

#include <concepts>

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// What a column sorts a record by: numbers or a string.
///
/// The keys of one column must consist of equally many numbers if their first numbers are equal.
/// Values that are not a number come last.
class SortKey {
public:
    SortKey() = default;
    explicit SortKey(std::convertible_to<double> auto... values)
    {
        (Append(static_cast<double>(values)), ...);
    }
    /// Compares bytes, and then the numbers.
    explicit SortKey(const String& string, std::convertible_to<double> auto... values)
        : SortKey(string)
    {
        (Append(static_cast<double>(values)), ...);
    }
    explicit SortKey(const String& string);
    static SortKey IgnoringCase(String string) { return SortKey(string.MakeLower()); }

    /// Bytes that sort like the keys. None is the beginning of another one's.
    const std::string& Bytes() const { return m_Bytes; }

private:
    void Append(double number);

    std::string m_Bytes;
};

}
