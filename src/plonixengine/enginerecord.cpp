#include "enginerecord.h"

#include <plonix/enginemessages.h>
#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

namespace plonix {
namespace {

String LocalMACAddress()
{
    unsigned char bytes[8] = {};
    Platform::GetMACAdress(bytes);
    return SFormat("%02X%02X%02X%02X%02X%02X", bytes[0], bytes[1], bytes[2], bytes[3], bytes[4],
                   bytes[5]);
}

void SetIdentity(Engine& engine, const EngineRecord::Identity& identity)
{
    engine.SetID(identity.id);
    engine.SetName(identity.name);
    engine.SetMaxCores(identity.cores);
}

}

EngineRecord::Identity EngineRecord::Identity::OfThisMachine()
{
    return {Platform::GetUniqueSystemID(), Application::GetMachineName(), Platform::GetCPUCount()};
}

void EngineRecord::Initialize(const Identity& identity, const Time& startTime,
                              const UID& historyLog)
{
    _CallEntry here;

    m_Identity = identity;
    m_StartTime = startTime;

    Engine engine;
    SetIdentity(engine, identity);
    engine.SetOperatingSystem(Platform::GetOSInformation());
    engine.SetHardware(Platform::GetHardwareInformation());
    engine.SetRAM(Platform::GetTotalPhysicalMemory());
    engine.Set(p_User, Platform::GetCurrentUserName());
    engine.SetHostname(Platform::GetLocalHostname());
    engine.SetPlatform(Platform::k_LocalPlatform);
    engine.Set(p_MAC, LocalMACAddress());
    engine.SetSharedHistoryLog(historyLog);
    engine.SetStartTime(startTime);
    engine.SetVersion(k_PlonixVersion);
    engine.SetReleaseDate(k_ReleaseDate);
    m_State.Lock()->engine = engine;
}

Engine EngineRecord::GoOnline()
{
    const auto state = m_State.Lock();
    state->engine.SetStatus(Engine::k_Online);
    state->engine.SetInfoPeer(state->infoPeer);
    state->engine.SetStartTime(m_StartTime);
    return state->engine;
}

void EngineRecord::Update(const Engine& received)
{
    _CallEntry here;

    // One of several workers on a machine has an ID of its own, and accepts any name and cores.
    const bool isWholeMachine = m_Identity.id == Platform::GetUniqueSystemID();
    const Identity claimed{received.ID(), received.Name(), received.MaxCores()};
    if (!isWholeMachine || claimed == m_Identity) {
        const auto state = m_State.Lock();
        state->engine = received;
        state->hasSettings = true;
        return;
    }

    LogInfo("Received incorrect hardware info: " + claimed.name + " " + claimed.id.ToString()
            + SFormat(" %u cores", claimed.cores));
    const auto corrected = EngineMsg::Create(received);
    SetIdentity(*corrected, m_Identity);
    m_Master.Send(corrected);
}

void EngineRecord::SetInfoPort(unsigned short port)
{
    const IPPeer peer(Application::GetMachineName().c_str(), port);
    m_State.With([&](State& state) {
        state.infoPeer = peer;
        state.engine.SetInfoPeer(peer);
    });
    LogInfo(SFormat("InfoServer started and listening on port %u", port));
    if (!HasSettings())
        return;
    LogDebug("...Updating Master of new InfoServer port");
    Publish();
}

void EngineRecord::Disable(const String& note)
{
    m_State.With([&](State& state) {
        state.engine.SetEnabled(false);
        state.engine.SetNote(note);
    });
    Publish();
}

void EngineRecord::Publish()
{
    m_Master.Send(EngineMsg::Create(Get()));
}

}
