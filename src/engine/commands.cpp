#include "commands.h"

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "changes.h"
#include "download.h"
#include "listing.h"
#include "parameters.h"
#include "queries.h"
#include "tools/output.h"

namespace plonix {
namespace {

using enum EngineCommand::Flag;

// In the order of the usage text.
constexpr EngineCommand k_EngineCommands[] = {
    {"Set", ReadValues, SetValues, k_NeedsPools,
     "[Default] [<type>] <object> [<type> <object> ...]",
     "Sets the values of one object: {Name=value,...}\n"
     "A name that is a Product's ID takes an object, in\n"
     "double quotes, that replaces all options of that\n"
     "Product. Other values with a comma, colon or equals\n"
     "sign need double quotes too: {Name=\"01:00-23:58\"}\n"
     "Escape the double quotes for your shell.\n"
     "The object can also be JSON. What List -JSON prints\n"
     "for one Engine copies its settings and options.\n"
     "With Default, sets what all Engines inherit, and\n"
     "keeps the other options of that Product."},
    {"Active", ReadNothing, ShowActive, k_NeedsWork, "",
     "Get the number of currently running workers"},
    {"CopyFile", ReadSettingsFile, CopyIniFile, k_Forwarded, "<file>",
     "Copy all settings from an existing Engine.ini\n"
     "file. ID, Name, Max CPUs and the hardware\n"
     "information strings are not copied."},
    {"Disable", ReadStopFlag, DisableEngines, k_Forwarded, "[<bool>]",
     "Disables the engine to work\n"
     "With true, also aborts its running work."},
    {"DisableProduct", ReadProduct, DisableProduct, k_Forwarded | k_SwitchesProduct, "<product>",
     "Disables processing of Jobs of the supplied\n"
     "Product, given by name, alias or ID."},
    {"DispatchLog", ReadNothing, StartDispatchLog, 0, "",
     "Display the Dispatch Log of the requested Engines."},
    {"DownloadFile", ReadWord, StartDownloadFile, k_OneTarget, "<file>",
     "Requests to download the given file from the\n"
     "Engine to standard output. Give the path or the\n"
     "share ID of a file that the Engine shares."},
    {"DownloadLog", ReadPlaceholder, StartDownloadLog, k_OneTarget, "", nullptr},
    {"Enable", ReadNothing, EnableEngines, k_Forwarded, "", "Enables the Engine to work"},
    {"EnableProduct", ReadProduct, EnableProduct, k_Forwarded | k_SwitchesProduct, "<product>",
     "Enables processing of Jobs of the supplied\n"
     "Product, given by name, alias or ID."},
    {"Failures", ReadNothing, ShowFailures, k_NeedsFailures, "",
     "Shows the failure counts for the requested Engines"},
    {"FollowFile", ReadWord, StartFollowFile, k_OneTarget, "<file>",
     "Requests to download the given file from the\n"
     "Engine like DownloadFile, then prints what is\n"
     "appended to it until you stop the program."},
    {"FollowLog", ReadPlaceholder, StartFollowLog, k_OneTarget, "", nullptr},
    {"History", ReadNothing, StartHistory, 0, "", "Shows the history of the engine"},
    {"JobFailures", ReadNothing, ShowJobFailures, k_NeedsFailures, "",
     "List the IDs of all jobs that failed on the\n"
     "requested Engines"},
    {"List", ReadNothing, ListEngines, k_AllByDefault,
     "[-Raw [<ParameterName> ... [-Common]] [-JSON]",
     "Lists the requested Engines, or all of them.\n"
     "\n"
     "By default it will list a full report on each engine\n"
     "-Raw lists name = value lines: the given names, or\n"
     "all that the Engine holds itself. -Common adds the\n"
     "names that all Engines have. -JSON prints one array."},
    {"ProductOption", ReadProductOption, SetProductOption, k_Forwarded | k_SetsProductOption,
     "<Product> <OptionName> <Value>",
     "Sets one option of the Product on the Engine. The\n"
     "option's default value removes it."},
    {"Reboot", ReadNothing, RebootEngines, k_Forwarded, "", "Requests for the Engine to reboot"},
    {"ResetFailures", ReadNothing, ResetFailures, k_Forwarded, "",
     "Resets all failure counts for the requested\n"
     "Engines"},
    {"Run", ReadCommandOrFile, RunCommand, k_Forwarded, "<Command>",
     "Execute the command on the Engine.  If the\n"
     "command is the path of a file on this machine, the\n"
     "contents of that file are the command. A script\n"
     "that begins with #! is run by its interpreter."},
    {"SetNote", ReadWord, SetNote, k_Forwarded, "<note>",
     "Sets the Note text for the Engine. To clear it,\n"
     "give an empty pair of double quotes: \"\""},
    {"SetProcs", ReadCount, SetProcs, k_Forwarded, "<int>",
     "Set the number of processors available. Parameter\n"
     "0 means all; so does more than the Engine has."},
    {"Shutdown", ReadNothing, ShutDownEngines, k_Forwarded, "",
     "Requests for the Engine to shutdown"},
    {"Sleep", ReadNothing, SleepEngines, k_Forwarded, "",
     "Requests for the Engine to enter sleep/standby"},
    {"SleepOnIdle", ReadCount, SetIdleSleepTime, k_Forwarded, "<int>",
     "Sets the idle wait time that the engine will\n"
     "let pass before it sleeps, in minutes. 0 means that\n"
     "it never sleeps."},
    {"Stop", ReadNothing, StopComponents, k_Forwarded, "",
     "Requests to stop all plonix component\n"
     "programs on the Engine's machine"},
    {"WakeOnLan", ReadNothing, WakeEngines, k_AllByDefault, "",
     "Sends a Wake On Lan Magic Packet to the\n"
     "requested Engines, or to all, unless they are online"},
    {"Work", ReadNothing, ShowWork, k_NeedsWork, "",
     "Gets a list of the IDs of the currently active\n"
     "units of work"},
};

constexpr const char* k_UsageHead = R"(Engine <Command> [<parameter>] [<ID>/<Name> ...]
       [-regex <pattern> ...] [options]

Commands available:

)";

constexpr const char* k_UsageTargets =
    R"(You can optionally supply one or more ID strings or a names of engines to have
the command applied to specific Engines. If you do not supply a name or ID,
the command will be applied to an Engine running on the local machine

If you add the -regex flag, then any successive patterns can be used to limit )"
    R"(
