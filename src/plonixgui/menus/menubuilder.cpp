#include "menus/menubuilder.h"

#include <algorithm>
#include <memory>

#include <wx/menu.h>
#include <wx/translation.h>

#include <wx/wxplonixmessagebox.h>
#include <wx/wxpmenu.h>
#include <wx/wxpstring.h>
#include <zelk/calltrace.h>
#include <zelk/exception.h>

#include "farm/mastersettings.h"
#include "lists/selection.h"
#include "menus/enginemenu.h"
#include "menus/helpmenu.h"
#include "menus/jobmenu.h"
#include "menus/productcommands.h"
#include "menus/systemmenu.h"
#include "menus/viewmenu.h"
#include "menus/workmenu.h"

namespace plonix {
namespace {

/// Removes all items from `first` on.
void Truncate(wxMenu& menu, size_t first)
{
    while (menu.GetMenuItemCount() > first)
        menu.Destroy(menu.FindItemByPosition(first));
}

/// A menu of the bar that knows which of its rows depend on the selection or on the farm.
class SelectionMenu : public wxpMenu {
public:
    SelectionMenu(const BarMenu& entry, const MenuState& state) : m_Entry(entry)
    {
        AppendRows(*this, entry.rows, state);
        m_FixedCount = GetMenuItemCount();
    }

    void OnOpening() override
    {
        for (const MenuRow& row : m_Entry.rows) {
            const wxMenuItem* const item =
                row.kind == MenuRow::Submenu && row.fill ? FindItem(row.id) : nullptr;
            if (item) {
                Truncate(*item->GetSubMenu(), 0);
                row.fill(*item->GetSubMenu());
            }
        }
        Truncate(*this, m_FixedCount);
        if (m_Entry.onOpen)
            m_Entry.onOpen(*this);
    }

private:
    const BarMenu& m_Entry;
    size_t m_FixedCount = 0;
};

bool EndsWithSeparator(const wxMenu& menu)
{
    const size_t count = menu.GetMenuItemCount();
    return count == 0 || menu.FindItemByPosition(count - 1)->IsSeparator();
}

void AppendSubmenu(wxMenu& menu, const MenuRow& row, const MenuState& state)
{
    auto submenu = std::make_unique<wxMenu>();
    AppendRows(*submenu, row.rows, state);
    if (row.fill)
        row.fill(*submenu);
    menu.Append(row.id, wxGetTranslation(row.label), submenu.release(), wxGetTranslation(row.help));
}

void AppendRow(wxMenu& menu, const MenuRow& row, const MenuState& state)
{
    const wxString label = wxGetTranslation(row.label);
    const wxString help = row.help[0] ? wxGetTranslation(row.help) : wxString();
    switch (row.kind) {
    case MenuRow::Command: menu.Append(row.id, label, help); break;
    case MenuRow::Check: menu.AppendCheckItem(row.id, label, help); break;
    case MenuRow::Text: menu.Append(row.id, label, help)->Enable(false); break;
    case MenuRow::Submenu: AppendSubmenu(menu, row, state); break;
    case MenuRow::Separator:
        if (!EndsWithSeparator(menu))
            menu.AppendSeparator();
        break;
    case MenuRow::Hidden:
        if (row.fill)
            row.fill(menu);
        break;
    }
}

bool HandlesID(const MenuRow& row, int id)
{
    return row.handler && (id == row.id || (row.id < id && id <= row.lastID));
}

bool OffersCommand(std::span<const MenuRow> rows, int id, const MenuState& state)
{
    return std::ranges::any_of(rows, [&](const MenuRow& row) {
        return (HandlesID(row, id) || OffersCommand(row.rows, id, state)) && IsOffered(row, state);
    });
}

void ReportFailure(const MenuRow& command, const Exception* e)
{
    const wxString name = wxMenuItem::GetLabelText(wxGetTranslation(command.label));
    const wxString reason = e ? ToWx(ReasonOf(*e)) : _("The reason is unknown.");
    wxPlonixMessageBox(name.empty() ? reason : name + ":\n\n" + reason, /*key=*/String());
}

void CollectCommands(std::span<const MenuRow> rows, std::vector<const MenuRow*>& commands)
{
    for (const MenuRow& row : rows) {
        if (row.handler || (row.kind == MenuRow::Submenu && row.id > 0))
            commands.push_back(&row);
        CollectCommands(row.rows, commands);
    }
}

}

std::span<const BarMenu> GetBarMenus()
{
    static const BarMenu menus[] = {
        {.title = "&System", .rows = GetSystemMenu()},
        {.title = "&Engine", .rows = GetEngineMenu(), .whileConnected = true},
        {.title = "&Job",
         .rows = GetJobMenu(),
         .whileConnected = true,
         .onOpen = AppendJobCommands},
        {.title = "&Work",
         .rows = GetWorkMenu(),
         .whileConnected = true,
         .onOpen = AppendWorkCommands},
        {.title = "&View", .rows = GetViewMenu(), .onOpen = UpdateOpenWindows},
        {.title = "&Help", .rows = GetHelpMenu()},
    };
    return menus;
}

bool IsOffered(const MenuRow& row, const MenuState& state)
{
    return (!row.offered || row.offered(state))
        && std::ranges::none_of(row.restrictions,
                                [](const char* name) { return name && IsRestricted(name); });
}

bool IsOffered(int id, const MenuState& state)
{
    return std::ranges::any_of(GetBarMenus(), [&](const BarMenu& menu) {
        return (state.connected || !menu.whileConnected) && OffersCommand(menu.rows, id, state);
    });
}

void AppendRows(wxMenu& menu, std::span<const MenuRow> rows, const MenuState& state)
{
    for (const MenuRow& row : rows) {
        if (IsOffered(row, state))
            AppendRow(menu, row, state);
    }
}

void BuildMenuBar(wxMenuBar& bar, const MenuState& state)
{
    size_t position = 0;
    for (const BarMenu& entry : GetBarMenus()) {
        const wxString title = wxGetTranslation(entry.title);
        // The list of open windows has only one menu, which goes with the old one.
        if (position < bar.GetMenuCount() && bar.GetMenuLabel(position) == title)
            delete bar.Remove(position);
        if (!state.connected && entry.whileConnected)
            continue;

        auto menu = std::make_unique<SelectionMenu>(entry, state);
        if (menu->GetMenuItemCount() > 0)
            bar.Insert(position++, menu.release(), title);
    }
}

const MenuRow* FindCommand(int id)
{
    static const std::vector<const MenuRow*> commands = [] {
        std::vector<const MenuRow*> all;
        for (const BarMenu& menu : GetBarMenus())
            CollectCommands(menu.rows, all);
        std::ranges::sort(all, {}, &MenuRow::id);
        return all;
    }();

    const auto after = std::ranges::upper_bound(commands, id, {}, &MenuRow::id);
    if (after == commands.begin())
        return nullptr;
    const MenuRow* row = *std::prev(after);
    return id == row->id || id <= row->lastID ? row : nullptr;
}

bool RunCommand(int id)
{
    _CallEntry here;

    const SelectionHold selection;
    const MenuRow* row = FindCommand(id);
    if (!row || !row->handler)
        return RunProductCommand(id);
    try {
        row->handler(id);
    } catch (...) {
        Exception::Current([&](const Exception* e) { ReportFailure(*row, e); });
    }
    return true;
}

}
