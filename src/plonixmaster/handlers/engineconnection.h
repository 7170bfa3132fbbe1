#pragma once

#include "base/host.h"

namespace plonix {

class EngineConnectMsg;
struct Farm;

/// Reconciles the units that the engine reports with the master's books, and sets it online.
void OnEngineConnectMsg(Farm& farm, const std::shared_ptr<EngineConnectMsg>& message,
                        const Client& client);

/// Returns "user @ name", for engine histories.
String UserAtClient(const Client& client);

/// Replaces the host, under which only the engine itself may be known, with the engine's address.
String ReachableOutputPeer(const String& peer, const Client& client);

}
