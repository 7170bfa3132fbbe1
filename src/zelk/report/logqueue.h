#pragma once

#include <mutex>

#include <zelk/exception.h>

namespace zelk {

/// One log line before formatting.
struct LogItem {
    Time time;
    LogLevel level;
    unsigned long threadID;
    std::string_view threadName;
    std::string_view text;
};

/// The items of one log that have not been written yet. They are packed into reusable blocks, so
/// adding one costs only a copy under a short lock. Thread-safe.
class LogQueue {
public:
    /// Returns true if the queue is already scheduled and not overfull, so the caller is done.
    bool Add(const LogItem& item);

    /// Records that the logging thread will drain the queue.
    void SetScheduled();
    /// Returns whether the backlog is so large that callers must write it themselves.
    bool IsOverfull() const;

    /// Removes and returns all blocks.
    vector<std::string> Take();
    /// Removes the first item from a non-empty block. The item points into the block's memory.
    static LogItem Unpack(std::string_view& block);
    /// Keeps written blocks for reuse.
    void Recycle(vector<std::string> blocks);

private:
    mutable std::mutex m_Lock;
    vector<std::string> m_Blocks;
    vector<std::string> m_Spare;
    bool m_Scheduled = false;
};

}
