#pragma once

#include <plonix/locatemaster.h>

namespace plonix {

/// The machine IDs of the last ten masters that this one mirrored, newest first. They are kept in
/// the options, and decide which of two primaries resigns.
namespace RecentlyMirrored {

/// Thread-safe.
vector<UID> Get();
/// Only for the main thread.
void Add(const UID& primary);

}

/// Two primaries that apply this to each other get opposite results. Logs the reason.
bool ThisMasterShouldResign(const MasterAvailableMsg& own, const MasterAvailableMsg& other);

}
