#pragma once

// The names of an engine's values. Jobs use some of them too.
namespace plonix {

// Settings
inline constexpr const char* p_DisableProducts = "DisableProducts";
inline constexpr const char* p_Enabled = "Enabled";
inline constexpr const char* p_ForceCores = "ForceCores";
inline constexpr const char* p_IdleSleepTime = "IdleSleepTime";
inline constexpr const char* p_MinSleepTime = "MinSleepTime";
inline constexpr const char* p_Pools = "Pools";
inline constexpr const char* p_Priority = "Priority";
inline constexpr const char* p_Restricted = "Restricted";
inline constexpr const char* p_RestrictedCores = "RestrictedCores";
inline constexpr const char* p_RestrictedDays = "RestrictedDays";
inline constexpr const char* p_RestrictedTimes = "RestrictedTimes";
inline constexpr const char* p_UseCores = "UseCores";
inline constexpr const char* p_UseGPUs = "UseGPUs";

// Settings that hold an event command
inline constexpr const char* p_FinishedJobEvt = "FinishedJobEvt";
inline constexpr const char* p_FirstWorkEvt = "FirstWorkEvt";
inline constexpr const char* p_WorkAssignedEvt = "WorkAssignedEvt";
inline constexpr const char* p_WorkFinishedEvt = "WorkFinishedEvt";
inline constexpr const char* p_WorkFinishedSuccessfulEvt = "WorkFinishedSuccessfulEvt";
inline constexpr const char* p_WorkFinishedUnsuccessfulEvt = "WorkFinishedUnsuccessfulEvt";
inline constexpr const char* p_WorkParameterChangedEvt = "WorkParameterChangedEvt";
inline constexpr const char* p_WorkPostExecuteEvt = "WorkPostExecuteEvt";
inline constexpr const char* p_WorkPostExecuteSuccessfulEvt = "WorkPostExecuteSuccessfulEvt";
inline constexpr const char* p_WorkPostExecuteUnsuccessfulEvt = "WorkPostExecuteUnsuccessfulEvt";
inline constexpr const char* p_WorkStartedEvt = "WorkStartedEvt";

// Machine facts
inline constexpr const char* p_GPUs = "GPUs";
inline constexpr const char* p_Hardware = "Hardware";
inline constexpr const char* p_HistoryLog = "HistoryLog";
inline constexpr const char* p_Hostname = "Hostname";
inline constexpr const char* p_InfoPeer = "InfoPeer";
inline constexpr const char* p_LastIP = "LastIP";
inline constexpr const char* p_MAC = "MAC";
inline constexpr const char* p_MaxCores = "MaxCores";
inline constexpr const char* p_OS = "OS";
inline constexpr const char* p_Platform = "Platform";
inline constexpr const char* p_RAM = "RAM";
inline constexpr const char* p_ReleaseDate = "ReleaseDate";
inline constexpr const char* p_StartTime = "StartTime";
inline constexpr const char* p_Status = "Status";
inline constexpr const char* p_User = "User";
inline constexpr const char* p_Version = "Version";

// The master's list of an engine's free GPU devices
inline constexpr const char* p_ReadyGPUs = "ReadyGPUs";

}
