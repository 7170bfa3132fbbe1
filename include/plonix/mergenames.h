#pragma once

/// The names, commands and statuses of jobs whose renders are merged.
namespace plonix {

inline constexpr const char* p_MergeExecutable = "MergeExecutable";
inline constexpr const char* p_ImageOutput = "ImageOutput";
inline constexpr const char* p_Output = "Output";
/// What replaces settings of an Indigo scene. Its files are images that the renderer writes.
inline constexpr const char* p_IndigoOverrides = "Settings";

// Computed on the engine: the files that a unit writes and merges.
inline constexpr const char* p_RealOutput = "RealOutput";
inline constexpr const char* p_RealFileL = "RealFileL";
inline constexpr const char* p_RealFileR = "RealFileR";

// Commands.
inline constexpr const char* c_StopAllAndMerge = "Stop All Work and Merge";
inline constexpr const char* c_StopAndMerge = "Stop and Merge";

}

namespace plonix::RepeatMerge {

/// The statuses that these jobs add.
enum StatusCode : int {
    k_Merging = 0x10001, ///< Gets no more renders, and ends once its images are merged.
    k_Stopped = 0x10002, ///< Stopped early with a usable image; counts as finished.
};

}
