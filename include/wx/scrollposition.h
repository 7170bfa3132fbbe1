#pragma once

#include <algorithm>

namespace plonix {

/// The position of a view on its content along one axis, in pixels.
class ScrollPosition {
public:
    int Position() const { return m_Position; }
    /// The length of the visible part.
    int Thumb() const { return m_Thumb; }
    /// The length of the content.
    int Range() const { return m_Range; }
    /// The greatest position: the end of the content is visible.
    int Last() const { return std::max(m_Range - m_Thumb, 0); }
    bool IsAtEnd() const { return m_Position >= Last(); }

    /// Clamps the position. Returns false if nothing has changed.
    bool MoveTo(int position);
    /// Keeps the position if the content is still long enough.
    void SetContent(int range, int visible);

private:
    int m_Position = 0;
    int m_Thumb = 0;
    int m_Range = 0;
};

}
