#pragma once

#include <mutex>
#include <thread>

#include "../farm/measuring.h"

namespace bench {

/// Measures how long a program's window takes to answer, with the pings by which window managers find
/// programs that hang. The thread that handles the window's events answers after those that already
/// wait, so this is at least as long as the longest event.
class ResponseTime {
public:
    struct Longest {
        Seconds elapsed{};
        Seconds cpu{}; ///< That the thread used during an answer, whatever else the machine does.

        bool IsWithin(Seconds limit) const { return elapsed <= limit; }
        String ToString() const;
    };

    /// Pings the window until the object is destroyed.
    ResponseTime(const FarmProgram& program, unsigned long window);
    ~ResponseTime();

    /// Returns once the window has answered.
    static void AwaitAnswer(unsigned long window);
    /// Returns once the window's middle is no longer black, as it is until it has been painted.
    static void AwaitPainting(unsigned long window);
    /// Returns the longest times since the last call.
    Longest Take();

private:
    void Measure(unsigned long window);
    Seconds ReadProcessorTime() const;

    const Path m_Statistics;
    std::mutex m_Mutex;
    Longest m_Longest;
    std::atomic<bool> m_Stopped = false;
    std::thread m_Thread;
};

}
