#include "menus/listmenus.h"

#include <wx/menu.h>

#include <plonix/messenger.h>

#include "farm/mastersettings.h"
#include "lists/listctrlbase.h"
#include "menus/menubuilder.h"
#include "menus/productcommands.h"

namespace plonix {

namespace {

/// An item that repeats a command of the menu bar.
struct ListMenuItem {
    int id; ///< 0 for a separator.
    const char* label = nullptr; ///< Null if it is the command's, which then loses its key.
};

constexpr ListMenuItem k_Separator{0};

constexpr ListMenuItem k_JobItems[] = {
    {12012},
    {12013},
    k_Separator, // pause, resume
    {12014},
    {12015},
    k_Separator, // stop work
    {12006},
    {12007},
    {12008},
    {12010},
    {12011},
    {12023}, // change
    {12016, wxTRANSLATE("Add &Note...")},
    k_Separator,
    {12017},
    {12019},
    {12020},
    {12021, wxTRANSLATE("View Job Chart")},
    {12032},
    {12033},
    k_Separator, // views
    {12009},
    {12024},
    k_Separator, // copy
    {12025},
    k_Separator, // failures
    {12035},
    k_Separator, // execute a command
    {12027},
    {12028},
    {12029}, // finish, delete
};

constexpr ListMenuItem k_EngineItems[] = {
    {11008}, {11009},     {11010},     k_Separator, // enable, disable
    {11013}, k_Separator, // note
    {11011}, {11012},     {11014},     {11015},     k_Separator, // settings
    {11018}, k_Separator, // viewer
    {11004}, {11005},     k_Separator, // logs and reports
    {11017}, k_Separator, // failures
    {11029}, // machines
};

constexpr ListMenuItem k_WorkItems[] = {
    {13000}, {13001}, {13002}, {13003}, k_Separator, {13004},
};

void AppendItems(wxMenu& menu, std::span<const ListMenuItem> items)
{
    const MenuState state{.connected = Messenger::IsConnected(),
                          .administrator = IsAdministratorMode()};
    for (const ListMenuItem& item : items) {
        const MenuRow* const command = FindCommand(item.id);
        if (!command && item.id != 0)
            continue;
        MenuRow row = command ? *command : MenuRow{.kind = MenuRow::Separator};
        const String label = item.label ? item.label : String(row.label).LeftFirst("\t");
        row.label = label.c_str();
        AppendRows(menu, {&row, 1}, state);
    }
}

}

void ShowListMenu(ListCtrlBase& list)
{
    wxMenu menu;
    switch (list.Kind()) {
    case ListKind::Jobs:
        AppendItems(menu, k_JobItems);
        AppendJobCommands(menu);
        break;
    case ListKind::Work:
        AppendItems(menu, k_WorkItems);
        AppendWorkCommands(menu);
        break;
    case ListKind::Engines: AppendItems(menu, k_EngineItems); break;
    case ListKind::None: break;
    }
    if (menu.GetMenuItemCount() > 0)
        list.PopupMenu(&menu);
}

}
