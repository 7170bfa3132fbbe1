#pragma once

#include <vector>

#include "lists/modifiers.h"

namespace plonix {

/// What clicks and keys do to the selection of a list.
///
/// The owner keeps the selection and the anchor, which is the row that Shift extends the selection
/// from and that the arrow keys leave, or -1. It may change both, and its rows, in its callbacks.
class ListSelection {
public:
    class Owner {
    public:
        virtual int RowCount() const = 0;
        virtual int Anchor() const = 0;
        virtual void SetAnchor(int row) = 0;
        virtual bool IsSelected(int row) const = 0;
        virtual std::vector<int> Selected() const = 0;
        /// Both are called for existing rows only, with the modifiers that the rules applied.
        virtual void OnSelect(int row, const Modifiers& modifiers) = 0;
        virtual void OnDeselect(int row, const Modifiers& modifiers) = 0;

    protected:
        ~Owner() = default;
    };

    ListSelection(Owner& owner, bool single) : m_Owner(owner), m_Single(single) {}

    // The row under the mouse may lie outside the list.

    void LeftPress(int row, const Modifiers& modifiers);
    /// Returns the pressed row, or -1.
    int RightPress(int row, const Modifiers& modifiers);
    void Drag(int row);
    /// Moves the selection up (-1) or down (1), or to `start` if there is no anchor. Returns false if
    /// there is no row to move to.
    bool Step(int direction, int start, const Modifiers& modifiers);

    void Select(int row);
    void DeselectAll(bool resetAnchor);

private:
    bool Exists(int row) const { return row >= 0 && row < m_Owner.RowCount(); }
    bool DeselectOthers(int row, const Modifiers& modifiers);
    void Apply(int row, const Modifiers& modifiers);

    Owner& m_Owner;
    const bool m_Single;
    int m_MouseRow = -1; // of the last press or drag
};

}
