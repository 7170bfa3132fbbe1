#pragma once

#include <span>

namespace plonix {

/// A button of the main window's toolbar. It is offered, enabled and checked like the menu row with
/// the same ID.
struct ToolButton {
    int id; ///< 0 ends a group of buttons.
    const char* tooltip; ///< Translated when it is shown.
    const char* image; ///< A file in the directory "Commands" next to the program.
    bool toggle = false;
    bool whileConnected = false; ///< The menu also offers the command without a connection.
};

std::span<const ToolButton> GetToolButtons();

}
