#pragma once

#include <compare>
#include <concepts>
#include <string>
#include <string_view>
#include <type_traits>

#include <zelk/types.h>

namespace zelk {

inline constexpr const char* k_Empty = "";
inline constexpr const char* k_True = "true";
inline constexpr const char* k_False = "false";
inline constexpr const char* k_Yes = "yes";
inline constexpr const char* k_No = "no";
inline constexpr const char* k_On = "on";
inline constexpr const char* k_Off = "off";
inline constexpr const char* k_NL = "\r\n";
inline constexpr const char* k_RN = "\r\n";
/// Both separators of a path, as they are accepted on input.
inline constexpr const char* k_AnySlash = "/\\";
constexpr bool IsSlash(char c)
{
    return c == '/' || c == '\\';
}

/// A number or enumerator that C++ would silently convert to `char`.
template <class T>
concept NumberOtherThanChar =
    (std::is_arithmetic_v<T> || std::is_enum_v<T>)&&!std::same_as<T, char>;

/// The text of the whole system: bytes, UTF-8 in practice, never converted.
///
/// Positions that are returned are `int`, and -1 means "not found". Only ASCII letters fold
/// case; nothing here depends on the locale. Comparing ends at the first zero byte, but for the
/// operators.
class String {
public:
    using const_iterator = std::string::const_iterator;
    using iterator = std::string::iterator;

    /// What functions return that must return a reference to no text.
    static const String Null;

    /// The key order of every name-keyed map of the system: without regard to case.
    struct ciless {
        using is_transparent = void;
        bool operator()(std::string_view a, std::string_view b) const;
    };

    constexpr String() noexcept = default;
    /// A null pointer gives the empty text.
    String(const char* text) : m_Text(text ? text : k_Empty) {}
    String(const char* text, size_t length);
    String(char c, size_t count);
    String(const std::string& text);
    String(std::string&& text) noexcept;
    String(std::string_view text);

    String& operator=(const char* text)
    {
        m_Text = text ? text : k_Empty;
        return *this;
    }
    /// The number's text as printf's "%g" writes it.
    String& operator=(double number);
    String& operator=(float number);

    operator std::string&() noexcept { return m_Text; }
    operator const std::string&() const noexcept { return m_Text; }
    operator std::string_view() const noexcept { return m_Text; }

    int Length() const { return static_cast<int>(m_Text.size()); }
    [[nodiscard]] bool Empty() const { return m_Text.empty(); }
    const char* c_str() const { return m_Text.c_str(); }

    /// An index at or past the end throws std::out_of_range.
    char operator[](size_t i) const;
    /// Unchecked.
    char& operator[](size_t i) { return m_Text[i]; }

    iterator begin() { return m_Text.begin(); }
    iterator end() { return m_Text.end(); }
    const_iterator begin() const { return m_Text.begin(); }
    const_iterator end() const { return m_Text.end(); }

    // Building. `text` may lie inside this string.

    void Copy(const String& text) { *this = text; }
    void Copy(const char* text, size_t length);
    void Swap(String& other) noexcept { m_Text.swap(other.m_Text); }
    /// With `release` the memory goes too; else it is kept for what comes next.
    void Clear(bool release = false);
    void Reserve(size_t length) { m_Text.reserve(length); }
    /// At least `length` writable bytes; new ones are zero.
    char* GetBuffer(size_t length);
    /// Exactly `length` writable bytes; new ones are zero.
    char* GetBufferSetLength(size_t length);

    String& operator+=(std::string_view text)
    {
        m_Text += text;
        return *this;
    }
    String& operator+=(const char* text)
    {
        m_Text += text ? text : k_Empty;
        return *this;
    }
    String& operator+=(char c)
    {
        m_Text += c;
        return *this;
    }
    /// A number would be appended as one character. Use AppendSigned or SFormat.
    String& operator+=(NumberOtherThanChar auto) = delete;
    void append(const_iterator first, const_iterator last) { m_Text.append(first, last); }

    // A position past the end throws std::out_of_range and changes nothing.
    String& Insert(size_t pos, std::string_view text);
    String& Delete(size_t pos, size_t count);
    /// A negative count means to the end.
    String& Erase(size_t pos, int count = -1);
    /// Never throws: past the end the replacement is appended.
    String& Replace(size_t pos, size_t count, const String& replacement);

    /// Replaces every occurrence, left to right; `exact` false matches without regard to case.
    String& Replace(std::string_view from, std::string_view to, bool exact = true);
    /// Replaces each byte that occurs in `chars`.
    String& ReplaceAny(std::string_view chars, std::string_view replacement);

    String& Trim();
    String& TrimLeft();
    String& TrimRight();
    String& Trim(std::string_view chars);
    String& TrimLeft(std::string_view chars);
    String& TrimRight(std::string_view chars);

    String& MakeLower();
    String& MakeUpper();
    [[nodiscard]] String to_lower() const;
    /// Each word begins with a capital, the rest is lower case; 0 separates words at white space.
    String& MakeWordUpper(char separator = 0);

    /// Breaks the text into lines of at most `width` bytes, after one of `breakChars` where one
    /// is found (empty: blanks and punctuation). Returns the number of lines.
    int Wrap(size_t width, std::string_view lineBreak, std::string_view breakChars = {});

    // Comparing

    /// Below, at or above 0. Bytes count as signed, unlike in operator<.
    int Compare(std::string_view other) const;
    int CompareNoCase(std::string_view other) const;
    /// Equal without regard to case.
    bool operator%=(std::string_view other) const { return CompareNoCase(other) == 0; }

