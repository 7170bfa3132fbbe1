#pragma once

#include <sys/types.h>

#include <optional>

#include <zelk/path.h>
#include <zelk/pipe.h>

namespace zelk {

/// Renames a file or folder unless there is something of the new name. False, with errno, when that
/// can't be done.
bool RenameNoReplace(const String& from, const String& to);

/// A new file that takes another's place when it is complete.
///
/// Until then it lies beside the other under a hidden name. It goes when it isn't put in place; what
/// is left of one whose program was killed, the next one for the same file removes. All functions
/// return false, with errno, when the system refuses.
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
    bool Commit(bool mayReplace = true);

private:
    bool Create(mode_t mode);

    String m_Target;
    String m_Name; // empty once it is in place
    _AutoHandle m_File;
};

}
