#pragma once

#include "messenger/transport/settings.h"
#include "messenger/transport/zmqsocket.h"

namespace plonix {

/// The master's receiving socket. Not thread-safe.
class MasterListener : public ListenSocket {
public:
    /// Binds `port` on those of `addresses` that belong to this machine. Throws if it binds none.
    MasterListener(const Paths& addresses, unsigned short port, const String& secretKey);

private:
    [[nodiscard]] bool TryBind(const String& address, unsigned short port);
};

}
