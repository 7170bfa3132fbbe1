#include <plonix/localcopies.h>

#include <plonix/job.h>
#include <plonix/processnames.h>
#include <zelk/calltrace.h>
#include <zelk/filefinder.h>
#include <zelk/filestream.h>
#include <zelk/log.h>

#include "base/idlocks.h"

namespace plonix {

namespace {

/// A directory inside a job's that records the source of each copy, in a file of the same relative
/// path. It is on disk because the copies outlive the program.
constexpr const char* k_SourcesFolder = ".sources";

Guarded<set<UID>>& WatchedJobs()
{
    static auto& jobs = *new Guarded<set<UID>>;
    return jobs;
}

/// Held for a job while one of its files is checked and copied.
IDLocks& CopyLocks()
{
    static auto& locks = *new IDLocks;
    return locks;
}

Path LocalCopiesRoot()
{
    return File::GetTempDir() / "LocalCopies";
}

/// A job and its units share one directory.
UID FolderID(const Job& job)
{
    const UID parent = job.Parent();
    return parent && job.ID() ? parent : job.ID();
}

/// Returns the file that the job's program opens for `source`, without quotes.
Path FindSource(const Job& job, const Path& source)
{
    const Path file = source.Dequote();
    if (file.Empty() || file.IsAbsolute())
        return file;
    // "StartDirectory" can also name a file in the directory.
    const Path start = Path(job.GetParameterOrOption(p_StartDirectory)).Dequote();
    return (File::IsDirectory(start) ? start : start.Branch()) / file;
}

/// Reserves `name` in the job's directory for `content`. Returns false if other content has it.
bool ClaimName(const Path& folder, const Path& name, const String& content)
{
    const Path record = folder / k_SourcesFolder / name;
    if (File::Exists(record)) {
        String owner;
        InFile(record, /*useAltFolders=*/false, -1, /*binaryString=*/true).Get(owner);
        return owner == content;
    }

    record.Branch().MakeDir();
    ReplaceFile(
        record, [&](OutFile& out) { out.Put(content); }, /*binaryString=*/true);
    return true;
}

/// True for the names of what Plonix itself puts into a job's directory.
bool IsReservedName(const String& name)
{
    return name == localcopies::k_FirstWorkMarker || name == k_SourcesFolder
        || !name.ContainsOneNotOf("0123456789");
}

/// Copies with the same file name, except for the first, go into numbered subdirectories. `content`
/// identifies what the copy is made from.
Path PathOfCopy(const Path& folder, const Path& leaf, const String& content)
{
    if (leaf.Empty() || File::IsDotOrDotDot(leaf))
        return folder / leaf;
    if (!IsReservedName(leaf) && ClaimName(folder, leaf, content))
        return folder / leaf;

    for (int number = 2;; ++number) {
        const Path name = Path(std::to_string(number)) / leaf;
        if (ClaimName(folder, name, content))
            return folder / name;
    }
}

void UpdateCopy(const Path& copy, const Path& source)
{
    if (!File::Exists(source)) {
        LogInfo("No file to copy locally: " + source);
    } else if (localcopies::IsUpToDate(copy, source)) {
        LogInfo("Local file already exists: " + copy);
    } else {
        LogInfo("Copying " + source + " to " + copy.Branch());
        copy.Branch().MakeDir();
        File::Copy(source, copy);
    }
}

}

Path Job::GetJobLocalFolder() const
{
    const UID id = FolderID(*this);
    const Path folder = LocalCopiesRoot() / id.ToString();
    if (id && WatchedJobs().Lock()->insert(id).second)
        LogInfo("Watching Job temp folder " + folder + " for finished Job " + id.ToString());

    // Every time: the OS may clean the temporary directory while a long job runs.
    try {
        folder.MakeDir();
    } catch (const FileException&) {
        // Already logged. Whoever writes into the directory gets the error again.
    }
    return folder;
}

Path Job::CopyLocally(Path source) const
{
    _CallEntry here;

    const Path folder = GetJobLocalFolder();
    const Path unquoted = FindSource(*this, source);

    const IDLocks::Hold hold(CopyLocks(), FolderID(*this));
    const Path copy = PathOfCopy(folder, unquoted.Leaf(), unquoted);
    UpdateCopy(copy, unquoted);
    return source.IsQuoted() ? copy.Enquote() : copy;
}

Path localcopies::TranslatedCopy(const Job& job, const Path& source)
{
    _CallEntry here;

    const Path unquoted = FindSource(job, source);
    if (Path::GetAllTranslations().empty() || !File::Exists(unquoted))
        return source;

    const Path folder = job.GetJobLocalFolder();
    const IDLocks::Hold hold(CopyLocks(), FolderID(job));
    // A plain copy of the same source would pass for an up-to-date translation.
    const Path copy = PathOfCopy(folder, unquoted.Leaf(), "translated " + unquoted);
    return Path::TranslateContents(unquoted, copy) == copy ? copy : source;
}

bool localcopies::IsUpToDate(const Path& file, const Path& source)
{
    FileFinder fileEntry, sourceEntry;
    return fileEntry.Find(file) && sourceEntry.Find(source)
        && fileEntry.Modified() >= sourceEntry.Modified();
}

void localcopies::WatchExisting()
{
    FileFinder entry;
    for (bool found = entry.Find(LocalCopiesRoot() / "*"); found; found = entry.Next()) {
        if (UID id; entry.IsDirectory() && id.FromString(entry.Name().Leaf()))
            WatchedJobs().Lock()->insert(id);
    }
}

vector<UID> localcopies::GetJobs()
{
    const auto jobs = WatchedJobs().Lock();
    return {jobs->begin(), jobs->end()};
}

void localcopies::RemoveFolder(const UID& jobID)
{
    _CallEntry here;

    if (!WatchedJobs().Lock()->erase(jobID))
        return;

    const Path folder = LocalCopiesRoot() / jobID.ToString();
    LogInfo("Job {" + jobID.ToString() + "} finished. Removing temp folder: " + folder);
    File::Delete(folder);
}

void localcopies::StopWatching()
{
    WatchedJobs().Lock()->clear();
}

}
