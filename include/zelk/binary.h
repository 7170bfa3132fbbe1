#pragma once

#include <bit>
#include <concepts>

#include <zelk/types.h>

namespace zelk {

template <class T, class... Types>
concept OneOf = (std::same_as<T, Types> || ...);

/// The numeric types that can be written to streams and ini files. `long` and `size_t` are excluded
/// because their size differs between platforms.
template <class T>
concept StoredNumber = OneOf<T, bool, signed char, unsigned char, short, unsigned short, int,
                             unsigned int, int64, uint64, float, double>;

static_assert(std::endian::native == std::endian::little, "the binary form is little-endian");

}
