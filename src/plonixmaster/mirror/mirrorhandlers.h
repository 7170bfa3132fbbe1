#pragma once

namespace plonix {

struct Farm;

// Each of these installs the handlers of the source file with the same subject.

void InstallEngineUpdateHandlers(Farm& farm);
void InstallJobUpdateHandlers(Farm& farm);
void InstallJoinHandlers(Farm& farm);
void InstallWorkUpdateHandlers(Farm& farm);

}
