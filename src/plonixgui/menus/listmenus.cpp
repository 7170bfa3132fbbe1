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
    int id; ///< Or wxID_SEPARATOR.
    const char* label = nullptr; ///< Null for the command's, without its key.
    const char* help = nullptr; ///< Null for the command's.
};

constexpr ListMenuItem k_JobItems[] = {
    {k_PauseJob},
    {k_ResumeJob},
    {wxID_SEPARATOR},
    {k_PreemptLowerPriority},
    {k_StopWorkersFromJob},
    {wxID_SEPARATOR},
    {k_EditJob},
    {k_SetJobParameter},
    {k_ReplaceInJob},
    {k_IncreasePriority},
    {k_DecreasePriority},
    {k_SetPool},
    {k_AddJobNote, wxTRANSLATE("Add &Note...")},
    {wxID_SEPARATOR},
    {k_ViewJobHistory},
    {k_ViewHistogram},
    {k_ViewHeatMap},
    {k_ViewWorkChart, wxTRANSLATE("View Job Chart")},
    {k_ViewJobDispatch},
    {k_ViewDistributorStatus},
    {wxID_SEPARATOR},
    {k_CopyJob},
    {k_ResubmitJob},
    {wxID_SEPARATOR},
    {k_ResetJobFailures},
    {k_ExecuteWithJobs},
    {wxID_SEPARATOR},
    {k_FinishJob},
    {k_DeleteJobNow},
    {k_DeleteJobLater},
};

constexpr ListMenuItem k_EngineItems[] = {
    {k_EnableEngines},
    {k_DisableEnginesNow},
    {k_DisableEnginesLater},
    {wxID_SEPARATOR},
    {k_AddEngineNote},
    {wxID_SEPARATOR},
    {k_EditEngines, wxTRANSLATE("Configure Engine Settings...\tAlt+E")},
    {k_EditEngineProducts, wxTRANSLATE("Configure Product Options...\tAlt+C")},
    {k_EditEnginePools, wxTRANSLATE("Configure Pools...\tAlt+P")},
    {k_EditEngineEvents, nullptr,
     wxTRANSLATE("Configure the power options for the selected Engine(s)")},
    {wxID_SEPARATOR},
    {k_ConnectViewer},
    {wxID_SEPARATOR},
    {k_ViewEngineLogs},
    {k_ViewEngineDispatch},
    {wxID_SEPARATOR},
    {k_ResetEngineFailures},
    {wxID_SEPARATOR},
    {k_MachineControl},
};

constexpr ListMenuItem k_WorkItems[] = {
    {k_StopAndRequeue, nullptr, wxTRANSLATE("Stop active work and requeue for later execution")},
    {k_StopAndDivide, nullptr,
     wxTRANSLATE("Changes the Packet Size to 1 before stopping and requeuing active work")},
    {k_StopPermanently},
    {k_StopAndSubmit},
    {wxID_SEPARATOR},
    {k_ConnectWorkViewer},
};

void AppendItems(wxMenu& menu, std::span<const ListMenuItem> items)
{
    const MenuState state{.connected = Messenger::IsConnected(),
                          .administrator = IsAdministratorMode()};
    for (const ListMenuItem& item : items) {
        const MenuRow* const command = FindCommand(item.id);
        if (!command && item.id != wxID_SEPARATOR)
            continue;
        MenuRow row = command ? *command : k_Separator;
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
