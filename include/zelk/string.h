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
/// The path separators that are accepted on input.
inline constexpr const char* k_AnySlash = "/\\";
constexpr bool IsSlash(char c)
{
    return c == '/' || c == '\\';
}

/// A number or enumerator that C++ would silently convert to `char`.
template <class T>
concept NumberOtherThanChar =
    (std::is_arithmetic_v<T> || std::is_enum_v<T>) && !std::same_as<T, char>;

/// A byte string. It normally holds UTF-8 and is never converted.
///
/// Search functions return an `int` position, or -1 for "not found". Case-insensitive operations
/// fold ASCII letters only, and nothing depends on the locale. Compare, CompareNoCase and `%=` stop
/// at the first zero byte; `==` and `<=>` do not.
///
/// Not thread-safe.
class String {
public:
    using const_iterator = std::string::const_iterator;
    using iterator = std::string::iterator;

    /// An empty string, for functions that return a reference.
    static const String Null;

    /// Case-insensitive ordering, for maps whose keys are names.
    struct ciless {
        using is_transparent = void;
        bool operator()(std::string_view a, std::string_view b) const;
    };

    constexpr String() noexcept = default;
    /// A null pointer gives an empty string.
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
    /// Formats the number like printf's "%g".
    String& operator=(double number);
    String& operator=(float number);

    operator std::string&() noexcept { return m_Text; }
    operator const std::string&() const noexcept { return m_Text; }
    operator std::string_view() const noexcept { return m_Text; }

    int Length() const { return static_cast<int>(m_Text.size()); }
    [[nodiscard]] bool Empty() const { return m_Text.empty(); }
    const char* c_str() const { return m_Text.c_str(); }

    /// Throws std::out_of_range if `i` is not less than the length.
    char operator[](size_t i) const;
    /// Does not check the index.
    char& operator[](size_t i) { return m_Text[i]; }

    iterator begin() { return m_Text.begin(); }
    iterator end() { return m_Text.end(); }
    const_iterator begin() const { return m_Text.begin(); }
    const_iterator end() const { return m_Text.end(); }

    // Modifying. `text` may point into this string.

    void Copy(const String& text) { *this = text; }
    void Copy(const char* text, size_t length);
    void Swap(String& other) noexcept { m_Text.swap(other.m_Text); }
    /// Keeps the capacity unless `release` is true.
    void Clear(bool release = false);
    void Reserve(size_t length) { m_Text.reserve(length); }
    /// Pads the string with zero bytes to at least `length` and returns its writable data.
    char* GetBuffer(size_t length);
    /// Truncates or zero-pads the string to `length` and returns its writable data.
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

    // These three throw std::out_of_range, and change nothing, if `pos` is past the end.
    String& Insert(size_t pos, std::string_view text);
    String& Delete(size_t pos, size_t count);
    /// A negative count erases to the end.
    String& Erase(size_t pos, int count = -1);
    /// Appends the replacement if `pos` is past the end.
    String& Replace(size_t pos, size_t count, const String& replacement);

    /// Replaces every occurrence, from left to right. Ignores case if `exact` is false.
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
    /// Capitalizes each word and lowercases the rest. Separator 0 means any whitespace.
    String& MakeWordUpper(char separator = 0);

    /// Wraps the string into lines of at most `width` bytes and returns the number of lines.
    /// Prefers to break after one of `breakChars`, which default to whitespace and punctuation.
    int Wrap(size_t width, std::string_view lineBreak, std::string_view breakChars = {});

    // Comparing

    /// Returns a negative, zero or positive value. Unlike operator<, treats bytes as signed.
    int Compare(std::string_view other) const;
    int CompareNoCase(std::string_view other) const;
    /// Case-insensitive equality.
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
    /// Finds the last occurrence that starts at or before `pos`; -1 searches the whole string.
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

    /// Returns true if the whole string matches the Perl-style pattern. Throws an Exception if the
    /// pattern is malformed.
    bool RegexMatch(const String& pattern) const;
    /// Replaces every match. In `format`, "$&" is the match and "$1", "$2", ... are its groups.
    /// Throws an Exception, and changes nothing, if the result would exceed `maxLength` bytes.
    void RegexReplace(const String& pattern, const String& format,
                      size_t maxLength = std::string::npos);

    // Substrings. The searching variants return the whole string if there is no match.

    [[nodiscard]] String Left(size_t count) const;
    /// Returns an empty string, not the whole one, if `count` exceeds the length.
    [[nodiscard]] String Right(size_t count) const;
    [[nodiscard]] String Mid(size_t pos, int count = -1) const;

    /// With `include`, the result contains the match itself.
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

    // Numbers. Parsing skips leading whitespace, stops at the first invalid character and returns 0
    // if there is no number.

    /// Clamped to 32 bits.
    int Int(int base = 10) const;
    /// Clamped to 32 bits; a minus sign negates modulo 2^32.
    unsigned int Uint(int base = 10) const;
    int64 Int64() const;
    /// Parses hexadecimal after "0x", octal after "0" and decimal otherwise. Accepts no sign and
    /// wraps at 2^64.
    uint64 Uint64() const;
    double Float64() const;
    float Float32() const;
    /// True for "on", "yes", "true" and any nonzero number.
    bool Bool() const;

    // These two always write decimal; `base` and `flag` are ignored.
    String& AppendSigned(int64 value, int width = 0, char fill = '0', int base = 10,
                         bool flag = true);
    String& AppendUnsigned(uint64 value, int width = 0, char fill = '0', int base = 10,
                           bool flag = true);
    /// Writes at least `width` digits, preceded by "0x" if `prefix` is true.
    String& AppendHex(uint64 value, int width = 0, bool prefix = false, bool upper = false);

private:
    std::string m_Text;
};

constexpr char LowerCase(char c)
{
    return c >= 'A' && c <= 'Z' ? c + ('a' - 'A') : c;
}

/// Returns the value of a hexadecimal digit, or -1 for any other character.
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
