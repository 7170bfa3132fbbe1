#include "menus/viewmenu.h"

#include <wx/menu.h>

#include <wx/openwindows.h>
#include <wx/wxpstring.h>

#include "farm/windows.h"
#include "views/viewmanager.h"

namespace plonix {

namespace {

void AppendViews(wxMenu& menu)
{
    const ViewManager* const manager = GetViewManager();
    if (!manager)
        return;
    int id = k_FirstView;
    for (const std::unique_ptr<View>& view : manager->GetViews()) {
        if (id > k_LastView)
            return;
        const wxString name = ToWx(view->Name());
        menu.AppendCheckItem(
            id++, wxControl::EscapeMnemonics(name),
            wxString::Format(_("Change the current view to the '%s' view tab"), name));
    }
}

bool IsCurrentView(int id)
{
    const ViewManager* const manager = GetViewManager();
    return manager && manager->GetSelection() == id - k_FirstView;
}

void SelectView(int id)
{
    if (ViewManager* const manager = GetViewManager())
        manager->SelectView(id - k_FirstView);
}

bool IsCustomizeShown(int)
{
    const ViewManager* const manager = GetViewManager();
    return manager && manager->IsCustomizeShown();
}

void ToggleCustomize(int)
{
    if (ViewManager* const manager = GetViewManager())
        manager->ShowCustomize(!manager->IsCustomizeShown());
}

void AppendWindows(wxMenu& menu)
{
    menu.AppendSubMenu(wxGetOpenWindowMenu(), _("Windows"));
}

WindowPart PartOf(int id)
{
    return id == k_Toolbar  ? WindowPart::Toolbar
        : id == k_StatusBar ? WindowPart::StatusBar
                            : WindowPart::InfoPane;
}

bool IsPartShown(int id)
{
    return IsShown(PartOf(id));
}

void TogglePart(int id)
{
    Show(PartOf(id), !IsPartShown(id));
}

bool CanSelectPrevious()
{
    return CanStepSelection(-1);
}

bool CanSelectNext()
{
    return CanStepSelection(1);
}

void StepSelection(int id)
{
    plonix::StepSelection(id == k_SelectPrevious ? -1 : 1);
}

constexpr MenuRow k_Rows[] = {
    {.kind = MenuRow::Hidden,
     .id = k_FirstView,
     .lastID = k_LastView,
     .offered = WhileConnected,
     .checked = IsCurrentView,
     .handler = SelectView,
     .fill = AppendViews},
    k_Separator,
    {.kind = MenuRow::Check,
     .id = k_CustomizeViews,
     .label = wxTRANSLATE("Customize Views"),
     .help = wxTRANSLATE("Add/Remove and Switch to the Customize Views tab, where you can add, "
                         "change or remove view tabs"),
     .restrictions = {"Customize Views"},
     .offered = WhileConnected,
     .checked = IsCustomizeShown,
     .handler = ToggleCustomize},
    k_Separator,
    {.kind = MenuRow::Hidden, .fill = AppendWindows},
    k_Separator,
    {.id = k_SelectPrevious,
     .label = wxTRANSLATE("Select Previous\tCtrl+Left"),
     .help = wxTRANSLATE("Move backward in the selection history"),
     .enabled = CanSelectPrevious,
     .handler = StepSelection},
    {.id = k_SelectNext,
     .label = wxTRANSLATE("Select Next\tCtrl+Right"),
     .help = wxTRANSLATE("Move forward in the selection history"),
     .enabled = CanSelectNext,
     .handler = StepSelection},
    k_Separator,
    {.kind = MenuRow::Check,
     .id = k_InfoPane,
     .label = wxTRANSLATE("Info Pane\tAlt+0"),
     .help = wxTRANSLATE("Shows or hides the Info panel"),
     .checked = IsPartShown,
     .handler = TogglePart},
    {.kind = MenuRow::Check,
     .id = k_Toolbar,
     .label = wxTRANSLATE("Toolbar"),
     .help = wxTRANSLATE("Shows or hides the toolbar"),
     .checked = IsPartShown,
     .handler = TogglePart},
    {.kind = MenuRow::Check,
     .id = k_StatusBar,
     .label = wxTRANSLATE("Status Bar"),
     .help = wxTRANSLATE("Shows or hides the status bar"),
     .checked = IsPartShown,
     .handler = TogglePart},
    {.kind = MenuRow::Hidden,
     .id = k_InfoPaneButton,
     .offered = WhileConnected,
     .checked = IsPartShown,
     .handler = TogglePart},
};

}

std::span<const MenuRow> GetViewMenu()
{
    return k_Rows;
}

void UpdateOpenWindows(wxMenu&)
{
    wxGetOpenWindowMenu();
}

}
