#pragma once

#include <sys/inotify.h>
#include <unistd.h>

#include <mutex>
#include <string>

namespace test {

/// Counts how often a directory is opened. Thread-safe.
class OpenCounter {
public:
    explicit OpenCounter(const std::string& directory)
    {
        // The kernel merges equal events unless there is another one between them.
        inotify_add_watch(m_Events, directory.c_str(), IN_OPEN | IN_CLOSE);
    }
    ~OpenCounter() { close(m_Events); }
    OpenCounter(const OpenCounter&) = delete;
    OpenCounter& operator=(const OpenCounter&) = delete;

    int Count()
    {
        const std::lock_guard lock(m_Mutex);
        alignas(inotify_event) char buffer[4096];
        for (ssize_t size; (size = read(m_Events, buffer, sizeof buffer)) > 0;) {
            for (const char* at = buffer; at < buffer + size;) {
                const auto& event = *reinterpret_cast<const inotify_event*>(at);
                m_Count += event.len == 0 && event.mask & IN_OPEN; // others are about its entries
                at += sizeof event + event.len;
            }
        }
        return m_Count;
    }

private:
    const int m_Events = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    std::mutex m_Mutex;
    int m_Count = 0;
};

}
