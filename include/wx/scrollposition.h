#pragma once

#include <algorithm>

#include <wx/event.h>

namespace plonix {

/// The position of a view on its content along one axis, in pixels.
class ScrollPosition {
public:
    int Position() const { return m_Position; }
    /// The length of the visible part.
    int Thumb() const { return m_Thumb; }
    /// The length of the content.
    int Range() const { return m_Range; }
    /// The greatest position, at which the end of the content is visible.
    int Last() const { return std::max(m_Range - m_Thumb, 0); }
    bool IsAtEnd() const { return m_Position >= Last(); }
    /// Returns the nearest position at which a line is completely visible. It is a multiple of the
    /// line's height unless the line is visible already.
    int PositionToShow(int line, int height) const;

    /// Clamps the position. Returns false if nothing has changed.
    bool MoveTo(int position);
    /// Moves as a scroll bar event says. `line` and `page` are the lengths of its steps.
    bool Move(const wxScrollWinEvent& event, int line, int page);
    /// Keeps the position if the content is still long enough.
    void SetContent(int range, int visible);

private:
    int m_Position = 0;
    int m_Thumb = 0;
    int m_Range = 0;
};

}
