#pragma once

#include <functional>

#include <zelk/path.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

/// Returns the ID that a file is named after, or the null ID.
UID IDOfFile(const Path& file);

/// The directory that holds the master's files, and its subdirectory "invalid" for files that are
/// damaged or superseded.
///
/// Immutable, and therefore thread-safe. Without persistence the operations on files do nothing.
class Database {
public:
    enum class Persistence { Off, On };

    Database(Path directory, Persistence persistence);

    const Path& Directory() const { return m_Directory; }
    /// Creates the directory. Returns false if files that should persist cannot be created in it.
    [[nodiscard]] bool Prepare() const;
    /// False in a master that neither loads nor saves.
    bool IsUsed() const { return m_Persistence == Persistence::On; }
    /// `extension` includes the dot.
    Path FileOf(const UID& id, const char* extension) const;
    Path InvalidDirectory() const { return m_Directory / "invalid"; }

    /// Calls `load` for each file that matches the pattern, on several threads, and returns when all
    /// calls have. `load` handles its own errors.
    void LoadInParallel(const String& pattern, const std::function<void(const Path&)>& load) const;

    /// Both replace an older file of the same name in "invalid". A failure is only logged.
    void MoveAside(const Path& file) const;
    void CopyAside(const Path& file) const;

private:
    Path m_Directory;
    Persistence m_Persistence;
};

/// The files of one collection that a mirror sets aside during a full update, so that it can fall
/// back on them if the primary dies before the update is complete.
///
/// Not thread-safe: only the main thread handles a primary's messages.
class Stash {
public:
    using WasReceived = std::function<bool(const UID&)>;

    /// `extension` includes the dot.
    Stash(const Database& database, const char* extension);

    /// Moves the files with the extension into "invalid".
    void StashOldData();
    /// Deletes the stashed files of the objects that were received again. Their new files must have
    /// been written.
    void CleanOldData(const WasReceived& wasReceived);
    /// Moves back what an unfinished update stashed, except for objects that were received again.
    void Restore(const WasReceived& wasReceived);
    /// Does the same for an update during which the program was killed. Call it before loading or
    /// stashing. `wasReceived` is asked only about objects that have a new file.
    void Recover(const WasReceived& wasReceived = [](const UID&) { return true; });

private:
    bool IsSuperseded(const Path& name, const WasReceived& wasReceived) const;
    void WriteJournal() const;
    void Forget();

    const Database& m_Database;
    const String m_Pattern;
    const Path m_Journal; // lists m_Stashed while an update is in progress
    set<Path> m_Stashed; // the names of the files that the update in progress has moved
};

/// What the master's role logic does with each collection that has files.
class Store {
public:
    virtual ~Store() = default;

    /// Reads the collection's files, on becoming the primary. A damaged file costs only its object.
    virtual void Load() = 0;
    /// Writes every change made so far, and logs what fails. Returns false if something has failed.
    virtual bool Flush() = 0;
    /// Forgets the data, but not the files. Flush first.
    virtual void Clear() = 0;

    // A mirror's full update. All three run on the main thread.

    /// Discards queued saves, stashes the files and forgets the data.
    virtual void BeginFullUpdate() {}
    virtual void EndFullUpdate() {}
    /// Mirror mode has ended between the two calls above.
    virtual void AbandonFullUpdate() {}
};

}
