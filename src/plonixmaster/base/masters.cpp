#include "base/masters.h"

#include <plonix/communicationoptions.h>
#include <plonix/plonixapp.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "base/mastermessages.h"

namespace plonix {
namespace {

void LogMasters(LogLevel level, const String& text)
{
    GlobalLog(level, "[[ MASTERS ]] " + text);
}

void DebugRelay(const char* what, const Message& message)
{
    if (WouldLog(LogLevel::Debug))
        LogDebug(what + message.DisplayAsString());
}

Time RestartDelay(size_t takeoverRank)
{
    const float step = PlonixApp::GetOptions().GetValue(o_Communication, o_BecomeMasterTimeout,
                                                        o_BecomeMasterTimeoutDefault);
    return Time(step * static_cast<float>(std::max<size_t>(takeoverRank, 1)));
}

String UpdatedRestartDelay(size_t takeoverRank)
{
    return "Updated restart delay to " + RestartDelay(takeoverRank).FormatSpan();
}

}

void Masters::Update(const std::shared_ptr<Message>& change)
{
    if (!HasMirrors())
        return;

    const auto update = MasterDBUpdateMsg::Create(change);
    update->DoPack();
    DebugRelay("Updating: ", *update);

    const auto state = m_State.Lock();
    for (auto& [id, connection] : state->connections) {
        if (connection.joining) {
            DebugRelay("Update delayed for: ", *update);
            connection.delayed.push_back(update);
        } else {
            m_Host.SendTo(connection.client, update);
        }
    }
}

void Masters::Broadcast(const std::shared_ptr<Message>& message)
{
    const auto state = m_State.Lock();
    Broadcast(*state, message);
}

void Masters::Dismiss(const std::function<bool(const String&)>& isWanted)
{
    const auto state = m_State.Lock();
    for (const auto connections = state->connections; const auto& [id, connection] : connections) {
        if (isWanted(connection.client->Name()))
            continue;
        LogMasters(LogLevel::Status, "Stopping the mirror " + connection.client->Name());
        m_Host.SendTo(connection.client, MasterShutdownMsg::Create());
        state->connections.erase(id);
        Remove(*state, id);
    }
    m_HasMirrors = !state->connections.empty();
}

void Masters::Broadcast(const State& state, const std::shared_ptr<Message>& message)
{
    DebugRelay("Broadcasting: ", *message);
    for (const auto& [id, connection] : state.connections)
        m_Host.SendTo(connection.client, message);
}

void Masters::Join(const Client& mirror, const std::function<void()>& sendFullUpdate)
{
    _CallEntry here;

    if (!BeginJoin(mirror))
        return;
    try {
        sendFullUpdate();
    } catch (...) {
        EndJoin(mirror);
        throw;
    }
    EndJoin(mirror);
}

bool Masters::BeginJoin(const Client& mirror)
{
    const auto state = m_State.Lock();
    const auto known = state->connections.find(mirror->ID());
    if (known != state->connections.end() && known->second.client == mirror)
        return false;

    // A mirror can return before its loss was noticed. It is now the last to take over, and the
    // others move up.
    state->connections.erase(mirror->ID());
    Remove(*state, mirror->ID());
    Insert(*state, mirror->ID());
    LogMasters(LogLevel::System,
               "Mirror '" + mirror->Name() + "' starting to mirror {" + mirror->ID().ToString()
                   + "}");
    state->connections[mirror->ID()] = {mirror, /*joining=*/true, {}};
    m_HasMirrors = true;
    LogDebug("-------- Updates for this mirror wait for its full update");

    LogMasters(LogLevel::Info, "Updating all Mirrors to " + mirror->Name());
    m_Host.SendTo(mirror, MasterAllMirrorsMsg::Create(state->mirrors));
    return true;
}

void Masters::EndJoin(const Client& mirror)
{
    const auto state = m_State.Lock();
    const auto found = state->connections.find(mirror->ID());
    if (found == state->connections.end() || found->second.client != mirror)
        return;

    LogDebug("++++++++ Sent the updates that waited for the full update");
    found->second.joining = false;
    for (const auto& update : std::exchange(found->second.delayed, {}))
        m_Host.SendTo(mirror, update);
}

bool Masters::Leave(const Client& client)
{
    const auto state = m_State.Lock();
    if (!state->connections.erase(client->ID()))
        return false;

    m_HasMirrors = !state->connections.empty();
    Remove(*state, client->ID());
    LogMasters(LogLevel::System,
               "Mirror '" + client->Name() + "' disconnected {" + client->ID().ToString() + "}");
    return true;
}

bool Masters::Insert(State& state, const UID& id)
{
    if (!state.mirrors.insert(id).second)
        return false;
    Broadcast(state, MasterMirrorMsg::Create(id));
    LogMasters(LogLevel::Info, "Learned about mirror: " + id.ToString());
    return true;
}

bool Masters::Remove(State& state, const UID& id)
{
    if (!state.mirrors.erase(id))
        return false;
    Broadcast(state, MasterRemoveMirrorMsg::Create(id));
    LogMasters(LogLevel::Info, "Removed mirror: " + id.ToString());
    return true;
}

void Masters::SetMirrors(const set<UID>& ids)
{
    const auto state = m_State.Lock();
    state->mirrors = ids;
    state->joinedFirst = ids;
    state->takeoverRank = ids.size();
    LogMasters(LogLevel::Status,
               "Received new master Mirror set. " + UpdatedRestartDelay(ids.size())
                   + SFormat(" (client %zu in set)", ids.size()));
}

void Masters::AddMirror(const UID& id)
{
    const auto state = m_State.Lock();
    if (Insert(*state, id))
        LogMasters(LogLevel::Status, "Remote Mirror {" + id.ToString() + "} added");
}

void Masters::RemoveMirror(const UID& id)
{
    const auto state = m_State.Lock();
    if (!Remove(*state, id))
        return;

    if (state->joinedFirst.erase(id) && state->takeoverRank > 1)
        --state->takeoverRank;
    LogMasters(LogLevel::Status,
               "Remote Mirror {" + id.ToString() + "} removed. "
                   + UpdatedRestartDelay(state->takeoverRank));
}

Time Masters::RestartDelayForMaster() const
{
    const size_t rank = m_State.Lock()->takeoverRank;
    const Time delay = RestartDelay(rank);
    LogInfo(SFormat("Using %s restart delay: ", rank ? "calculated" : "default")
            + delay.FormatSpan());
    return delay;
}

void Masters::NoLongerPrimaryMaster()
{
    const size_t rank =
        m_State.With([](State& state) { return state.takeoverRank = state.mirrors.size() + 1; });
    LogMasters(LogLevel::System, "Primary master resigning. " + UpdatedRestartDelay(rank));
    Clear();
}

void Masters::Clear()
{
    LogMasters(LogLevel::Info, "Cleared all mirror data");
    const auto state = m_State.Lock();
    state->mirrors.clear();
    state->connections.clear();
    m_HasMirrors = false;
}

}
