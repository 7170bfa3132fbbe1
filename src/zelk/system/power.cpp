#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/log.h>
#include <zelk/platform.h>
#include <zelk/process.h>

namespace zelk {
namespace {

/// Power actions are scripts so that administrators can customise them.
void StartPowerScript(const char* name)
{
    _CallEntry here;

    try {
        Process(0U).Start(vector<String>{File::GetAppDir() / "Utilities" / name});
    } catch (const Exception&) {
        // The exception has already been logged.
    }
}

}

void Platform::StandBy()
{
    LogSystem("Requested to set the computer to standby/sleep mode...");
    StartPowerScript("Linux_Standby.sh");
}

void Platform::Reboot()
{
    LogSystem("Requested to reboot the computer...");
    StartPowerScript("Linux_Reboot.sh");
}

void Platform::ShutDown()
{
    LogSystem("Requested to Shutdown the computer...");
    StartPowerScript("Linux_Shutdown.sh");
}

}
