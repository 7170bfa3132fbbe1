#pragma once

#include <plonix/communicationoptions.h>
#include <plonix/plonixapp.h>
#include <zelk/timeout.h>

namespace plonix {

/// Converts an option's value. A negative number or NaN gives zero, and no result overflows a clock.
inline std::chrono::nanoseconds FromSeconds(float seconds)
{
    return Timeout(seconds > 0 ? seconds : 0).Duration();
}

/// Reads a duration from the section "Communication" of the options.
inline std::chrono::nanoseconds CommunicationSeconds(const char* key, float otherwise)
{
    return FromSeconds(PlonixApp::GetOptions().GetValue(o_Communication, key, otherwise));
}

}
