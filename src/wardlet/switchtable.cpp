#include "switchtable.h"

#include <zelk/log.h>

#include "switches.h"
#include "tools/output.h"

namespace plonix {
namespace {

enum class Topic { Values, Settings, Products, Operations };

struct SwitchRow {
    Topic topic;
    const char* name;
    const char* arguments;
    SwitchHandler* handler;
    const char* help = "";
    const char* logLine = ""; ///< For handlers that log nothing themselves.
};

template <bool WardletRequests::* flag>
bool SetFlag(SwitchArguments&, WardletRequests& requests)
{
    requests.*flag = true;
    return true;
}

/// In the order of the usage.
constexpr SwitchRow k_Switches[] = {
    {Topic::Values, "-Info", "", SetFlag<&WardletRequests::showInfo>, R"(
       Will show the basic master information)"},
    {Topic::Values, "-GetPathTranslations", " [-JSON]", SetFlag<&WardletRequests::showTranslations>,
     R"(
       Will list all current path translations. Use -JSON to display as JSON.)"},
    {Topic::Values, "-GetUserLimits", "", GetUserLimits, R"(
       Outputs the current creator user limit restrictions.)"},

    {Topic::Settings, "-Option", " <name> <value>", AddOption, R"(
       This will set the Master option with the given name to the value you
       provide)"},
    {Topic::Settings, "-SetUserLimit", " <name> <value>", SetUserLimit, R"(
       This will set the limit of the number of outstanding workers you want to
       limit a specified user/creator to.
         - Note, for names with a space, surround in "".)"},
    {Topic::Settings, "-RemoveUserLimit", " <name>", RemoveUserLimit, R"(
       This will remove the limit of outstanding workers that is applied upon a
       specified user/creator.  You can optionally choose to not provice a
       user name, in order to remove ALL curent user worker limitations.
         - Note, for names with a space, surround in "".)"},
    {Topic::Settings, "-TypeOption", " <type> <name> <value>", AddTypeOption, R"(
       This will set a Master option for a Product type with the given name to
       the value you provide)"},
    {Topic::Settings, "-Limit", " <type> <limit>", AddLimit, R"(
       This will set the limit for the number of workers for a Product type to
       the limit you provide)"},
    {Topic::Settings, "-AddRestriction", " <name>", AddRestriction, R"(
       Adds a restriction with the given name to limit normal user access)"},
    {Topic::Settings, "-RemoveRestriction", " <name>", RemoveRestriction, R"(
       Removes a restriction with the given name)"},
    {Topic::Settings, "-CopyFile", " <file>", AddFile, R"(
       Sends all of the options from an INI file to the Master)"},
    {Topic::Settings, "-PathTranslation", " <Windows-Root> <Linux-Root> <Mac-Root>",
     AddPathTranslation, R"(
       Adds a path translation with the given roots. You must supply a value for
       each element in the translation set. If you don't need one of the elements
       you should put a set of empty double quotes for that element)"},
    {Topic::Settings, "-RemovePathTranslation", " <Root>", RemovePathTranslation, R"(
       Removes a path translation with the given root. You can pick any of the
       platform roots. If a translation is found with the specified root, it will
       be removed. If more than one translation is found with the specified root,
       they will all be removed.)"},

    {Topic::Products, "-ExportProduct", " <product> <json-file>", PrepareExport, R"(
       Supply a product name, alias, or ID, and a path to save the JSON file)"},
    {Topic::Products, "-ImportProduct", " <json-file>", PrepareImport, R"(
       Supply a path to a JSON file with the product info to install)"},
    {Topic::Products, "-RemoveProduct", " <product>", PrepareRemove, R"(
       Supply a product name, alias, or ID to remove
       Use this special UID to remove all customizatons and reload default products:
               00000000-0000-0000-0000-000000000000)"},

    {Topic::Operations, "-DumpLogs", "", SetFlag<&WardletRequests::dumpLogs>, "",
     "Requesting system-wide log dump"},
    {Topic::Operations, "-SuperExit", "", SetFlag<&WardletRequests::superExit>, "",
     "Requesting system-wide shutdown"},
    {Topic::Operations, "-Shutdown", "", SetFlag<&WardletRequests::shutdown>, "",
     "Requesting to shutdown the Master's machine"},
    {Topic::Operations, "-Reboot", "", SetFlag<&WardletRequests::reboot>, "",
     "Requesting to reboot the Master's machine"},
};

constexpr const char* k_SettingsIntroduction =
    R"(Use these options to configure various Master settings
Each option can be used multiple times on the same commandline, and you can use
multiple different options on the same commandline.)";

constexpr const char* k_ProductsIntroduction =
    R"(You can manage products. Each of these flags can appear multiple times to allow you
to configure multiple products with a single operation.)";

constexpr const char* k_OperationsHelp =
    R"(You can use Wardlet to request a system-wide log dump for debugging

-DumpLogs



You can use Wardlet to perform a system-wide shutdown
Note that Wardlet always runs as an administrator, so you will not be
prompted for a password before the command is sent to the entire system.

-SuperExit



You can also signal for just the master's machine to shutdown or reboot:

-Shutdown                    Shutdown the master's machine.

-Reboot                      Reboot the master's machine.



)";

String Summary(Topic topic, const char* title)
{
    String text = String(title) + "\n";
    for (const SwitchRow& row : k_Switches) {
        if (row.topic == topic)
            text += String("       ") + row.name + row.arguments + "\n";
    }
    return text + "\n";
}

String Details(Topic topic, const char* introduction)
{
    String text = String(introduction) + "\n\n";
    for (const SwitchRow& row : k_Switches) {
        const char* arguments = topic == Topic::Products ? "" : row.arguments;
        if (row.topic == topic)
            text += String(row.name) + arguments + row.help + "\n\n";
    }
    return text + "\n\n";
}

}

bool ParseCommandLine(std::span<const String> words, WardletRequests& requests)
{
    bool anyUsed = false;
    while (!words.empty()) {
        const auto row = std::ranges::find_if(
            k_Switches, [&](const SwitchRow& row) { return words.front() %= row.name; });
        words = words.subspan(1);
        if (row == std::end(k_Switches))
            continue;

        SwitchArguments arguments(row->name, words);
        LogSystem(row->logLine);
        anyUsed |= row->handler(arguments, requests);
    }
    return anyUsed;
}

String WardletUsage()
{
    String text = "\nWardlet \n\n";
    text += Summary(Topic::Values, "Get Current Values:");
    text += Summary(Topic::Settings, "Settings:");
    text += Summary(Topic::Products, "Products:");
    text += Summary(Topic::Operations, "Operations:") + "\n\n";
    text += Details(Topic::Values, "You can get a report of the basic Master info");
    text += Details(Topic::Settings, k_SettingsIntroduction);
    text += Details(Topic::Products, k_ProductsIntroduction);
    text += k_OperationsHelp;
    text += "You can also add any common Plonix application commandline parameters:\n\n";
    return text + k_CommonSwitchesUsage;
}

}
