#pragma once

#include <memory>
#include <mutex>

#include <zelk/string.h>

namespace zelk {
class Log;
}

namespace plonix {

using namespace zelk;

/// "EngineChanges.log", which records who edited which engine. It is created on first use.
///
/// Thread-safe.
class EngineChangeLog {
public:
    /// Writes to the global log too.
    void Write(const String& line);

private:
    void Open();

    std::once_flag m_Opened;
    std::shared_ptr<Log> m_Log; // null if the file could not be opened
};

}
