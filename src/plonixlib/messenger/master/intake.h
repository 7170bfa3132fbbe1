#pragma once

#include "messenger/master/clienthub.h"
#include "messenger/transport/receivedframe.h"

/// Turns what the master's thread receives into tasks that are keyed by the client's ID. `hub` must
/// outlive the tasks.
namespace plonix::Intake {

/// Records the contact and echoes a keep-alive at once, so that a busy master loses no clients.
void Receive(ClientHub& hub, const FramePtr& frame, TimePoint now);

/// Delivers a ClientDisconnectMsg for each client that was last heard from before `cutoff`.
void ReportLostClients(ClientHub& hub, TimePoint cutoff);

/// Does the same for each client, except workers and mirrors, for which at least `maxBacklog`
/// messages are waiting. It reads too slowly to ever catch up, and they would fill the memory.
void ReportSlowClients(ClientHub& hub, size_t maxBacklog);

/// Waits until the messages received so far have been handled. Returns false on timeout.
bool WaitUntilHandled(ClientHub& hub, TimePoint deadline);

}