the command to the Engines whose whole name, ID or note matches one of these
regular expressions. For example, the pattern 'RENDER-\d{3}' matches
RENDER-001 and RENDER-002.

Put any common Plonix application commandline parameters at the end.

)";

String UsageOf(const EngineCommand& command)
{
    constexpr int k_HelpColumn = 29;
    const String indent = SFormat("%*s", k_HelpColumn, "");

    String text = SFormat("    %s %s", command.word, command.arguments);
    text = text.Length() < k_HelpColumn ? SFormat("%-*s", k_HelpColumn, text.c_str())
                                        : text + "\n" + indent;
    String help = command.help;
    help.RegexReplace("\n(?!\n)", "\n" + indent);
    return text + help + "\n\n";
}

}

const EngineCommand* FindEngineCommand(const String& word)
{
    const auto found = std::ranges::find_if(
        k_EngineCommands, [&](const EngineCommand& command) { return word %= command.word; });
    return found == std::end(k_EngineCommands) ? nullptr : found;
}

Effects CarryOut(const EngineRequest& request, const SelectedEngines& engines)
{
    _CallEntry here;

    Effects effects;
    std::get<EngineCommand::Action>(request.command->handler)(request, engines, effects);
    LogProcessed(request, engines);
    return effects;
}

void LogProcessed(const EngineRequest& request, const SelectedEngines& engines)
{
    for (const KnownEngine& engine : engines) {
        LogInfo(SFormat("Processed Command '%s' for Engine '%s' {%s}", request.command->word,
                        engine.record.Name().c_str(), engine.record.ID().ToString().c_str()));
    }
}

String EngineUsage()
{
    String text = k_UsageHead;
    for (const EngineCommand& command : k_EngineCommands) {
        if (command.help)
            text += UsageOf(command);
    }
    return text + k_UsageTargets + k_CommonSwitchesUsage;
}

}
