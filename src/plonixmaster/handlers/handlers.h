#pragma once

#include <memory>

#include "base/host.h"

namespace plonix {

struct Farm;

/// Fills the farm's message handlers, and connects its handlers of events.
void InstallHandlers(Farm& farm);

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
void InstallSettingHandlers(Farm& farm);
void InstallStopHandlers(Farm& farm);
void InstallWatchHandlers(Farm& farm);
void InstallWorkHandlers(Farm& farm);

// The same for the files in mirror/.

void InstallEngineUpdateHandlers(Farm& farm);
void InstallJoinHandlers(Farm& farm);
void InstallJobUpdateHandlers(Farm& farm);
void InstallWorkUpdateHandlers(Farm& farm);

// What a full update sends to a mirror, and other answers that several handlers give.

/// What accompanies a job or an engine.
struct Details {
    bool options = false; // engines only
    bool work = false;
    bool history = false;
};

/// Both queue the object's current state under its lock. A mirror gets jobs in the forms for masters.
void SendJobTo(Farm& farm, const UID& job, const Client& client, Details details = {});
void SendEngineTo(Farm& farm, const UID& engine, const Client& client, Details details = {});

void SendDefaultEngine(Farm& farm, const Client& client);
/// Sends the default engine's options for each product that has any.
void SendProductDefaults(Farm& farm, const Client& client);

/// Builds the master's introduction anew, after a change of its "Setup" options, and sends it to
/// every client.
void AnnounceMasterInfo(Farm& farm);

}
