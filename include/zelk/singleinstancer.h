#pragma once

#include <zelk/autohandle.h>
#include <zelk/path.h>

namespace zelk {

/// Prevents a second instance of a program on one machine, using a lock file that holds the owner's
/// process ID. A stale lock file is taken over.
///
/// Not thread-safe.
class SingleInstancer {
public:
    SingleInstancer() = default;
    ~SingleInstancer();
    SingleInstancer(const SingleInstancer&) = delete;
    SingleInstancer& operator=(const SingleInstancer&) = delete;

    /// Logs an error and returns false if another process holds the lock.
    [[nodiscard]] bool Create(const String& lockFile);
    /// Does the same with "<program>.lock" in the machine's directory or, until that exists, in the
    /// temporary one. Also prints the error.
    [[nodiscard]] bool ClaimMachine(const String& program);
    /// Throws an Exception if neither has been called.
    bool Owned() const;
    void Release();

private:
    bool TakeLock();

    Path m_File;
    String m_Refusal; // why Create has returned false
    _AutoHandle m_Lock;
    bool m_Tried = false;
    bool m_Owned = false;
};

}
