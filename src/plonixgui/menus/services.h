#pragma once

namespace plonix {

// Commands for the programs of this machine that can run as services of systemd. They return at once,
// and tell the user later if they fail.

void InstallService(int id);
void StartService(int id);
void StopService(int id);
void RemoveService(int id);

}
