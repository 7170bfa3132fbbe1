#include "store/database.h"

#include <atomic>
#include <thread>

#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/filefinder.h>
#include <zelk/log.h>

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

Stash::Stash(const Database& database, vector<String> patterns)
    : m_Database(database),
      m_Patterns(std::move(patterns))
{
}

void Stash::StashOldData()
{
    _CallEntry here;

    if (!m_Database.IsUsed())
        return;

    for (const String& pattern : m_Patterns) {
        for (const Path& file : FilesMatching(m_Database.Directory() / pattern)) {
            m_Database.MoveAside(file);
            m_Stashed.insert(file.Leaf());
        }
    }
}

void Stash::CleanOldData(const WasReceived& wasReceived)
{
    _CallEntry here;

    m_Stashed.clear();
    if (!m_Database.IsUsed())
        return;

    for (const String& pattern : m_Patterns) {
        for (const Path& file : FilesMatching(m_Database.InvalidDirectory() / pattern)) {
            if (!IsSuperseded(file.Leaf(), wasReceived))
                continue;
            LogDebug("Deleting updated object: " + file);
            File::Delete(file);
        }
    }
}

void Stash::Restore(const WasReceived& wasReceived)
{
    _CallEntry here;

    for (const Path& name : std::exchange(m_Stashed, {})) {
        if (!IsSuperseded(name, wasReceived))
            PutInto(m_Database.Directory(), m_Database.InvalidDirectory() / name, Original::Remove);
    }
}

bool Stash::IsSuperseded(const Path& name, const WasReceived& wasReceived) const
{
    // On a full disk an object can have been received without its file having been written.
    return wasReceived(IDOfFile(name)) && File::Exists(m_Database.Directory() / name);
}

}
