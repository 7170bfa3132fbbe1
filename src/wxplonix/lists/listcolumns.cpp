#include "lists/listcolumns.h"

#include <zelk/tokenizer.h>

namespace plonix {

void ListColumns::Insert(int pos, const Column& column)
{
    m_Columns.insert(m_Columns.begin() + pos, column);
}

void ListColumns::Remove(int column)
{
    m_Columns.erase(m_Columns.begin() + column);
}

int ListColumns::Move(int column, int offset)
{
    const int target = std::clamp(column + offset, 0, Count() - 1);
    const auto first = m_Columns.begin();
    if (target < column)
        std::rotate(first + target, first + column, first + column + 1);
    else
        std::rotate(first + column, first + column + 1, first + target + 1);

    if (m_Highlight == column)
        m_Highlight = target;
    else if (target <= m_Highlight && m_Highlight < column)
        ++m_Highlight;
    else if (column < m_Highlight && m_Highlight <= target)
        --m_Highlight;
    return target;
}

int ListColumns::FindType(int type) const
{
    const auto found = std::ranges::find(m_Columns, type, &Column::m_Type);
    return found == m_Columns.end() ? -1 : static_cast<int>(found - m_Columns.begin());
}

int ListColumns::At(int x, int* offset) const
{
    if (x < 0)
        return -1;
    int left = 0;
    for (int i = 0; i < Count(); ++i) {
        const int right = left + m_Columns[i].m_Width;
        if (x < right || (x == right && i == Count() - 1)) {
            if (offset)
                *offset = x - left;
            return i;
        }
        left = right;
    }
    return -1;
}

int ListColumns::EdgeAt(int x) const
{
    constexpr int k_Reach = 3;
    int right = 0;
    for (int i = 0; i < Count(); ++i) {
        right += m_Columns[i].m_Width;
        if (x <= right + k_Reach)
            return x >= right - k_Reach ? i : -1;
    }
    return -1;
}

int ListColumns::Left(int column) const
{
    int left = 0;
    for (int i = 0; i < column; ++i)
        left += m_Columns[i].m_Width;
    return left;
}

String ListColumns::Widths() const
{
    String widths;
    for (const Column& column : m_Columns) {
        if (!widths.Empty())
            widths += ", ";
        widths.AppendSigned(column.m_Width);
    }
    return widths;
}

int ListColumns::SetWidths(const String& widths)
{
    int change = 0;
    StringTokenizer tokens(widths, ',');
    String token;
    for (int i = 0; i < Count() && tokens.GetNext(token); ++i) {
        const int width = std::max(token.Int(), k_MinWidth);
        change += width - std::exchange(m_Columns[i].m_Width, width);
    }
    return change;
}

}
