#pragma once

#include <chrono>

#include <zelk/timeout.h>

/// The keys and defaults of the options that concern the connection to the master. Times are in
/// seconds.
namespace plonix {

inline constexpr const char* o_Communication = "Communication";

inline constexpr const char* o_Master = "Master";
inline constexpr const char* o_MasterPort = "MasterPort";
inline constexpr const char* o_ClientInterface = "ClientInterface";

inline constexpr const char* o_ClientConnectTimeout = "ClientConnectTimeout";
inline constexpr float o_ClientConnectTimeoutDefault = 5;
inline constexpr const char* o_LocateMasterTimeout = "LocateMasterTimeout";
inline constexpr float o_LocateMasterTimeoutDefault = 1;
inline constexpr const char* o_ShutdownTimeout = "ShutdownTimeout";
inline constexpr float o_ShutdownTimeoutDefault = 5;

// Only masters read these.

inline constexpr const char* o_CheckForLostClients = "CheckForLostClients";
inline constexpr float o_CheckForLostClientsDefault = 7.5;
inline constexpr const char* o_BecomeMasterTimeout = "BecomeMasterTimeout";
inline constexpr float o_BecomeMasterTimeoutDefault = 5;

/// The shortest time that "-LostClient" accepts.
inline constexpr std::chrono::seconds k_MinLostClientTimeout{20};

/// Converts a configured number of seconds. Negative numbers and NaN count as zero, and no result
/// overflows a clock.
inline std::chrono::nanoseconds FromSeconds(float seconds)
{
    return zelk::Timeout(seconds > 0 ? seconds : 0).Duration();
}

/// Reads a duration from the section "Communication" of the program's options.
std::chrono::nanoseconds CommunicationTime(const char* key, float standard);

}
