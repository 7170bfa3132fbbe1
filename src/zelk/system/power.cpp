#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "system/erroroutput.h"

namespace zelk {
namespace {

constexpr std::chrono::seconds k_PowerScriptTimeout(10);

/// Power actions are scripts so that administrators can customise them. Returns false if the script
/// fails within ten seconds.
bool RunPowerScript(const char* name)
{
    _CallEntry here;

    // A script that outlives this program must survive its next message.
    constexpr const char* k_Run = "trap '' PIPE; exec \"$0\" >&2";
    const Path script = File::GetAppDir() / "Utilities" / name;
    try {
        Process process(Process::k_ErrorPipe);
        process.Start({"/bin/sh", "-c", k_Run, script});
        std::optional<String> output = ReadErrorsUntilExit(process, k_PowerScriptTimeout);
        if (!output || process.Result() == 0)
            return true;
        LogError(SFormat("%s failed with exit code %d: ", script.c_str(), process.Result())
                 + output->Trim());
    } catch (const Exception&) {
        // The exception has already been logged.
    }
    return false;
}

}

bool Platform::StandBy()
{
    LogSystem("Requested to set the computer to standby/sleep mode...");
    return RunPowerScript("Linux_Standby.sh");
}

bool Platform::Reboot()
{
    LogSystem("Requested to reboot the computer...");
    return RunPowerScript("Linux_Reboot.sh");
}

bool Platform::ShutDown()
{
    LogSystem("Requested to Shutdown the computer...");
    return RunPowerScript("Linux_Shutdown.sh");
}

}
