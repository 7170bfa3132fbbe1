#pragma once

#include <memory>
#include <string>
#include <string_view>

#include <zelk/path.h>

// The formats of a job's file and of its archive. Every function throws on failure.
namespace plonix {

using namespace zelk;

class Job;

inline constexpr const char* k_JobExtension = ".job";
inline constexpr const char* k_HistoryExtension = ".history";
inline constexpr const char* k_ArchiveExtension = ".zjob";

/// The contents of a job's file.
std::string PackJob(const Job& job);
/// `file` must be named after the job, whose product must be installed.
std::shared_ptr<Job> UnpackJob(std::string_view bytes, const Path& file);

/// A file that holds a secret is readable only by its owner.
void WriteJobFile(const Path& file, const Job& job);
std::shared_ptr<Job> ReadJobFile(const Path& file);

struct ArchivedJob {
    std::shared_ptr<Job> job;
    std::string history; ///< The contents of its history file.
};

/// Returns the archive's size in bytes.
uint64 WriteJobArchive(const Path& archive, const Job& job, const std::string& history);
/// Reads only the two entries that have the archive's own name.
ArchivedJob ReadJobArchive(const Path& archive);

}
