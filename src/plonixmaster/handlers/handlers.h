#pragma once

#include <memory>

#include "base/host.h"

namespace plonix {

struct Farm;

// Each of these installs the handlers of the source file with the same subject.

void InstallArchiveHandlers(Farm& farm);
void InstallConnectionHandlers(Farm& farm);
void InstallDefaultEngineHandlers(Farm& farm);
void InstallDispatchHandlers(Farm& farm);
void InstallEngineHandlers(Farm& farm);
void InstallInfoHandlers(Farm& farm);
void InstallJobHandlers(Farm& farm);
void InstallMachineHandlers(Farm& farm);
void InstallPoolHandlers(Farm& farm);
void InstallRequestHandlers(Farm& farm);
void InstallStopHandlers(Farm& farm);
void InstallWatchHandlers(Farm& farm);
void InstallWorkHandlers(Farm& farm);

// The answers that a full update sends to a mirror too.

void SendDefaultEngine(Farm& farm, const Client& client);
/// Sends the default engine's options for each product that has any.
void SendProductDefaults(Farm& farm, const Client& client);

}
