#pragma once

#include <array>
#include <span>

#include "farm/commands.h"

class wxMenu;

namespace plonix {

/// What decides which rows a menu offers, besides the master's restrictions.
struct MenuState {
    bool connected = false;
    bool administrator = false;
};

/// A row of a menu. Each file in this directory holds the rows of its menus as a `constexpr` table,
/// and the functions that they name.
///
///     constexpr MenuRow k_Rows[] = {
///         {.id = k_PauseJob, .label = "&Pause Job\tCtrl+P", .help = "Pause the selected Job(s).",
///          .restrictions = {"Change Job"}, .enabled = AnyJobSelected, .handler = PauseJobs},
///         k_Separator,
///     };
struct MenuRow {
    enum Kind {
        Command,
        Check,
        Text, ///< A disabled row that explains something.
        Separator, ///< Left out at the top of a menu and after another separator.
        Submenu,
        Hidden ///< A command that only the toolbar or a list offers.
    };

    Kind kind = Command;
    int id = -1; ///< A MenuCommand.
    int lastID = 0; ///< The row handles all IDs up to this one. 0 stands for `id`.
    const char* label = ""; ///< Translated when it is shown, like the help.
    const char* help = "";

    // The row is offered if all of these allow it.

    std::array<const char*, 2> restrictions{};
    bool (*offered)(const MenuState& state) = nullptr;

    // The main window asks these while a menu is opening, and ten times a second for each toolbar
    // button.

    bool (*enabled)() = nullptr; ///< Null for always.
    bool (*checked)(int id) = nullptr;

    /// Null if the same ID has a row with a handler elsewhere, as in right-click menus.
    void (*handler)(int id) = nullptr;

    std::span<const MenuRow> rows{}; ///< Of a submenu.
    /// Appends rows that are only known at run time: to the submenu, each time the menu opens, or in
    /// place of a hidden row. Such a submenu has no `rows`.
    void (*fill)(wxMenu& menu) = nullptr;
};

inline constexpr MenuRow k_Separator{.kind = MenuRow::Separator};

// Common conditions for `offered`

inline bool WhileConnected(const MenuState& state)
{
    return state.connected;
}
inline bool WhileDisconnected(const MenuState& state)
{
    return !state.connected;
}
inline bool ForAdministrators(const MenuState& state)
{
    return state.administrator;
}

}
