#pragma once

#include <mutex>

#include <zelk/exception.h>

namespace zelk {

/// What a thread logs: one line of a log.
struct LogItem {
    Time time;
    LogLevel level;
    unsigned long threadID;
    std::string_view threadName;
    std::string_view text;
};

/// The items of one log that wait to be written. They lie packed in pieces of memory that are used
/// again and again, so that adding one is a copy under a short lock.
class LogQueue {
public:
    /// True when the logging thread comes for the queue anyway.
    bool Add(const LogItem& item);

    /// The logging thread has been told of the queue.
    void SetAnnounced();
    /// So much waits that whoever logs must help to write it.
    bool IsOverfull() const;

    /// Takes all items.
    vector<std::string> Take();
    /// Takes the next item off a pack that isn't empty.
    static LogItem Unpack(std::string_view& pack);
    /// Gives the memory back once the items are written.
    void Recycle(vector<std::string> packs);

private:
    mutable std::mutex m_Lock;
    vector<std::string> m_Packs;
    vector<std::string> m_Spare;
    bool m_Announced = false;
};

}
