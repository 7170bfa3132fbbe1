#pragma once

#include <array>
#include <chrono>

#include <zelk/path.h>

namespace plonix {
using namespace zelk;

class EngineRecord;

/// Disables the engine when a disk that its work writes to is nearly full. Not thread-safe.
class DiskSpaceCheck {
public:
    using Clock = std::chrono::steady_clock;

    /// Successive checks alternate between the two directories.
    DiskSpaceCheck(EngineRecord& engine, const std::array<Path, 2>& directories)
        : m_Engine(engine),
          m_Directories(directories)
    {
    }

    /// Checks one directory if the interval has passed and the master has enabled the engine.
    void Poll(Clock::time_point now);

private:
    void Check(const Path& directory);

    EngineRecord& m_Engine;
    std::array<Path, 2> m_Directories; // the first one is checked next
    Clock::time_point m_NextCheck;
};

}
