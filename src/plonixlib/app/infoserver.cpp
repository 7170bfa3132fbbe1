#include <plonix/infoserver.h>

#include <bit>

#include <plonix/appevents.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "app/statusblock.h"

namespace plonix {

using namespace std::chrono_literals;

InfoServer::InfoServer(unsigned short port, bool hostToNetwork)
    : Thread("InfoServer"),
      UDPSocketListener(port, hostToNetwork)
{
    RunLevelSignal.Connect(this, &InfoServer::OnRunLevel);
}

InfoServer::~InfoServer()
{
    Signal(0);
    WaitFor();
}

bool InfoServer::Execute()
{
    _CallEntry here;

    if (!IsUsable()) {
        BeginUsing();
        m_BoundPort = LocalPeer().Port();
        InfoServerStartedEvt event;
        event.server = this;
        event.Trigger();
    }

    GetNewStatus();
    if (String ignored; Listen(ignored, k_UpdateInterval))
        Reply(m_Block.data(), k_BlockSize);
    return true;
}

void InfoServer::GetNewStatus()
{
    const auto now = std::chrono::steady_clock::now();
    if (now < m_NextUpdate)
        return;
    m_NextUpdate = now + Timeout(k_UpdateInterval).Duration();

    Platform::MemInfo memory;
    Platform::GetMemoryInfo(memory);
    m_Block = std::bit_cast<decltype(m_Block)>(
        StatusBlock{true, memory.totalPhysical, memory.totalVirtual, memory.availPhysical,
                    memory.availVirtual, Platform::GetCPUUsage()});
}

bool InfoServer::OnException(const Exception*)
{
    LogWarning("InfoServer caught exception. Will restart in 60 seconds");
    CeaseUsing();
    m_RunLevelChanged.Reset();
    if (IsRunning())
        m_RunLevelChanged.Wait(60s);
    return true;
}

void InfoServer::Cleanup()
{
    m_BoundPort = 0;
    CeaseUsing();
}

void InfoServer::OnRunLevel(Thread*)
{
    m_RunLevelChanged.Signal();
    if (!IsRunning())
        Wake();
}

void InfoServer::Wake() const
try {
    if (const unsigned short port = m_BoundPort)
        UDPSocket(IPPeer("127.0.0.1", port)).WriteString("GET");
} catch (const Exception&) {
    // It has been logged, and the wait ends at its timeout.
}

}
