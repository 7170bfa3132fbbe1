#pragma once

#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

/// The statuses that the user has chosen for stopped units of work.
int GetStopAndRequeueStatus();
int GetStopPermanentlyStatus();

/// Asks the master to stop each unit. The reason, which the unit's history shows, begins with the
/// user's name.
void StopWork(const vector<UID>& units, int status, const String& reason);

}
