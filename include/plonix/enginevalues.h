#pragma once

#include <plonix/enginenames.h>
#include <plonix/plonixobject.h>

namespace plonix {

// Both lists are sorted, which is the order of the exported forms.

/// The values that engines inherit from the default engine.
inline constexpr const char* k_EngineSettings[] = {p_DisableProducts,
                                                   p_Enabled,
                                                   p_FinishedJobEvt,
                                                   p_FirstWorkEvt,
                                                   p_ForceCores,
                                                   p_IdleSleepTime,
                                                   p_MinSleepTime,
                                                   p_Note,
                                                   p_Pools,
                                                   p_Priority,
                                                   p_Restricted,
                                                   p_RestrictedCores,
                                                   p_RestrictedDays,
                                                   p_RestrictedTimes,
                                                   p_UseCores,
                                                   p_UseGPUs,
                                                   p_WorkAssignedEvt,
                                                   p_WorkFinishedEvt,
                                                   p_WorkFinishedSuccessfulEvt,
                                                   p_WorkFinishedUnsuccessfulEvt,
                                                   p_WorkParameterChangedEvt,
                                                   p_WorkPostExecuteEvt,
                                                   p_WorkPostExecuteSuccessfulEvt,
                                                   p_WorkPostExecuteUnsuccessfulEvt,
                                                   p_WorkStartedEvt};

/// The values that describe one machine.
inline constexpr const char* k_EngineFacts[] = {
    "Broadcast",   p_GPUs,       p_Hardware, p_HistoryLog, p_Hostname, p_InfoPeer, p_LastIP,
    p_MAC,         "MACAddress", p_MaxCores, p_Name,       p_OS,       p_Platform, p_RAM,
    p_ReleaseDate, p_StartTime,  p_Status,   p_User,       p_Version};

}
