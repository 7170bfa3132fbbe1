#pragma once

#include <atomic>
#include <concepts>

#include <zelk/guarded.h>

#include "host.h"

namespace plonix {

/// The set of mirror masters, and the stream of changes that a primary sends to them.
///
/// Thread-safe. The mirror lock may be taken under any object lock; messages are queued under it.
class Masters {
public:
    explicit Masters(Host& host);

    /// Relays a change, which must already have been made, to the mirrors. Call it under the changed
    /// object's lock. The message is packed at once. A mirror has no mirrors, so it relays nothing.
    void Update(const std::shared_ptr<Message>& change);

    /// Creates the message only if a mirror is connected.
    void Update(std::invocable auto create)
    {
        if (HasMirrors())
            Update(create());
    }

    /// Sends a message as it is, even while a full update holds the stream back.
    void Broadcast(const std::shared_ptr<Message>& message);

    bool HasMirrors() const { return m_HasMirrors; }

private:
    Host& m_Host;
    std::atomic<bool> m_HasMirrors = false;
};

}
