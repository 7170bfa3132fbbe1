#include <wx/intl.h>

#include <plonix/engine.h>
#include <plonix/plonixapp.h>
#include <wx/wxplonixmessagebox.h>
#include <wx/wxpstring.h>
#include <zelk/commandstring.h>
#include <zelk/ipaddress.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>
#include <zelk/process.h>

#include "farm/windows.h"

namespace plonix {

namespace {

/// Returns the host's name if its address is not known yet, because the viewer can look it up without
/// blocking this program.
String AddressOf(const Engine& engine)
{
    const IPPeer last = engine.LastKnownIP();
    if (!last.IsValidAddress())
        return engine.Name();
    const auto address = engine.FindAddress(/*timeout=*/0);
    return address ? address->AddressAsString() : last.HostName();
}

/// Replaces the references to the engine. Inserted values are not searched again, so an engine's
/// name cannot change what the command does.
String Expand(const String& argument, const Engine& engine)
{
    const std::pair<const char*, String> references[] = {{"$(Engine)", engine.Hostname()},
                                                         {"$(Engine.Name)", engine.Name()},
                                                         {"$(Engine.IP)", AddressOf(engine)}};

    String result;
    int position = 0;
    while (position < argument.Length()) {
        const String rest = argument.Mid(position);
        const auto found = std::ranges::find_if(references, [&rest](const auto& reference) {
            return rest.FindNoCase(reference.first) == 0;
        });
        if (found == std::end(references)) {
            result += argument[position++];
        } else {
            result += found->second;
            position += std::string_view(found->first).size();
        }
    }
    return result;
}

/// Tells the user once that no command is set, and again after one was set and removed.
void ReportMissingCommand(bool missing, wxWindow* parent)
{
    static bool s_Reported = false;
    if (missing && !std::exchange(s_Reported, true)) {
        wxPlonixMessageBox(_("There is no command set to start a remote viewing client.\nSet the "
                             "VNC command in the PlonixGui options to something like:\nvncviewer "
                             "$(Engine)"),
                           "NoVNC", parent);
    }
    s_Reported = missing;
}

}

void VNCToEngine(const std::shared_ptr<const Engine>& engine, wxWindow* parent)
{
    if (!engine) {
        wxPlonixMessageBox(_("Engine is not available for remote connection"), "VNC-NoEngine",
                           parent);
        return;
    }

    const String command = PlonixApp::GetOptions().GetValue("Configuration", "VNCCommand",
                                                            String("vncviewer $(Engine)"));
    ReportMissingCommand(command.Empty(), parent);
    if (command.Empty())
        return;

    vector<String> arguments = SplitCommand(command);
    for (String& argument : arguments)
        argument = Expand(argument, *engine);
    try {
        Process process(Process::k_ShowWindow);
        process.Start(arguments);
    } catch (const Exception& e) {
        LogWarning("Could not VNC to Engine " + engine->Name());
        const String text = "Could not VNC to Engine:\n\n'" + Expand(command, *engine) + "'\n"
            + ReasonOf(e)
            + "\n\nInstall this program, or set another VNC command in the PlonixGui options.";
        wxPlonixMessageBox(ToWx(text), "VNC Failed", parent);
    }
}

}
