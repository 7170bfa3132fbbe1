#pragma once

#include <wx/kbdstate.h>
#include <wx/string.h>

namespace plonix {

/// The modifier keys that are held during a click.
struct Modifiers {
    bool shift = false;
    bool control = false;
    bool alt = false;
};

inline Modifiers ModifiersOf(const wxKeyboardState& state)
{
    return {state.ShiftDown(), state.ControlDown(), state.AltDown()};
}

/// Returns the letters that list events carry, such as "SC" for Shift and Control.
inline wxString Letters(const Modifiers& modifiers)
{
    wxString letters;
    if (modifiers.shift)
        letters += 'S';
    if (modifiers.control)
        letters += 'C';
    if (modifiers.alt)
        letters += 'A';
    return letters;
}

}
