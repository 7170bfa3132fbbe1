#pragma once

#include <sys/types.h>

#include <optional>

#include <zelk/path.h>
#include <zelk/pipe.h>

namespace zelk {

/// Renames a file or directory unless `to` exists. Returns false and sets errno on failure.
bool RenameNoReplace(const String& from, const String& to);

/// A hidden temporary file that atomically replaces a target in the same directory.
///
/// The destructor deletes it unless it was committed. If the process is killed, the next
/// Replacement for the same target deletes it. All functions return false and set errno on failure.
///
/// Not thread-safe.
class Replacement {
public:
    Replacement() = default;
    ~Replacement();
    Replacement(const Replacement&) = delete;
    Replacement& operator=(const Replacement&) = delete;

    /// Creates the temporary file. An existing `file` must be writable and passes on its owner and
    /// permissions; a new one gets `defaultMode` less the umask. `exactMode` overrides both.
    bool Begin(const Path& file, mode_t defaultMode, std::optional<mode_t> exactMode = {});
    const _AutoHandle& Descriptor() const { return m_File; }
    /// Renames the file, which the caller must have synced, and syncs the directory.
    bool Commit(bool mayReplace = true);

private:
    bool Create(mode_t mode);

    String m_Target;
    String m_Name; // empty after Commit
    _AutoHandle m_File;
};

}
