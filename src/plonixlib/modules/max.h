#pragma once

#include <plonix/job.h>

/// What the files of the 3ds Max module share.
namespace plonix::maxmodule {

inline constexpr const char* p_CopyLocally = "CopyLocally";
inline constexpr const char* p_LocalPathFile = "LocalPathFile";

std::shared_ptr<Job> CreateSequenceJob(const UID& type);
std::shared_ptr<Job> CreateSingleJob(const UID& type);

/// Names the job after its scene, and runs 3ds Max to learn the scene's frames. Blocks meanwhile.
void AutoDetect(const UID& type, const String& changed, OptionMap& values);

/// Writes "Paths.mxp" beside the local copy of the job's scene, so that the copy finds the bitmaps
/// below the original's directory. Returns the path file to render with: the job's own on failure.
Path MakeLocalPathFile(const Job& job);

}
