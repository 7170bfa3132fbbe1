#include "lists/sortkey.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

namespace plonix {

SortKey::SortKey(const String& string) : m_Bytes(string)
{
    // A null byte ends the string, so that a shorter one comes first.
    std::ranges::replace(m_Bytes, '\0', '\1');
    m_Bytes += '\0';
}

void SortKey::Append(double number)
{
    constexpr uint64 k_Sign = 1ULL << 63;

    if (std::isnan(number))
        number = std::numeric_limits<double>::infinity();
    const uint64 bits = std::bit_cast<uint64>(number + 0.0); // has no negative zero
    const uint64 ordered = __builtin_bswap64(bits & k_Sign ? ~bits : bits | k_Sign);
    m_Bytes.append(reinterpret_cast<const char*>(&ordered), sizeof ordered);
}

}
