#include "dispatch/wolthread.h"

#include <zelk/application.h>

#include "base/clientengine.h"

namespace plonix {
namespace {

std::shared_ptr<Log> OpenWakeLog()
{
    try {
        const auto log = std::make_shared<Log>(Application::GetLogDir() / "WOL.log",
                                               LogLevel::Unchanged, /*eraseOld=*/false);
        log->SetLogMemoryLimit(0);
        return log;
    } catch (const Exception& e) {
        LogWarning("Wake-on-LAN continues without its log file: " + e.Message());
        return nullptr;
    }
}

}

WOLThread::WOLThread(Farm& farm)
    : Thread("WOLThread", /*listed=*/false),
      m_Planner(farm, &ClientEngine::SendMagicPacket)
{
}

WOLThread::~WOLThread()
{
    StopWOL();
}

void WOLThread::StartWOL()
{
    std::call_once(m_LogOpened, [this] { m_Planner.SetLog(OpenWakeLog()); });
    m_Stop.Reset();
    Start();
}

void WOLThread::StopWOL()
{
    Signal(0);
    m_Stop.Signal();
    WaitFor();
}

void WOLThread::AddJob(const UID& id)
{
    if (IsRunning())
        m_Planner.AddJob(id, SteadyClock::now());
}

bool WOLThread::Startup()
{
    m_Planner.Write("WOL:  Started Wake-On-Lan thread");
    return true;
}

bool WOLThread::Execute()
{
    return !m_Stop.Wait(m_Planner.Turn(Moment::Now()));
}

void WOLThread::Cleanup()
{
    m_Planner.Write("WOL:  Stopped Wake-On-Lan thread");
    m_Planner.Reset();
}

bool WOLThread::OnException(const Exception*)
{
    m_Planner.Write("WOL:  Terminating Wake-On-Lan thread");
    return false;
}

}
