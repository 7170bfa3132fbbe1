#pragma once

#include "base/host.h"

// The engines and the pools in a mirror's full update.
namespace plonix {

struct Farm;

void SendEnginesToMirror(Farm& farm, const Client& mirror);
void SendPoolsToMirror(Farm& farm, const Client& mirror);

}
