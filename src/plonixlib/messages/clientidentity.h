#pragma once

#include <zelk/uid.h>

// How this program identifies itself in its messages. `Messenger` publishes these.
namespace plonix {
using namespace zelk;

/// Random until it is set.
UID OwnClientID();
/// One of the codes of ClientConnectMsg.
int OwnClientType();
void SetOwnClientInfo(const UID& id, int type);

}
