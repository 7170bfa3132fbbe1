#include "lists/columnlayout.h"

#include <zelk/tokenizer.h>

namespace plonix {
namespace {

using ColumnHeader = wxDBListCtrl::ColumnHeader;

// Fields are separated by commas and escaped by backslashes, and columns by semicolons and backquotes.

constexpr char k_NoQuotes = 0;

String Escape(const String& text, char escape, char separator)
{
    String escaped;
    for (const char c : text) {
        if (c == escape || c == separator)
            escaped += escape;
        escaped += c;
    }
    return escaped;
}

String Unescape(const String& text, char escape, char separator)
{
    String plain;
    for (int i = 0; i < text.Length(); i++) {
        const bool isEscaped = text[i] == escape && i + 1 < text.Length()
            && (text[i + 1] == escape || text[i + 1] == separator);
        plain += text[isEscaped ? ++i : i];
    }
    return plain;
}

String ColumnToString(const ColumnHeader& column)
{
    return Escape(column.m_Label, '\\', ',') + "," + std::to_string(column.m_Width) + ","
        + (column.m_Flag ? "1" : "0") + "," + std::to_string(column.m_Type) + ","
        + Escape(column.m_Custom, '\\', ',');
}

void Shift(int& index, int from, int to)
{
    if (index == from)
        index = to;
    else if (from < index && index <= to)
        --index;
    else if (to <= index && index < from)
        ++index;
}

}

String ColumnsToString(const vector<ColumnHeader>& columns)
{
    String text;
    for (const ColumnHeader& column : columns) {
        if (!text.Empty())
            text += ';';
        text += Escape(ColumnToString(column), '`', ';');
    }
    return text;
}

vector<ColumnHeader> StringToColumns(const String& text)
{
    vector<ColumnHeader> columns;
    for (const String& token : StringTokenizer(text, ';', false, k_NoQuotes, '`').GetAll()) {
        const vector<String> fields =
            StringTokenizer(Unescape(token, '`', ';'), ',', false, k_NoQuotes, '\\').GetAll();
        if (fields.size() < 4 || fields.size() > 5)
            continue;
        ColumnHeader& column = columns.emplace_back();
        column.m_Label = Unescape(fields[0], '\\', ',');
        column.m_Width = fields[1].Int();
        column.m_Flag = fields[2].Bool();
        column.m_Type = fields[3].Int();
        if (fields.size() == 5)
            column.m_Custom = Unescape(fields[4], '\\', ',');
    }
    return columns;
}

void SortColumns::Validate(int count)
{
    if (first < 0 || first >= count)
        first = 0;
    if (second < 0 || second >= count || second == first)
        second = -1;
}

void SortColumns::Choose(int column)
{
    if (column == first)
        return;
    second = first;
    first = column;
}

void SortColumns::OnInserted(int column)
{
    if (first >= column)
        ++first;
    if (second >= column)
        ++second;
}

void SortColumns::OnRemoved(int column)
{
    if (first == column) {
        first = second >= 0 ? second : 0;
        second = -1;
    } else if (second == column) {
        second = -1;
    }
    if (first > column)
        --first;
    if (second > column)
        --second;
}

void SortColumns::OnMoved(int from, int to)
{
    Shift(first, from, to);
    Shift(second, from, to);
}

}
