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

    /// Takes one unit. False after `seconds` without one; a negative time waits without limit.
    bool Wait(float seconds = -1) const;
    /// Adds units and returns how many there were. More than the maximum throws a SyncException
    /// and adds none.
    int Post(int units = 1);

private:
    struct Units;
    std::shared_ptr<Units> m_Units;
};

}
