#pragma once

/// The names of the job values and product options that distributors use.
namespace plonix {

// Sequences.
inline constexpr const char* p_ActualPacketSize = "ActualPacketSize";
inline constexpr const char* p_CustomRange = "CustomRange";
inline constexpr const char* p_CustomRangeCount = "CustomRangeCount";
inline constexpr const char* p_DistributeDefault = "DistributeDefault";
inline constexpr const char* p_DistributeMode = "DistributeMode";
inline constexpr const char* p_NthFrame = "NthFrame";
inline constexpr const char* p_PacketSize = "PacketSize";
inline constexpr const char* p_PadChildName = "PadChildName";
inline constexpr const char* p_Range = "Range";
inline constexpr const char* p_RangeCount = "RangeCount";
inline constexpr const char* p_RenumberBy = "RenumberBy";
inline constexpr const char* p_RenumberStart = "RenumberStart";
inline constexpr const char* p_SequenceBy = "SequenceBy";
inline constexpr const char* p_SubRange = "SubRange";
inline constexpr const char* p_UserRange = "UserRange";
inline constexpr const char* p_UserRangeCount = "UserRangeCount";

// Slices.
inline constexpr const char* p_Overlap = "Overlap";
inline constexpr const char* p_Slice = "Slice";
inline constexpr const char* p_Slices = "Slices";

// Jobs that run once on each engine. Both are set to the ID of an engine.
inline constexpr const char* p_EngineRemoved = "EngineRemoved";
inline constexpr const char* p_EngineUpdated = "EngineUpdated";

// Repeated renders that are merged.
inline constexpr const char* p_ClientL = "ClientL";
inline constexpr const char* p_ClientR = "ClientR";
inline constexpr const char* p_FileL = "OutputL";
inline constexpr const char* p_FileR = "OutputR";
inline constexpr const char* p_Frame = "Frame";
inline constexpr const char* p_LogMergeStatus = "LogMergeStatus";
inline constexpr const char* p_MaxSeed = "MaxSeed";
inline constexpr const char* p_MergeLog = "RM::LOG";
inline constexpr const char* p_Mode = "Mode";
inline constexpr const char* p_NextSeed = "NextSeed";
inline constexpr const char* p_Repeat = "Repeat";
inline constexpr const char* p_Seed = "Seed";
inline constexpr const char* p_SeedInc = "SeedInc";
inline constexpr const char* p_SharedOutput = "RM::SO";
inline constexpr const char* p_WorkType = "WorkType";

}
