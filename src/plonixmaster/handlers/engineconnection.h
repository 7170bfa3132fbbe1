#pragma once

#include "base/host.h"

namespace plonix {

class Engine;
class EngineConnectMsg;
struct Farm;

/// Reconciles the units that the engine reports with the master's books, and sets it online.
void OnEngineConnectMsg(Farm& farm, const std::shared_ptr<EngineConnectMsg>& message,
                        const Client& client);

/// Returns "user @ name", for engine histories.
String UserAtClient(const Client& client);

/// Replaces the host, under which only the engine itself may be known, with the engine's address.
String ReachablePeer(const String& peer, const Client& client);
/// Does so for the server of the engine's live load.
void SetReachableInfoPeer(Engine& engine, const Client& client);

}
