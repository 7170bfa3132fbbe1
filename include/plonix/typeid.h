#pragma once

#include <algorithm>
#include <array>
#include <string_view>

#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

/// The fixed ID of a message or event class, in a form that can be a template argument.
struct TypeID {
    /// A malformed ID does not compile.
    consteval TypeID(const char* text) { std::copy_n(UID(text).BinaryData(), sizeof bytes, bytes); }

    unsigned char bytes[sizeof(UID)] = {};
};

namespace detail {

template <class T>
consteval auto ExtractClassName()
{
    // GCC and Clang both end the signature with "T = namespace::Name]".
    constexpr std::string_view signature = __PRETTY_FUNCTION__;
    constexpr size_t begin = signature.find_last_of(": ") + 1;
    constexpr size_t length = signature.size() - 1 - begin;

    std::array<char, length + 1> name{};
    signature.copy(name.data(), length, begin);
    return name;
}

template <class T>
inline constexpr auto k_ClassName = ExtractClassName<T>();

}

/// The name of class `T`, without its namespace.
template <class T>
constexpr const char* ClassName()
{
    return detail::k_ClassName<T>.data();
}

}
