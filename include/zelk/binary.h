#pragma once

#include <bit>
#include <concepts>

#include <zelk/types.h>

namespace zelk {

/// The numbers that have a binary and an ini form: exactly these. `long` and `size_t` differ
/// between the farm's machines and have none.
template <class T>
concept StoredNumber = std::same_as<T, bool> || std::same_as<T, signed char> || std::same_as<
    T, unsigned char> || std::same_as<T, short> || std::same_as<T, unsigned short> || std::
    same_as<T, int> || std::same_as<T, unsigned int> || std::same_as<T, int64> || std::same_as<
        T, uint64> || std::same_as<T, float> || std::same_as<T, double>;

static_assert(std::endian::native == std::endian::little, "the binary form is little-endian");

}
