#pragma once

#include <bit>
#include <concepts>

#include <zelk/types.h>

namespace zelk {

template <class T, class... Types>
concept OneOf = (std::same_as<T, Types> || ...);

/// The numbers that have a binary and an ini form: exactly these. `long` and `size_t` differ
/// between the farm's machines and have none.
template <class T>
concept StoredNumber = OneOf<T, bool, signed char, unsigned char, short, unsigned short, int,
                             unsigned int, int64, uint64, float, double>;

static_assert(std::endian::native == std::endian::little, "the binary form is little-endian");

}
