#pragma once

#include <zelk/autohandle.h>
#include <zelk/path.h>

namespace zelk {

/// Keeps a program from running twice on a machine, by a lock file that names the owner's process.
/// The file of a dead owner is taken over.
class SingleInstancer {
public:
    SingleInstancer() = default;
    ~SingleInstancer();
    SingleInstancer(const SingleInstancer&) = delete;
    SingleInstancer& operator=(const SingleInstancer&) = delete;

    /// False when another program holds the lock; that is also logged.
    [[nodiscard]] bool Create(const String& lockFile);
    /// Throws an Exception before Create.
    bool Owned() const;
    void Release();

private:
    bool TakeLock();

    Path m_File;
    _AutoHandle m_Lock;
    bool m_Tried = false;
    bool m_Owned = false;
};

}
