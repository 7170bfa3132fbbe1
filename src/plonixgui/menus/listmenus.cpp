#include "menus/listmenus.h"

#include <wx/menu.h>

#include <plonix/messenger.h>

#include "farm/mastersettings.h"
#include "lists/listctrlbase.h"
#include "lists/selection.h"
#include "menus/menubuilder.h"
#include "menus/productcommands.h"

namespace plonix {

namespace {

/// An item that repeats a command of the menu bar.
struct ListMenuItem {
    int id; ///< 0 for a separator.
    const char* label = nullptr; ///< Null for the command's, without its key.
    const char* help = nullptr; ///< Null for the command's.
};

constexpr ListMenuItem k_Separator{0};

constexpr ListMenuItem k_JobItems[] = {
    {12012}, // pause
    {12013},     k_Separator, {12014}, // stop work
    {12015},     k_Separator, {12006}, // change
    {12007},     {12008},     {12010},
    {12011},     {12023},     {12016, wxTRANSLATE("Add &Note...")},
    k_Separator, {12017}, // views
    {12019},     {12020},     {12021, wxTRANSLATE("View Job Chart")},
    {12032},     {12033},     k_Separator,
    {12009}, // copy
    {12024},     k_Separator, {12025}, // reset failures, execute a command
    {12035},     k_Separator, {12027}, // finish, delete
    {12028},     {12029},
};

constexpr ListMenuItem k_EngineItems[] = {
    {11008}, // enable, disable
    {11009},
    {11010},
    k_Separator,
    {11013}, // note
    k_Separator,
    {11011, wxTRANSLATE("Configure Engine Settings...\tAlt+E")},
    {11012, wxTRANSLATE("Configure Product Options...\tAlt+C")},
    {11014, wxTRANSLATE("Configure Pools...\tAlt+P")},
    {11015, nullptr, wxTRANSLATE("Configure the power options for the selected Engine(s)")},
    k_Separator,
    {11018}, // viewer
    k_Separator,
    {11004}, // logs and reports
    {11005},
    k_Separator,
    {11017}, // reset failures
    k_Separator,
    {11029}, // machines
};

constexpr ListMenuItem k_WorkItems[] = {
    {13000, nullptr, wxTRANSLATE("Stop active work and requeue for later execution")},
    {13001, nullptr,
     wxTRANSLATE("Changes the Packet Size to 1 before stopping and requeuing active work")},
    {13002},
    {13003},
    k_Separator,
    {13004},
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
        if (item.help)
            row.help = item.help;
        AppendRows(menu, {&row, 1}, state);
    }
}

}

void ShowListMenu(ListCtrlBase& list, const wxPoint& position)
{
    const SelectionHold selection; // until the chosen command has run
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
    // The last group can be one that this user is not offered.
    if (const auto last = menu.GetMenuItems().GetLast(); last && last->GetData()->IsSeparator())
        menu.Destroy(last->GetData());
    if (menu.GetMenuItemCount() > 0)
        list.GetBody()->PopupMenu(&menu, position);
}

}
