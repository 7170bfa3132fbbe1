#pragma once

namespace plonix {

class Engine;

/// Does the same as Engine::SendMagicPacket. Returns false if this machine could not send a packet to
/// any network, or not start the command.
[[nodiscard]] bool TryToWake(const Engine& engine);

}
