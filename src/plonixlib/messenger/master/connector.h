#pragma once

#include "messenger/master/clienthub.h"

namespace plonix {

/// Resolves the host that a new client listens on, on the task pool, and then admits it. Ignores an
/// invalid request with a warning.
void QueueConnect(ClientHub& hub, const ClientHub::Client& client, TimePoint received);

}
