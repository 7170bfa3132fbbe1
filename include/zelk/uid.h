#pragma once

#include <array>
#include <compare>
#include <concepts>

#include <zelk/string.h>

namespace zelk {

class InStream;

/// A 128-bit identifier: what every job, engine, message type and product is named by.
///
/// Its text is "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx" in lower case, and its bytes follow the
/// text, so identifiers sort as their texts do. Fixed identifiers are written
/// `constexpr UID k_Name("...");`, and one that can't be read doesn't compile.
class UID {
public:
    static const UID Null;
    static const UID Full;

    constexpr UID() = default;
    /// True makes a new identifier. (Only a bool: a pointer must not become one.)
    explicit UID(std::same_as<bool> auto generate)
    {
        if (generate)
            Generate();
    }
    constexpr explicit UID(const unsigned char* bytes);
    /// A text that can't be read gives the null identifier or, with `throwOnError`, an Exception.
    constexpr explicit UID(const char* text, bool throwOnError = true);
    explicit UID(const String& text, bool throwOnError = true);

    /// A text that can't be read gives the null identifier.
    UID& operator=(const String& text);
    /// False, and the null identifier, when the text can't be read. The four characters between
    /// the groups may be any; what follows the 36th isn't looked at.
    constexpr bool FromString(const char* text);
    bool FromString(const String& text) { return FromString(text.c_str()); }
    /// Reads 16 bytes; false, and the null identifier, when fewer arrive.
    bool FromStream(InStream& in);

    String ToString() const;
    constexpr const unsigned char* BinaryData() const { return m_Bytes.data(); }

    void Reset() { m_Bytes = {}; }
    void Swap(UID& other) noexcept { m_Bytes.swap(other.m_Bytes); }
    void Copy(const UID& other) { *this = other; }

    /// False for the null identifier.
    constexpr explicit operator bool() const { return m_Bytes != std::array<unsigned char, 16>(); }
    int Compare(const UID& other) const;
    friend constexpr bool operator==(const UID&, const UID&) = default;
    friend constexpr std::strong_ordering operator<=>(const UID&, const UID&) = default;

private:
    void Generate();
    /// Not constexpr: that is what stops a wrong fixed identifier from compiling.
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
