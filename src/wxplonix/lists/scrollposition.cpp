#include <wx/scrollposition.h>

namespace plonix {

int ScrollPosition::PositionToShow(int line, int height) const
{
    const int top = line * height;
    if (top < m_Position)
        return top;
    const int hidden = top + height - m_Thumb;
    if (hidden <= m_Position)
        return m_Position;
    // A window that has not got its size yet can be lower than the line.
    return std::min((hidden + height - 1) / height * height, top);
}

bool ScrollPosition::MoveTo(int position)
{
    position = std::clamp(position, 0, Last());
    return std::exchange(m_Position, position) != position;
}

bool ScrollPosition::Move(const wxScrollWinEvent& event, int line, int page)
{
    const wxEventType type = event.GetEventType();
    if (type == wxEVT_SCROLLWIN_TOP)
        return MoveTo(0);
    if (type == wxEVT_SCROLLWIN_BOTTOM)
        return MoveTo(Last());
    if (type == wxEVT_SCROLLWIN_LINEUP)
        return MoveTo(m_Position - line);
    if (type == wxEVT_SCROLLWIN_LINEDOWN)
        return MoveTo(m_Position + line);
    if (type == wxEVT_SCROLLWIN_PAGEUP)
        return MoveTo(m_Position - page);
    if (type == wxEVT_SCROLLWIN_PAGEDOWN)
        return MoveTo(m_Position + page);
    return MoveTo(event.GetPosition());
}

void ScrollPosition::SetContent(int range, int visible)
{
    m_Range = range;
    m_Thumb = std::min(range, visible);
    MoveTo(m_Position);
}

}
