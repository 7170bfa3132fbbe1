#include "menus/systemmenu.h"

#include <wx/defs.h>
#include <wx/wxplonixframe.h>

#include "farm/refresh.h"
#include "farm/windows.h"

namespace plonix {
namespace {

constexpr MenuRow k_SystemMenu[] = {
    {.id = 10001,
     .label = "Re&connect\tF8",
     .help = "Try to reconnect to the Plonix Master",
     .offered = WhileConnected,
     .handler = [](int) { Reconnect(); }},
    {.id = 10002,
     .label = "&Refresh\tF5",
     .help = "Refresh all current data from the Master",
     .offered = WhileConnected,
     .handler = [](int) { RefreshData(); }},
    {.id = 10003,
     .label = "Engine Mode\tF10",
     .help = "Run as just an Engine to improve efficiency",
     .offered = WhileConnected,
     .handler = [](int) { EnterEngineMode(); }},
    {.id = 10001,
     .label = "&Connect\tF8",
     .help = "Try to establish a connection with the Plonix Master",
     .offered = WhileDisconnected,
     .handler = [](int) { Reconnect(); }},
    {.kind = MenuRow::Separator},
    {.id = wxID_EXIT,
     .label = "E&xit",
     .help = "Close this program",
     .handler = [](int) { wxPlonixFrame::s_Frame->Close(); }},
};

}

std::span<const MenuRow> GetSystemMenu()
{
    return k_SystemMenu;
}

}
