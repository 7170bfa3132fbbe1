#include "taskbaricon.h"

#include <algorithm>
#include <iterator>

#include <wx/menu.h>

#include <plonix/components.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/process.h>

#include "vivizu.h"
#include "vivizuwindow.h"

namespace plonix {
namespace {

enum MenuID {
    k_Restore = 10001,
    k_Exit = 10002,
    k_Enable = 10003,
    k_LaunchGui = 10004,
    k_LaunchRamparo = 10005,
    k_LaunchVistoral = 10006,
};

struct ProgramRow {
    int menuID;
    int component;
    const char* name; // in the key of the failure message
};

constexpr ProgramRow k_Programs[] = {
    {k_LaunchGui, Components::k_Gui, "GUI"},
    {k_LaunchRamparo, Components::k_Ramparo, "Ramparo"},
    {k_LaunchVistoral, Components::k_Vistoral, "Vistoral"},
};

}

TaskBarIcon::TaskBarIcon(Vivizu& program) : m_Program(program)
{
    const auto restore = [this](wxEvent&) { m_Program.Window().Restore(); };
    Bind(wxEVT_MENU, restore, k_Restore);
    Bind(wxEVT_TASKBAR_LEFT_DCLICK, restore); // GTK sends this for a single click too
    Bind(wxEVT_MENU, [this](wxEvent&) { m_Program.Window().Close(/*force=*/true); }, k_Exit);
    Bind(wxEVT_MENU, &TaskBarIcon::OnMenuGui, this, k_LaunchGui, k_LaunchVistoral);
    Bind(wxEVT_MENU, [this](wxEvent&) { m_Program.ToggleEnabled(); }, k_Enable);
}

wxMenu* TaskBarIcon::CreatePopupMenu()
{
    auto* menu = new wxMenu;
    menu->Append(k_Restore, _("&Show Notification Manager"));
    menu->AppendCheckItem(k_Enable, _("Enable& Notifications"));
    menu->AppendSeparator();
    menu->Append(k_LaunchGui, _("Launch Plonix&Gui"));
    menu->Append(k_LaunchRamparo, _("Launch Ramparo"));
    menu->Append(k_LaunchVistoral, _("Launch Vistoral"));
    menu->AppendSeparator();
    menu->Append(k_Exit, _("E&xit"));
    menu->Check(k_Enable, m_Program.IsEnabled());
    return menu;
}

void TaskBarIcon::OnMenuGui(wxCommandEvent& event)
{
    const auto program = std::ranges::find(k_Programs, event.GetId(), &ProgramRow::menuID);
    try {
        Components::Start(program->component);
    } catch (const ProcessException& e) {
        wxPlonixMessageBox(_("Unable to launch GUI:\n") + ToWx(ReasonOf(e)),
                           String(program->name) + "Failed");
    }
}

}
