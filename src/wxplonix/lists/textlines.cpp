#include "lists/textlines.h"

#include <wx/wxpstring.h>

namespace plonix {
namespace {

bool BeginsCharacter(char c)
{
    return (c & 0xC0) != 0x80;
}

String Normalized(String line)
{
    line.Replace("\t", "    ");
    const bool ascii = std::ranges::none_of(line, [](char c) { return c & 0x80; });
    // Columns are counted in UTF-8 characters, so there must be no other bytes.
    return ascii ? line : FromWx(ToWx(line));
}

}

int CountCharacters(std::string_view text)
{
    return static_cast<int>(std::ranges::count_if(text, BeginsCharacter));
}

std::string_view Characters(std::string_view text, int first, int count)
{
    const auto skip = [](std::string_view rest, int characters) {
        size_t pos = 0;
        while (pos < rest.size() && (characters > 0 || !BeginsCharacter(rest[pos])))
            characters -= BeginsCharacter(rest[pos++]);
        return pos;
    };
    text.remove_prefix(skip(text, first));
    return text.substr(0, skip(text, count));
}

// Lines

int TextLines::Insert(String line, bool sorted)
{
    line = Normalized(std::move(line));
    const auto place = sorted ? std::ranges::lower_bound(m_Lines, line) : m_Lines.end();
    const int index = static_cast<int>(place - m_Lines.begin());
    m_Lines.insert(place, std::move(line));

    const auto move = [index](int& other) { other += other >= index; };
    if (m_Selection) {
        move(m_Selection->anchor);
        move(m_Selection->end);
    }
    if (m_Match)
        move(m_Match->line);
    return index;
}

void TextLines::Set(int index, String line)
{
    m_Lines[index] = Normalized(std::move(line));
    if (m_Match && m_Match->line == index)
        m_Match.reset();
}

void TextLines::Erase(int index)
{
    m_Lines.erase(m_Lines.begin() + index);

    if (const auto selection = Selection()) {
        if (selection->first == selection->last && selection->first == index)
            m_Selection.reset();
        else {
            // The later end moves with the erased line, the earlier one only with a line before it.
            auto& [anchor, end] = *m_Selection;
            auto& first = anchor < end ? anchor : end;
            auto& last = anchor < end ? end : anchor;
            first -= first > index;
            last -= last >= index;
        }
    }
    if (m_Match && m_Match->line == index)
        m_Match.reset();
    else if (m_Match)
        m_Match->line -= m_Match->line > index;
}

void TextLines::Clear()
{
    m_Lines.clear();
    m_Selection.reset();
    m_Match.reset();
}

// Selection

void TextLines::Select(int anchor, int end)
{
    const int last = Count() - 1;
    m_Selection.reset();
    if (last >= 0)
        m_Selection = {std::clamp(anchor, 0, last), std::clamp(end, 0, last)};
}

void TextLines::ExtendSelection(int end)
{
    Select(m_Selection ? m_Selection->anchor : end, end);
}

std::optional<TextLines::Range> TextLines::Selection() const
{
    if (!m_Selection)
        return {};
    const auto [first, last] = std::minmax(m_Selection->anchor, m_Selection->end);
    return Range{first, last};
}

bool TextLines::IsSelected(int line) const
{
    const auto selection = Selection();
    return selection && selection->first <= line && line <= selection->last;
}

String TextLines::SelectedText() const
{
    String text;
    if (const auto selection = Selection())
        for (int i = selection->first; i <= selection->last; ++i)
            text += m_Lines[i] + k_NL;
    return text;
}

// Search

bool TextLines::Find(const String& text, bool down, bool caseSensitive, int start)
{
    const int step = down ? 1 : -1;
    int line = m_Match ? m_Match->line + step : start;
    for (; line >= 0 && line < Count(); line += step) {
        const int pos = caseSensitive ? m_Lines[line].Find(text) : m_Lines[line].FindNoCase(text);
        if (pos < 0)
            continue;
        const std::string_view before = std::string_view(m_Lines[line]).substr(0, pos);
        m_Match = {line, CountCharacters(before), CountCharacters(text)};
        return true;
    }
    m_Match.reset();
    return false;
}

}
