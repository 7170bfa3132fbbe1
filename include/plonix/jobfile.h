#pragma once

#include <memory>

#include <zelk/inifile.h>

namespace plonix {

using namespace zelk;

class Job;

/// A list of jobs and the ini file that stores them, one section per job, named by its ID. Such files
/// usually have the extension "pj".
///
/// Not thread-safe. A copy shares the job objects with its source.
class JobFile : public IniFile, public list<std::shared_ptr<Job>> {
public:
    JobFile() = default;
    /// With `readNow`, calls ReadJobs.
    explicit JobFile(const Path& path, bool readNow = true, bool keepIDs = true);

    /// Adds the file's jobs to the list: those without dependencies at the front, and each of the
    /// others behind those that it waits for. Unless `keepIDs`, each job gets a new ID and the
    /// dependencies among them follow.
    ///
    /// Throws a FileException if a job's product is not installed; the jobs read so far stay listed.
    void ReadJobs(bool keepIDs);
    void ReadJobs(const Path& path, bool keepIDs);

    /// Writes the listed jobs, and any other sections that were read earlier. A file that holds a
    /// secret is readable only by its owner.
    void SaveJobs();
    void SaveJobs(const Path& path);

    /// Converts values whose meaning has changed since the given program version.
    void ConformFromVersion(unsigned int version);

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

private:
    void ExtractJobs(bool keepIDs);
    /// Creates a job from the current section.
    std::shared_ptr<Job> ExtractJob(const UID& id);
    bool HoldsSecret() const;
};

/// Returns what a job stores for a value that somebody has written. Replaces the names that the client
/// shows, such as those of choices and pools, by their values.
///
/// Throws an Exception that names the parameter and the value if the farm would ignore the value.
String ReadJobValue(const Job& job, const String& name, const String& text,
                    const map<UID, String>& pools);

/// Reads jobs that will be submitted, and calls ReadJobValue for their values. Makes the paths of scenes
/// and images absolute if they are relative to the directory of the file. Gives each job a new ID, and
/// lets them wait for each other under these IDs. Keeps the order of the file, but puts each job behind
/// those that it waits for. Converts Latin-1 to UTF-8, unless the disk has names in Latin-1.
///
/// Throws if the file contains no jobs, or if one of them would be lost. Also throws if a value cannot
/// be read, or if a job would not wait for what its "WaitForJobID" names, unless the caller takes the
/// reasons in `unreadable`.
list<std::shared_ptr<Job>> ReadNewJobs(const Path& path, const map<UID, String>& pools,
                                       vector<String>* unreadable = nullptr);

}
