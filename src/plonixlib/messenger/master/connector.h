#pragma once

#include "messenger/master/clienthub.h"

namespace plonix {

/// Resolves the host that a new client listens on, on the task pool, and then admits it. Ignores an
/// invalid request with a warning. `sender` is the address that the request came from.
void QueueConnect(ClientHub& hub, const ClientHub::Client& client, unsigned int sender,
                  TimePoint received);

}
