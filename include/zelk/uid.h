#pragma once

#include <array>
#include <bit>
#include <compare>
#include <concepts>
#include <utility>

#include <zelk/string.h>

namespace zelk {

class InStream;

/// A 128-bit identifier for jobs, engines, message types and products.
///
/// The string form is "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx" in lower case. The bytes are stored in
/// the same order, so identifiers sort like their strings. Declare constants as `constexpr UID
/// k_Name("...");`, which does not compile if the string is malformed.
///
/// Not thread-safe.
class UID {
public:
    static const UID Null;
    static const UID Full;

    constexpr UID() = default;
    /// Generates a random identifier if `generate` is true. Accepts only a real bool, so that
    /// pointers do not select this constructor.
    explicit UID(std::same_as<bool> auto generate)
    {
        if (generate)
            Generate();
    }
    constexpr explicit UID(const unsigned char* bytes);
    /// A malformed string throws an Exception, or gives Null if `throwOnError` is false.
    constexpr explicit UID(const char* text, bool throwOnError = true);
    explicit UID(const String& text, bool throwOnError = true);

    /// A malformed string gives Null.
    UID& operator=(const String& text);
    /// Returns false and becomes Null if the string is malformed. Accepts any character in place of
    /// the dashes and ignores everything after the 36th character.
    constexpr bool FromString(const char* text);
    bool FromString(const String& text) { return FromString(text.c_str()); }
    /// Reads 16 bytes. Returns false and becomes Null if the stream ends early.
    bool FromStream(InStream& in);

    String ToString() const;
    constexpr const unsigned char* BinaryData() const { return m_Bytes.data(); }

    void Reset() { m_Bytes = {}; }
    void Swap(UID& other) noexcept { m_Bytes.swap(other.m_Bytes); }
    void Copy(const UID& other) { *this = other; }

    /// False for Null.
    constexpr explicit operator bool() const { return *this != UID(); }
    int Compare(const UID& other) const;
    friend constexpr bool operator==(const UID& a, const UID& b)
    {
        return a.Halves() == b.Halves();
    }
    friend constexpr std::strong_ordering operator<=>(const UID& a, const UID& b)
    {
        return a.Halves() <=> b.Halves();
    }

private:
    friend std::hash<UID>;

    /// Two numbers that sort like the bytes, and compare much faster.
    constexpr std::pair<uint64, uint64> Halves() const
    {
        static_assert(std::endian::native == std::endian::little);
        const auto [high, low] = std::bit_cast<std::array<uint64, 2>>(m_Bytes);
        return {__builtin_bswap64(high), __builtin_bswap64(low)};
    }

    void Generate();
    /// Deliberately not constexpr, so that a malformed constant is a compile error.
    [[noreturn]] static void ThrowBadText(const char* text);

    std::array<unsigned char, 16> m_Bytes{};
};

constexpr UID::UID(const unsigned char* bytes)
{
    for (size_t i = 0; i < m_Bytes.size(); i++)
        m_Bytes[i] = bytes[i];
}

constexpr UID::UID(const char* text, bool throwOnError)
{
    if (!FromString(text) && throwOnError)
        ThrowBadText(text);
}

constexpr bool UID::FromString(const char* text)
{
    m_Bytes = {};
    if (!text)
        return false;

    std::array<unsigned char, 16> bytes{};
    for (size_t i = 0; i < bytes.size(); i++) {
        if ((i == 4 || i == 6 || i == 8 || i == 10) && *text++ == 0)
            return false;
        const int high = HexDigit(text[0]);
        const int low = high < 0 ? -1 : HexDigit(text[1]);
        if (low < 0)
            return false;
        bytes[i] = static_cast<unsigned char>(high * 16 + low);
        text += 2;
    }
    m_Bytes = bytes;
    return true;
}

inline constexpr UID UID::Null;
inline constexpr UID UID::Full("ffffffff-ffff-ffff-ffff-ffffffffffff");

}

template <>
struct std::hash<zelk::UID> {
    size_t operator()(const zelk::UID& id) const noexcept
    {
        const auto [high, low] = id.Halves();
        return high ^ low;
    }
};
