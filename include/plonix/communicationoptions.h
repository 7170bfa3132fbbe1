#pragma once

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

}
