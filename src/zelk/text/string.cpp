#include <zelk/string.h>

#include <algorithm>
#include <array>

namespace zelk {

constinit const String String::Null;

namespace {

constexpr std::string_view k_WhiteSpace = " \t\n\v\f\r";
constexpr std::string_view k_DefaultBreakChars = " \t\n.,;:-?!/\\|=+@#$%^&*)_]}";

constexpr char UpperCase(char c)
{
    return c >= 'a' && c <= 'z' ? c - ('a' - 'A') : c;
}

/// The sort key of each byte value. Bytes sort as signed.
using ByteValues = std::array<signed char, 256>;

constexpr ByteValues MakeByteValues(bool foldCase)
{
    ByteValues values{};
    for (size_t i = 0; i < values.size(); i++) {
        const char c = static_cast<char>(i);
        values[i] = static_cast<signed char>(foldCase ? LowerCase(c) : c);
    }
    return values;
}

constexpr ByteValues k_Exact = MakeByteValues(false);
constexpr ByteValues k_Caseless = MakeByteValues(true);

/// Returns a negative, zero or positive value. A zero byte terminates either string.
int CompareBytes(std::string_view a, std::string_view b, const ByteValues& values)
{
    auto value = [&](const char* c) { return values[static_cast<unsigned char>(*c)]; };
    const char* left = a.data();
    const char* right = b.data();
    for (const char* end = left + std::min(a.size(), b.size()); left != end; left++, right++) {
        const int difference = value(left) - value(right);
        if (difference != 0 || *left == 0)
            return difference;
    }
    if (a.size() == b.size())
        return 0;
    return a.size() < b.size() ? -value(right) : value(left);
}

/// Converts std::string::npos to -1.
int Position(size_t found)
{
    return static_cast<int>(found);
}

/// A negative position or count means the end of the string.
size_t NegativeToNpos(int n)
{
    return n < 0 ? std::string::npos : static_cast<size_t>(n);
}

/// Returns the prefix of length `found + more`, or the whole string if `found` is -1.
String Before(const std::string& text, int found, size_t more = 0)
{
    return found < 0 ? text : text.substr(0, found + more);
}

/// Returns the suffix that starts at `found + skip`, or the whole string if `found` is -1.
String After(const std::string& text, int found, size_t skip = 1)
{
    return found < 0 ? text : text.substr(found + skip);
}

/// Replaces `length` bytes at each position that `find(pos)` returns, from left to right.
template <class Find>
void ReplaceEach(std::string& text, size_t length, std::string_view replacement, Find find)
{
    int found = find(0);
    if (found < 0)
        return;

    std::string result;
    size_t copied = 0;
    for (; found >= 0; found = find(copied)) {
        result.append(text, copied, found - copied).append(replacement);
        copied = found + length;
    }
    result.append(text, copied);
    text = std::move(result);
}

}

bool String::ciless::operator()(std::string_view a, std::string_view b) const
{
    return CompareBytes(a, b, k_Caseless) < 0;
}

String::String(const char* text, size_t length) : m_Text(text, length) {}

String::String(char c, size_t count) : m_Text(count, c) {}

String::String(const std::string& text) : m_Text(text) {}

String::String(std::string&& text) noexcept : m_Text(std::move(text)) {}

String::String(std::string_view text) : m_Text(text) {}

char String::operator[](size_t i) const
{
    return m_Text.at(i);
}

void String::Copy(const char* text, size_t length)
{
    m_Text.assign(text, length);
}

void String::Clear(bool release)
{
    m_Text.clear();
    if (release)
        m_Text.shrink_to_fit();
}

char* String::GetBuffer(size_t length)
{
    if (m_Text.size() < length)
        m_Text.resize(length);
    return m_Text.data();
}

char* String::GetBufferSetLength(size_t length)
{
    m_Text.resize(length);
    return m_Text.data();
}

String& String::Insert(size_t pos, std::string_view text)
{
    m_Text.insert(pos, text);
    return *this;
}

String& String::Delete(size_t pos, size_t count)
{
    m_Text.erase(pos, count);
    return *this;
}

String& String::Erase(size_t pos, int count)
{
    return Delete(pos, NegativeToNpos(count));
}

String& String::Replace(size_t pos, size_t count, const String& replacement)
{
    m_Text.replace(std::min(pos, m_Text.size()), count, replacement.m_Text);
    return *this;
}

String& String::Replace(std::string_view from, std::string_view to, bool exact)
{
    if (!from.empty())
        ReplaceEach(m_Text, from.size(), to,
                    [&](size_t pos) { return exact ? Find(from, pos) : FindNoCase(from, pos); });
    return *this;
}

String& String::ReplaceAny(std::string_view chars, std::string_view replacement)
{
    ReplaceEach(m_Text, 1, replacement, [&](size_t pos) { return FindOneOf(chars, pos); });
    return *this;
}

String& String::Trim()
{
    return Trim(k_WhiteSpace);
}

String& String::TrimLeft()
{
    return TrimLeft(k_WhiteSpace);
}

String& String::TrimRight()
{
    return TrimRight(k_WhiteSpace);
}

String& String::Trim(std::string_view chars)
{
    return TrimRight(chars).TrimLeft(chars);
}

String& String::TrimLeft(std::string_view chars)
{
    m_Text.erase(0, m_Text.find_first_not_of(chars));
    return *this;
}

String& String::TrimRight(std::string_view chars)
{
    m_Text.erase(m_Text.find_last_not_of(chars) + 1);
    return *this;
}

String& String::MakeLower()
{
    std::ranges::transform(m_Text, m_Text.begin(), LowerCase);
    return *this;
}

String& String::MakeUpper()
{
    std::ranges::transform(m_Text, m_Text.begin(), UpperCase);
    return *this;
}

String String::to_lower() const
{
    return String(*this).MakeLower();
}

String& String::MakeWordUpper(char separator)
{
    bool wordBegins = true;
    for (char& c : m_Text) {
        c = wordBegins ? UpperCase(c) : LowerCase(c);
        wordBegins = separator ? c == separator : k_WhiteSpace.find(c) != k_WhiteSpace.npos;
    }
    return *this;
}

int String::Wrap(size_t width, std::string_view lineBreak, std::string_view breakChars)
{
    width = std::max<size_t>(width, 1);
    if (breakChars.empty())
        breakChars = k_DefaultBreakChars;
    const auto isWithinCharacter = [this](size_t pos) { // in UTF-8
        return pos < m_Text.size() && (m_Text[pos] & 0xC0) == 0x80;
    };

    String result;
    int lines = 0;
    for (size_t pos = 0; pos < m_Text.size(); lines++) {
        size_t length = width;
        if (m_Text.size() - pos >= width) {
            std::string_view line = std::string_view(m_Text).substr(pos, width);
            size_t last = line.find_last_of(breakChars);
            if (last != line.npos)
                length = last + 1;
        }
        while (length > 1 && isWithinCharacter(pos + length))
            length--;
        while (isWithinCharacter(pos + length)) // is longer than a line
            length++;
        if (lines > 0)
            result.m_Text += lineBreak;
        result.m_Text.append(m_Text, pos, length);
        pos += length;
    }

    if (lines > 1)
        Swap(result);
    return lines;
}

int String::Compare(std::string_view other) const
{
    return CompareBytes(m_Text, other, k_Exact);
}

int String::CompareNoCase(std::string_view other) const
{
    return CompareBytes(m_Text, other, k_Caseless);
}

int String::Find(std::string_view text, size_t pos) const
{
    return Position(m_Text.find(text, pos));
}

int String::Find(char c, size_t pos) const
{
    return Position(m_Text.find(c, pos));
}

int String::FindNoCase(std::string_view text, size_t pos) const
{
    if (text.empty() || pos >= m_Text.size())
        return -1;
    auto same = [](char a, char b) { return LowerCase(a) == LowerCase(b); };
    auto found = std::search(begin() + pos, end(), text.begin(), text.end(), same);
    return found == end() ? -1 : static_cast<int>(found - begin());
}

int String::FindOneOf(std::string_view chars, size_t pos) const
{
    return Position(m_Text.find_first_of(chars, pos));
}

int String::FindOneNotOf(std::string_view chars, size_t pos) const
{
    return Position(m_Text.find_first_not_of(chars, pos));
}

int String::ReverseFind(std::string_view text, int pos) const
{
    return Position(m_Text.rfind(text, NegativeToNpos(pos)));
}

int String::ReverseFind(char c, int pos) const
{
    return Position(m_Text.rfind(c, NegativeToNpos(pos)));
}

int String::ReverseFindOneOf(std::string_view chars, int pos) const
{
    return Position(m_Text.find_last_of(chars, NegativeToNpos(pos)));
}

int String::ReverseFindOneNotOf(std::string_view chars, int pos) const
{
    return Position(m_Text.find_last_not_of(chars, NegativeToNpos(pos)));
}

bool String::Contains(std::string_view text, bool exact) const
{
    return (exact ? Find(text) : FindNoCase(text)) >= 0;
}

bool String::StartsWithOneOf(std::string_view chars) const
{
    return !Empty() && chars.find(m_Text.front()) != chars.npos;
}

bool String::EndsWithOneOf(std::string_view chars) const
{
    return !Empty() && chars.find(m_Text.back()) != chars.npos;
}

String String::Left(size_t count) const
{
    return m_Text.substr(0, count);
}

String String::Right(size_t count) const
{
    if (count > m_Text.size())
        return String();
    return m_Text.substr(m_Text.size() - count);
}

String String::Mid(size_t pos, int count) const
{
    if (pos >= m_Text.size())
        return String();
    return m_Text.substr(pos, NegativeToNpos(count));
}

String String::LeftFirst(std::string_view text, bool include, size_t pos) const
{
    return Before(m_Text, Find(text, pos), include ? text.size() : 0);
}

String String::LeftLast(std::string_view text, bool include, int pos) const
{
    return Before(m_Text, ReverseFind(text, pos), include ? text.size() : 0);
}

String String::RightFirst(std::string_view text, bool include, size_t pos) const
{
    return After(m_Text, Find(text, pos), include ? 0 : text.size());
}

String String::RightLast(std::string_view text, bool include, int pos) const
{
    return After(m_Text, ReverseFind(text, pos), include ? 0 : text.size());
}

String String::LeftFirstOneOf(std::string_view chars, size_t pos) const
{
    return Before(m_Text, FindOneOf(chars, pos));
}

String String::LeftFirstOneNotOf(std::string_view chars, size_t pos) const
{
    return Before(m_Text, FindOneNotOf(chars, pos));
}

String String::LeftLastOneOf(std::string_view chars, int pos) const
{
    return Before(m_Text, ReverseFindOneOf(chars, pos));
}

String String::LeftLastOneNotOf(std::string_view chars, int pos) const
{
    return Before(m_Text, ReverseFindOneNotOf(chars, pos));
}

String String::RightFirstOneOf(std::string_view chars, size_t pos) const
{
    return After(m_Text, FindOneOf(chars, pos));
}

String String::RightFirstOneNotOf(std::string_view chars, size_t pos) const
{
    return After(m_Text, FindOneNotOf(chars, pos));
}

String String::RightLastOneOf(std::string_view chars, int pos) const
{
    return After(m_Text, ReverseFindOneOf(chars, pos));
}

String String::RightLastOneNotOf(std::string_view chars, int pos) const
{
    return After(m_Text, ReverseFindOneNotOf(chars, pos));
}

}
