#include <plonix/localcopies.h>

#include <plonix/job.h>
#include <plonix/processnames.h>
#include <plonix/rendernames.h>
#include <zelk/calltrace.h>
#include <zelk/failure.h>
#include <zelk/filefinder.h>
#include <zelk/filestream.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/regularfile.h>
#include <zelk/tokenizer.h>

#include "base/idlocks.h"

namespace plonix {

namespace {

/// A directory inside a job's that records the source of each copy, in a file of the same relative
/// path. It is on disk because the copies outlive the program.
constexpr const char* k_SourcesFolder = ".sources";

constexpr const char* k_CopiesFolder = "LocalCopies";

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
    return File::GetTempDir() / k_CopiesFolder;
}

/// Contains links to the job's directory, which itself has none: commands can copy it to a share that
/// does not support them.
Path LinksFolder(const UID& job)
{
    return LocalCopiesRoot() / job.ToString() + ".links";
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

/// What a copy is made from.
struct Origin {
    String source;
    String translations; // empty for a plain copy
};

/// Returns the lines of DescribeTranslations without empty roots, which a master forgets when it
/// restarts.
vector<String> ListRoots(const String& translations)
{
    vector<String> lines = StringTokenizer(translations, '\n').GetAll();
    std::erase_if(lines, [](const String& line) { return line.Length() <= 2; }); // such as "2="
    return lines;
}

/// Reserves `name` in the job's directory for copies of the source. Returns false if it belongs to
/// another one. If the translations have changed, the copy becomes older than any source.
bool ClaimName(const Path& folder, const Path& name, const Origin& origin)
{
    const Path record = folder / k_SourcesFolder / name;
    if (File::Exists(record)) {
        Origin owner;
        InFile in(record, /*useAltFolders=*/false, -1, /*binaryString=*/true);
        in.Get(owner.source);
        if (!in.EndOfFile()) // earlier versions have written only the source
            in.Get(owner.translations);
        if (owner.source != origin.source)
            return false;
        if (ListRoots(owner.translations) == ListRoots(origin.translations))
            return true;
        // Renderers read it until the new one replaces it.
        if (!owner.translations.Empty())
            File::SetModified(folder / name, Time());
    }

    record.Branch().MakeDir();
    ReplaceFile(
        record,
        [&](OutFile& out) {
            out.Put(origin.source);
            out.Put(origin.translations);
        },
        /*binaryString=*/true);
    return true;
}

/// True for the names of what Plonix itself puts into a job's directory.
bool IsReservedName(const String& name)
{
    return name == localcopies::k_FirstWorkMarker || name == k_SourcesFolder
        || !name.ContainsOneNotOf("0123456789");
}

/// Copies with the same file name, except for the first, go into numbered subdirectories.
Path PathOfCopy(const Path& folder, const Path& leaf, const Origin& origin)
{
    if (leaf.Empty() || File::IsDotOrDotDot(leaf))
        return folder / leaf;
    if (!IsReservedName(leaf) && ClaimName(folder, leaf, origin))
        return folder / leaf;

    for (int number = 2;; ++number) {
        const Path name = Path(std::to_string(number)) / leaf;
        if (ClaimName(folder, name, origin))
            return folder / name;
    }
}

String DescribeTranslations()
{
    String text;
    for (const Path::Translation& translation : Path::GetAllTranslations()) {
        for (const auto& [platform, root] : translation)
            text += SFormat("%d=", platform) + root + '\n';
        text += '\n';
    }
    return text;
}

/// Returns the link to a copy's directory. Its path ends with that of the source's.
Path LinkToCopy(const Job& job, const Path& source)
{
    const Path folder = source.MakeAbsolute().Branch();
    Path link = LinksFolder(FolderID(job));
    // Otherwise, a scene that counts the parts of its path from the front could get an ordinary name.
    while (link.Nodes() <= folder.Nodes())
        link /= k_CopiesFolder;
    return link / folder.CutRoot();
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
    const Path copy = PathOfCopy(folder, unquoted.Leaf(), {unquoted, /*translations=*/{}});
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
    const Path copy =
        PathOfCopy(folder, unquoted.Leaf(), {"translated " + unquoted, DescribeTranslations()});
    return Path::TranslateContents(unquoted, copy) == copy ? copy : source;
}

Path localcopies::LinkedCopy(const Job& job, const Path& copy, const Path& source)
{
    if (copy == source)
        return copy;

    const Path link = LinkToCopy(job, FindSource(job, source));
    const auto failure = FailureOf([&] { link.Branch().MakeDir(); });
    return !failure && File::CreateLink(link, copy.Branch()) ? link / copy.Leaf() : copy;
}

bool localcopies::IsUpToDate(const Path& file, const Path& source)
{
    const auto found = RegularFile::Find(file), original = RegularFile::FindCurrent(source);
    return found && original && found->IsUpToDate(*original);
}

bool localcopies::Contains(const Path& file)
{
    return file.StartsWith(LocalCopiesRoot() + '/');
}

Path localcopies::FindNamedAfterCopy(const Job& job, const vector<Path>& images)
{
    const Path temp = LocalCopiesRoot().Branch();
    const String user = temp.Leaf(), links = LinksFolder(FolderID(job)).Leaf();
    for (const Path& image : images) {
        if (image.StartsWith(temp + '/'))
            continue;
        // "plonix-1" is also the beginning of "plonix-12".
        const int found = image.ReverseFind(user);
        if (image.Contains(k_CopiesFolder) || image.Contains(links)
            || (found >= 0 && !image.Mid(found + user.Length(), 1).ContainsOneOf("0123456789")))
            return image;
    }

    const Path scene = FindSource(job, job.Get(p_Scene));
    const Path copy = LinkToCopy(job, scene) / scene.Leaf();
    if (!File::Exists(copy))
        return {};

    // An artist can also write to the temporary directory, or have a directory "tmp". So the scene must
    // have asked for this name, and its own path must have another one there.
    vector<Path> nodes, sceneNodes;
    temp.Nodes(nodes);
    scene.Nodes(sceneNodes);
    for (size_t number = 1; number < std::min(nodes.size(), sceneNodes.size()); ++number) {
        if (nodes[number] == sceneNodes[number])
            continue;
        const auto named = std::ranges::find_if(images, [&](const Path& image) {
            return !Contains(image) && ('/' + image).Contains('/' + nodes[number]);
        });
        if (named != images.end() && job.SceneCountsFolders(copy, number))
            return *named;
    }
    return {};
}

void localcopies::WatchExisting()
{
    FileFinder entry;
    for (bool found = entry.Find(LocalCopiesRoot() / "*"); found; found = entry.Next()) {
        if (UID id;
            entry.IsDirectory() && id.FromString(entry.Name().Leaf(/*withExtension=*/false)))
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
    File::Delete(LinksFolder(jobID));
}

void localcopies::StopWatching()
{
    WatchedJobs().Lock()->clear();
}

}
