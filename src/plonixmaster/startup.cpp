#include "startup.h"

#include <plonix/keys.h>
#include <plonix/plonixapp.h>
#include <plonix/serverusage.h>
#include <wx/stringtotime.h>
#include <zelk/console.h>
#include <zelk/executable.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "settings/settings.h"

namespace plonix {
namespace {

constexpr const char* o_MasterDatabase = "MasterDatabase";

void ParseRTime(const String& text)
{
    const Time time = StringToTime(text).value_or(Time());
    if (!time) {
        stdOut.PutLine("Failed to parse into a time: " + text);
        return Executable::Fail(1);
    }
    stdOut.PutLine(SFormat("%lld", time.TotalMilliseconds()));
    stdOut.PutLine(time.Format());
}

/// Losing the keys of a farm would lock out all of its machines.
void KeepOldKeys(const Path& directory)
{
    const auto kept = [&](const char* name, int number) {
        return directory / name + SFormat(".old%d", number);
    };

    int number = 1;
    while (File::Exists(kept(k_PublicKeyFile, number))
           || File::Exists(kept(k_PrivateKeyFile, number)))
        ++number;
    for (const char* name : {k_PublicKeyFile, k_PrivateKeyFile}) {
        if (!File::Exists(directory / name))
            continue;
        File::Move(directory / name, kept(name, number));
        stdOut.PutLine("Kept the old key as: " + kept(name, number));
    }
}

void GenerateKeys()
{
    const Path directory = Platform::GetCurrentDir();
    KeepOldKeys(directory);
    SaveKeyPair(GenerateKeyPair(), directory);
    for (const char* name : {k_PublicKeyFile, k_PrivateKeyFile})
        stdOut.PutLine("Saved: " + directory / name);
}

Path DefaultDataFolder()
{
    const Path classic = File::GetMachineDir() / ".data";
    const Path current = File::GetMachineDir() / "Data";
    if (!File::Exists(classic))
        return current;

    try {
        File::Move(classic, current);
        LogSystem("Migrated old default data folder to the new default name");
        return current;
    } catch (const Exception&) {
        LogWarning("Unable to update to the new default data folder, using classic folder");
        return classic;
    }
}

constexpr const char* k_Usage = R"(PlonixMaster [<switches>]

Runs the master of a render farm, or a mirror if there already is one.

-MasterDatabase <directory>   Where to keep the farm's data
-MaxJobFailures <count>       Failures of one job that bar an engine from it
-MaxTypeFailures <count>      Failed jobs of one product that bar an engine from it
-NoSleep                      Never send idle engines to sleep
-noudp                        Do not answer programs that search for a master, nor look for
                              another one: after a network split, both stay the primary
-keygen                       Create a pair of keys in the current directory, and exit

)";

}

bool RunToolSwitch(const CommandLine& commandLine)
{
    if (commandLine.HasSwitch("h") || commandLine.HasSwitch("-help"))
        stdOut.Put(String(k_Usage) + k_ClientSwitchesUsage + k_ServiceSwitchesUsage);
    else if (commandLine.HasSwitch("RTime"))
        ParseRTime(commandLine.GetAllArguments("RTime"));
    else if (commandLine.HasSwitch("keygen"))
        GenerateKeys();
    else
        return false;
    return true;
}

bool HasUsableKeys()
{
    try {
        (void)LoadMasterKeys();
        return true;
    } catch (const Exception& e) {
        stdErr.PutLine(e.Message());
        return false;
    }
}

Database ChooseDatabase(const CommandLine& commandLine)
{
    const String configured = PlonixApp::GetOptions().GetValue(o_Setup, o_MasterDatabase, "");
    Path directory = commandLine.GetArgument(o_MasterDatabase, 0, configured);
    if (directory.Empty())
        directory = DefaultDataFolder();

    LogStatus("Using database folder: " + directory);

    // Several masters on one machine must not share the default directory.
    const bool used =
        !commandLine.HasSwitch("AllowMultiple") || commandLine.HasSwitch(o_MasterDatabase);
    return {directory, used ? Database::Persistence::On : Database::Persistence::Off};
}

}
