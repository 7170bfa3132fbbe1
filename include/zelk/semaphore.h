#pragma once

#include <memory>

#include <zelk/trigger.h>

namespace zelk {

/// A count of units that threads add and take. Copies share it.
class Semaphore {
public:
    explicit Semaphore(int initial = 0, int maximum = 0x7fffffff);
    Semaphore(const Semaphore&) = default; // also in place of a move, which would leave no units
    Semaphore& operator=(const Semaphore&) = default;

    /// Blocks until it can take one unit.
    bool Wait() const { return Wait(Timeout::Infinite()); }
    /// Returns false, and takes nothing, on timeout.
    [[nodiscard]] bool Wait(Timeout timeout) const;
    /// Adds units and returns how many there were. More than the maximum throws a SyncException
    /// and adds none.
    int Post(int units = 1);

private:
    struct Units;
    std::shared_ptr<Units> m_Units;
};

}
