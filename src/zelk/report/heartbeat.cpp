#include <algorithm>

#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "report/periodicthread.h"

namespace zelk {
namespace {

Path HeartbeatFile()
{
    return Application::GetLogDir() / "Heartbeat.log";
}

/// Periodically writes the call traces of all threads to "Heartbeat.log", to help diagnose a hang.
class HeartbeatThread final : public PeriodicThread {
public:
    explicit HeartbeatThread(float interval) : PeriodicThread("Heartbeat Thread", interval)
    {
        m_Log.KeepLogInMemory(false);
    }

private:
    bool Startup() override
    {
        LogStatus(SFormat("Heartbeat thread logging every %g seconds to ", m_Interval)
                  + m_Log.Filename());
        return true;
    }

    void Tick() override
    {
        LogDebug("About to take a heartbeat snapshot");
        m_Log.DoLog(LogLevel::Status, _CallStackSnapshot());
        LogDebug("Next heartbeat check: " + (Time::CurrentTime() + Time(m_Interval)).Format());
    }

    // Not owned by a shared_ptr, so that it is written even if the logging thread hangs.
    Log m_Log{HeartbeatFile(), LogLevel::Status, true};
};

class HeartbeatStarter final : public LibStatic {
public:
    HeartbeatStarter() : LibStatic("HeartbeatStarter") {}

private:
    void OnLibStartup(CommandLine& commandLine) override
    {
        constexpr const char* k_Switch = "Heartbeat";
        constexpr float k_MinInterval = 0.25f;

        Application::GetApplication()->AddPipeHandler(k_Switch, [](const String&) {
            Log(HeartbeatFile(), LogLevel::Status, true)
                .DoLog(LogLevel::Status, _CallStackSnapshot());
            return true;
        });

        const float interval = commandLine.GetArgument(k_Switch, 0, "15").Float32();
        if (commandLine.HasSwitch(k_Switch) && interval > 0)
            (new HeartbeatThread(std::max(interval, k_MinInterval)))->Start();
    }
};

HeartbeatStarter s_HeartbeatStarter;

}
}
