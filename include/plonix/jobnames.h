#pragma once

#include <plonix/enginenames.h>

/// The names of job values. Those that engines have too, such as `p_Status`, are in enginenames.h.
namespace plonix {

// Standard job parameters.
inline constexpr const char* p_CPUs = "CPUs";
inline constexpr const char* p_Created = "Created";
inline constexpr const char* p_Creator = "Creator";
inline constexpr const char* p_DispatchCPUs = "DispatchCPUs";
inline constexpr const char* p_ExcludeEngines = "ExcludeEngines";
inline constexpr const char* p_FailureLimit = "FailureLimit";
inline constexpr const char* p_FinishDisposition = "FinishDisposition";
inline constexpr const char* p_FinishedTime = "FinishedTime";
inline constexpr const char* p_IncludeEngines = "IncludeEngines";
inline constexpr const char* p_OvertimeKill = "OvertimeKill";
inline constexpr const char* p_PercentDone = "PercentDone";
inline constexpr const char* p_Pool = "Pool";
inline constexpr const char* p_PriorityBoost = "PriorityBoost";
inline constexpr const char* p_ProductID = "ProductID";
inline constexpr const char* p_StaggerCount = "StaggerCount";
inline constexpr const char* p_StaggerMode = "StaggerMode";
inline constexpr const char* p_StaggerStart = "StaggerStart";
inline constexpr const char* p_StartAfter = "StartAfter";
inline constexpr const char* p_Type = "Type";
inline constexpr const char* p_TypeString = "TypeString";
inline constexpr const char* p_UsageLimit = "UsageLimit";
inline constexpr const char* p_WaitForJobID = "WaitForJobID";
inline constexpr const char* p_WaitForWholeJob = "WaitForWholeJob";
inline constexpr const char* p_WorkEngine = "WorkEngine";
inline constexpr const char* p_WorkEngineAddress = "WorkEngineAddress";
inline constexpr const char* p_WorkEngineName = "WorkEngineName";

// Values that a job or its distributor computes.
inline constexpr const char* p_JobHasBegun = "JobHasBegun";
inline constexpr const char* p_JobIsDeleted = "JobIsDeleted";
inline constexpr const char* p_JobIsPaused = "JobIsPaused";
inline constexpr const char* p_JobLocalFolder = "JobLocalFolder";
inline constexpr const char* p_JobSummary = "JobSummary";
inline constexpr const char* p_ParentName = "ParentName";
inline constexpr const char* p_StatusAsString = "StatusAsString";
inline constexpr const char* p_WorkFinished = "WorkFinished";

// Parameters of jobs that run a program.
inline constexpr const char* p_EnvironmentOverrides = "EnvironmentOverrides";
inline constexpr const char* p_LastError = "LastError";

// Event commands.
inline constexpr const char* p_DeleteJobEvt = "DeleteJobEvt";
inline constexpr const char* p_EngineCleanupEvt = "EngineCleanupEvt";
inline constexpr const char* p_JobAssignWorkEvt = "JobAssignWorkEvt";
inline constexpr const char* p_JobFinishedEvt = "JobFinishedEvt";
inline constexpr const char* p_JobFirstStartedEvt = "JobFirstStartedEvt";

}
