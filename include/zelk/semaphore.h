#pragma once

#include <memory>

#include <zelk/trigger.h>

namespace zelk {

/// A counting semaphore. Copies refer to the same counter.
///
/// Thread-safe.
class Semaphore {
public:
    explicit Semaphore(int initial = 0, int maximum = 0x7fffffff);
    Semaphore(const Semaphore&) = default; // also used for moves, so m_Units is never null
    Semaphore& operator=(const Semaphore&) = default;

    /// Blocks until it can take one unit.
    bool Wait() const { return Wait(Timeout::Infinite()); }
    /// Returns false, and takes nothing, on timeout.
    [[nodiscard]] bool Wait(Timeout timeout) const;
    /// Adds units and returns the previous count. Throws a SyncException, and adds nothing, if the
    /// count would exceed the maximum.
    int Post(int units = 1);

private:
    struct Units;
    std::shared_ptr<Units> m_Units;
};

}
