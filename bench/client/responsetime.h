#pragma once

#include <atomic>
#include <chrono>
#include <thread>

namespace bench {

/// Measures how long a window takes to answer, with the pings by which window managers find programs
/// that hang. The thread that handles the window's events answers after those that already wait, so
/// this is at least as long as the longest event.
class ResponseTime {
public:
    /// Pings the window until the object is destroyed.
    explicit ResponseTime(unsigned long window);
    ~ResponseTime();

    std::chrono::duration<double> Longest() const { return m_Longest; }

private:
    void Measure(unsigned long window);

    std::atomic<std::chrono::duration<double>> m_Longest{};
    std::atomic<bool> m_Stopped = false;
    std::thread m_Thread;
};

}
