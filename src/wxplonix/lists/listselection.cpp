#include "lists/listselection.h"

#include <utility>

namespace plonix {

void ListSelection::LeftPress(int row, const Modifiers& modifiers)
{
    m_MouseRow = row;
    // A click on a selected row keeps a multiple selection, for example for a double click.
    if (DeselectOthers(row, modifiers))
        Apply(row, modifiers);
}

int ListSelection::RightPress(int row, const Modifiers& modifiers)
{
    DeselectOthers(row, modifiers);
    Apply(row, modifiers);
    return Exists(row) ? row : -1;
}

/// Deselects the rows that a click replaces. Returns false if the clicked row is selected.
bool ListSelection::DeselectOthers(int row, const Modifiers& modifiers)
{
    if (Exists(row) && m_Owner.IsSelected(row))
        return false;
    if (m_Single || !modifiers.control)
        DeselectAll(/*resetAnchor=*/m_Single || !modifiers.shift);
    return true;
}

void ListSelection::Apply(int row, const Modifiers& modifiers)
{
    const int anchor = m_Owner.Anchor();
    if (modifiers.shift && !m_Single && anchor >= 0) {
        const int last = std::max(anchor, row);
        for (int i = std::max(std::min(anchor, row), 0); i <= last && Exists(i); ++i)
            m_Owner.OnSelect(i, modifiers);
    } else if (!Exists(row)) {
        row = -1;
    } else if (!modifiers.control) {
        m_Owner.OnSelect(row, modifiers);
    } else if (!m_Single) {
        if (m_Owner.IsSelected(row))
            m_Owner.OnDeselect(row, modifiers);
        else
            m_Owner.OnSelect(row, modifiers);
    }
    if (m_Single || modifiers.control || m_Owner.Anchor() < 0)
        m_Owner.SetAnchor(Exists(row) ? row : -1);
}

void ListSelection::Drag(int row)
{
    // The mouse moves a little during most clicks. The anchor can be far from a selected row.
    if (std::exchange(m_MouseRow, row) == row)
        return;
    const int anchor = m_Owner.Anchor();
    if (m_Single) {
        if (row == anchor || !Exists(row))
            return;
        if (Exists(anchor))
            m_Owner.OnDeselect(anchor, {});
        m_Owner.OnSelect(row, {});
        m_Owner.SetAnchor(row);
        return;
    }
    // The mouse can return to selected rows, and only new ones are reported.
    const int from = anchor < 0 ? row : anchor;
    const int last = std::max(from, row);
    for (int i = std::max(std::min(from, row), 0); i <= last && Exists(i); ++i)
        if (!m_Owner.IsSelected(i))
            m_Owner.OnSelect(i, {.shift = true});
}

bool ListSelection::Step(int direction, int start, const Modifiers& modifiers)
{
    const int anchor = m_Owner.Anchor();
    const int row = Exists(anchor) ? anchor + direction : start;
    if (!Exists(row))
        return false;
    if (m_Single || !(modifiers.shift || modifiers.control))
        DeselectAll(/*resetAnchor=*/false);
    m_Owner.SetAnchor(row);
    if (Exists(row))
        m_Owner.OnSelect(row, {});
    return true;
}

void ListSelection::Select(int row)
{
    if (m_Single)
        DeselectAll(/*resetAnchor=*/true);
    if (!Exists(row))
        return;
    m_Owner.OnSelect(row, {});
    m_Owner.SetAnchor(row);
}

void ListSelection::DeselectAll(bool resetAnchor)
{
    // The owner may deselect further rows in its callback.
    for (const int row : m_Owner.Selected())
        if (Exists(row) && m_Owner.IsSelected(row))
            m_Owner.OnDeselect(row, {});
    if (resetAnchor)
        m_Owner.SetAnchor(-1);
}

}
