#pragma once

#include <plonix/jobnames.h>

/// The names of the parameters, commands and set handlers that ProcessJob::FillProduct adds.
namespace plonix {

// Reported by each unit of work.
inline constexpr const char* p_ElapsedProcessTime = "ElapsedProcessTime";
inline constexpr const char* p_ElapsedRealTime = "ElapsedRealTime";
inline constexpr const char* p_PeakMemoryUsage = "PeakMemoryUsage";
inline constexpr const char* p_OutputLogFile = "OutputLogFile";
inline constexpr const char* p_OutputPeer = "OutputPeer";

// Finding and starting the program.
inline constexpr const char* p_Executable = "Executable";
inline constexpr const char* p_FindExecutableWindowsRoots = "FindExecutableWindowsRoots";
inline constexpr const char* p_FindExecutableLinuxRoots = "FindExecutableLinuxRoots";
inline constexpr const char* p_FindExecutableMacRoots = "FindExecutableMacRoots";
inline constexpr const char* p_FindExecutableWindowsBases = "FindExecutableWindowsBases";
inline constexpr const char* p_FindExecutableLinuxBases = "FindExecutableLinuxBases";
inline constexpr const char* p_FindExecutableMacBases = "FindExecutableMacBases";
inline constexpr const char* p_FindExecutableWindowsBinary = "FindExecutableWindowsBinary";
inline constexpr const char* p_FindExecutableLinuxBinary = "FindExecutableLinuxBinary";
inline constexpr const char* p_FindExecutableMacBinary = "FindExecutableMacBinary";
inline constexpr const char* p_StartDirectory = "StartDirectory";
inline constexpr const char* p_ProcessPriority = "ProcessPriority";
inline constexpr const char* p_LimitMemoryUsage = "LimitMemoryUsage";
inline constexpr const char* p_ShowProcess = "ShowProcess";
inline constexpr const char* p_OutputPath = "OutputPath";

// Detecting errors.
inline constexpr const char* p_DetectErrors = "DetectErrors";
inline constexpr const char* p_ErrorStarts = "ErrorStarts";
inline constexpr const char* p_ErrorIgnores = "ErrorIgnores";
inline constexpr const char* p_ErrorDetectPosition = "ErrorDetectPosition";
inline constexpr const char* p_CheckReturnValue = "CheckReturnValue";
inline constexpr const char* p_ExtendIgnoredErrors = "ExtendIgnoredErrors";
inline constexpr const char* p_ReportIgnoredErrors = "ReportIgnoredErrors";

// Limits.
inline constexpr const char* p_StartupMessage = "StartupMessage";
inline constexpr const char* p_StartupMessageType = "StartupMessageType";
inline constexpr const char* p_StartupMessageTimeout = "StartupMessageTimeout";
inline constexpr const char* p_SuccessMessage = "SuccessMessage";
inline constexpr const char* p_SuccessMessageType = "SuccessMessageType";
inline constexpr const char* p_SuccessMessageTimeout = "SuccessMessageTimeout";
inline constexpr const char* p_MinimumTime = "MinimumTime";
inline constexpr const char* p_IdleTimeout = "IdleTimeout";
inline constexpr const char* p_StartupMemoryJob = "StartupMemoryJob";
inline constexpr const char* p_StartupMemoryEngine = "StartupMemoryEngine";

// Network resources.
inline constexpr const char* p_Resources = "Resources";
inline constexpr const char* p_Username = "Username";
inline constexpr const char* p_Password = "Password";

// Commands.
inline constexpr const char* c_Output = "View Process Output";
inline constexpr const char* c_OutputTrunc = "View Truncated Output";

// Set handlers. They are installed when the library is loaded.
inline constexpr const char* set_NoteAsMemoryUsage = "Format as Memory Usage to Note";
inline constexpr const char* set_ResetErrorDetection = "Reset Proces Error Logging";
inline constexpr const char* set_RebuildErrorLists = "Rebuild Process Error Detection";
inline constexpr const char* set_ResetExtendIgnoredErrors = "Reset Extend Ignore Error Detection";

}