    friend bool operator==(const String& a, const String& b) { return a.m_Text == b.m_Text; }
    friend bool operator==(const String& a, const char* b) { return a.m_Text == (b ? b : k_Empty); }
    friend std::strong_ordering operator<=>(const String& a, const String& b)
    {
        return a.m_Text <=> b.m_Text;
    }

    // Searching

    int Find(std::string_view text, size_t pos = 0) const;
    int Find(char c, size_t pos = 0) const;
    int FindNoCase(std::string_view text, size_t pos = 0) const;
    int FindOneOf(std::string_view chars, size_t pos = 0) const;
    int FindOneNotOf(std::string_view chars, size_t pos = 0) const;
    /// The last occurrence that begins at or before `pos`; -1: anywhere.
    int ReverseFind(std::string_view text, int pos = -1) const;
    int ReverseFind(char c, int pos = -1) const;
    int ReverseFindOneOf(std::string_view chars, int pos = -1) const;
    int ReverseFindOneNotOf(std::string_view chars, int pos = -1) const;

    bool Contains(std::string_view text, bool exact = true) const;
    bool ContainsOneOf(std::string_view chars) const { return FindOneOf(chars) >= 0; }
    bool ContainsOneNotOf(std::string_view chars) const { return FindOneNotOf(chars) >= 0; }
    bool StartsWith(std::string_view text) const { return m_Text.starts_with(text); }
    bool EndsWith(std::string_view text) const { return m_Text.ends_with(text); }
    bool StartsWithOneOf(std::string_view chars) const;
    bool EndsWithOneOf(std::string_view chars) const;

    /// True when the whole text matches (Perl syntax). A malformed pattern throws an Exception.
    bool RegexMatch(const String& pattern) const;
    /// Replaces every match; "$&" stands for the match, "$1" and so on for its groups.
    /// Throws an Exception, and changes nothing, if the result would exceed `maxLength` bytes.
    void RegexReplace(const String& pattern, const String& format,
                      size_t maxLength = std::string::npos);

    // Slicing. The forms that look for something give the whole text when it isn't there.

    [[nodiscard]] String Left(size_t count) const;
    /// Empty, not the whole text, when `count` is more than there is.
    [[nodiscard]] String Right(size_t count) const;
    [[nodiscard]] String Mid(size_t pos, int count = -1) const;

    /// `include` keeps the found text itself.
    [[nodiscard]] String LeftFirst(std::string_view text, bool include = false,
                                   size_t pos = 0) const;
    [[nodiscard]] String LeftLast(std::string_view text, bool include = false, int pos = -1) const;
    [[nodiscard]] String RightFirst(std::string_view text, bool include = false,
                                    size_t pos = 0) const;
    [[nodiscard]] String RightLast(std::string_view text, bool include = false, int pos = -1) const;

    [[nodiscard]] String LeftFirstOneOf(std::string_view chars, size_t pos = 0) const;
    [[nodiscard]] String LeftFirstOneNotOf(std::string_view chars, size_t pos = 0) const;
    [[nodiscard]] String LeftLastOneOf(std::string_view chars, int pos = -1) const;
    [[nodiscard]] String LeftLastOneNotOf(std::string_view chars, int pos = -1) const;
    [[nodiscard]] String RightFirstOneOf(std::string_view chars, size_t pos = 0) const;
    [[nodiscard]] String RightFirstOneNotOf(std::string_view chars, size_t pos = 0) const;
    [[nodiscard]] String RightLastOneOf(std::string_view chars, int pos = -1) const;
    [[nodiscard]] String RightLastOneNotOf(std::string_view chars, int pos = -1) const;

    // Numbers. Reading skips leading white space, stops at the first byte that doesn't fit and
    // gives 0 for what is no number.

    /// Clamped to 32 bits.
    int Int(int base = 10) const;
    /// Clamped to 32 bits; a minus sign negates modulo 2^32.
    unsigned int Uint(int base = 10) const;
    int64 Int64() const;
    /// Hexadecimal after "0x", octal after "0", else decimal; no sign; wraps at 2^64.
    uint64 Uint64() const;
    double Float64() const;
    float Float32() const;
    /// "on", "yes", "true", or a number that isn't 0.
    bool Bool() const;

    // Always decimal: the last two parameters change nothing.
    String& AppendSigned(int64 value, int width = 0, char fill = '0', int base = 10,
                         bool flag = true);
    String& AppendUnsigned(uint64 value, int width = 0, char fill = '0', int base = 10,
                           bool flag = true);
    /// `width` digits at least; `prefix` puts "0x" in front of them.
    String& AppendHex(uint64 value, int width = 0, bool prefix = false, bool upper = false);

private:
    std::string m_Text;
};

constexpr char LowerCase(char c)
{
    return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c;
}

/// 0 to 15; -1 for what is no hexadecimal digit.
constexpr int HexDigit(char c)
{
    if (c >= '0' && c <= '9')
        return c - '0';
    c = LowerCase(c);
    return c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
}

inline String operator+(String left, std::string_view right)
{
    return std::move(left += right);
}
inline String operator+(String left, const char* right)
{
    return std::move(left += right);
}
inline String operator+(String left, char right)
{
    return std::move(left += right);
}
inline String operator+(const char* left, const String& right)
{
    return String(left) + right;
}
inline String operator+(char left, const String& right)
{
    return String(left, 1) + right;
}
String operator+(const String&, NumberOtherThanChar auto) = delete;
String operator+(NumberOtherThanChar auto, const String&) = delete;

}
