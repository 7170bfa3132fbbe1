#include "store/database.h"

#include <atomic>
#include <sstream>
#include <thread>

#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/filefinder.h>
#include <zelk/log.h>

#include "store/bytes.h"

namespace plonix {
namespace {

vector<Path> FilesMatching(const Path& pattern)
{
    vector<Path> files;
    FileFinder finder;
    for (bool found = finder.Find(pattern); found; found = finder.Next()) {
        if (!finder.IsDirectory(/*includeDots=*/true))
            files.push_back(finder.Name());
    }
    return files;
}

enum class Original { Remove, Keep };

/// Replaces a file of the same name in `directory`. Logs a failure.
void PutInto(const Path& directory, const Path& file, Original original)
{
    try {
        directory.MakeDir();
        const Path target = directory / file.Leaf();
        // Deleting first also keeps a copy from inheriting the old file's permissions.
        if (File::Exists(file) && File::Exists(target))
            File::Delete(target);

        if (original == Original::Keep)
            File::Copy(file, target);
        else
            File::Move(file, target);
    } catch (const Exception&) {
        LogWarning("Unable to put " + file + " into " + directory);
    }
}

}

UID IDOfFile(const Path& file)
{
    return UID(file.Leaf(/*withExtension=*/false), /*throwOnError=*/false);
}

Database::Database(Path directory, Persistence persistence)
    : m_Directory(std::move(directory)),
      m_Persistence(persistence)
{
}

bool Database::Prepare() const
{
    try {
        m_Directory.MakeDir();
        if (IsUsed()) {
            const Path probe = m_Directory / "write.test";
            ReplaceBytes(probe, "");
            File::Delete(probe);
        }
        return true;
    } catch (const Exception&) {
        return !IsUsed();
    }
}

Path Database::FileOf(const UID& id, const char* extension) const
{
    return m_Directory / (id.ToString() + extension);
}

void Database::LoadInParallel(const String& pattern,
                              const std::function<void(const Path&)>& load) const
{
    _CallEntry here;

    if (!IsUsed())
        return;

    const vector<Path> files = FilesMatching(m_Directory / pattern);
    std::atomic<size_t> next = 0;
    const auto loadRemaining = [&] {
        for (size_t i = next++; i < files.size(); i = next++)
            load(files[i]);
    };

    // Not on the task pool, where the load would hold up the messages of connecting clients.
    const size_t threads = std::min<size_t>(std::thread::hardware_concurrency(), files.size());
    vector<std::jthread> helpers;
    while (helpers.size() + 1 < threads)
        helpers.emplace_back(loadRemaining);
    loadRemaining();
}

void Database::MoveAside(const Path& file) const
{
    if (IsUsed())
        PutInto(InvalidDirectory(), file, Original::Remove);
}

void Database::CopyAside(const Path& file) const
{
    if (IsUsed())
        PutInto(InvalidDirectory(), file, Original::Keep);
}

Stash::Stash(const Database& database, const char* extension)
    : m_Database(database),
      m_Pattern(String("*") + extension),
      m_Journal(database.InvalidDirectory() / (String("stashed") + extension + ".list"))
{
}

void Stash::StashOldData()
{
    _CallEntry here;

    if (!m_Database.IsUsed())
        return;

    const vector<Path> files = FilesMatching(m_Database.Directory() / m_Pattern);
    for (const Path& file : files)
        m_Stashed.insert(file.Leaf());
    WriteJournal();
    for (const Path& file : files)
        m_Database.MoveAside(file);
}

void Stash::CleanOldData(const WasReceived& wasReceived)
{
    _CallEntry here;

    if (!m_Database.IsUsed())
        return;

    Forget();
    for (const Path& file : FilesMatching(m_Database.InvalidDirectory() / m_Pattern)) {
        if (!IsSuperseded(file.Leaf(), wasReceived))
            continue;
        LogDebug("Deleting updated object: " + file);
        File::Delete(file);
    }
}

void Stash::Restore(const WasReceived& wasReceived)
{
    _CallEntry here;

    for (const Path& name : m_Stashed) {
        const Path stashed = m_Database.InvalidDirectory() / name;
        if (File::Exists(stashed) && !IsSuperseded(name, wasReceived))
            PutInto(m_Database.Directory(), stashed, Original::Remove);
    }
    Forget();
}

void Stash::Recover(const WasReceived& wasReceived)
{
    _CallEntry here;

    if (!m_Database.IsUsed() || !File::Exists(m_Journal))
        return;

    LogWarning("A full update was interrupted: restoring the files listed in " + m_Journal);
    try {
        std::istringstream names(ReadBytes(m_Journal));
        for (std::string name; std::getline(names, name);)
            m_Stashed.insert(Path(String(name)).Leaf());
        Restore(wasReceived);
    } catch (const Exception&) {
        LogWarning("Unable to restore the files listed in " + m_Journal);
    }
}

bool Stash::IsSuperseded(const Path& name, const WasReceived& wasReceived) const
{
    // On a full disk an object can have been received without its file having been written.
    return File::Exists(m_Database.Directory() / name) && wasReceived(IDOfFile(name));
}

void Stash::WriteJournal() const
{
    if (m_Stashed.empty())
        return;

    String names;
    for (const Path& name : m_Stashed)
        names += name + "\n";
    try {
        m_Database.InvalidDirectory().MakeDir();
        ReplaceBytes(m_Journal, names.c_str());
    } catch (const Exception&) {
        // Already logged. Only a crash during the update would need the journal.
    }
}

void Stash::Forget()
{
    m_Stashed.clear();
    if (m_Database.IsUsed() && File::Exists(m_Journal))
        File::Delete(m_Journal);
}

}
