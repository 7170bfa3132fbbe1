#pragma once

#include <chrono>
#include <cstdio>
#include <ctime>
#include <functional>
#include <string>
#include <thread>

#include <wx/app.h>
#include <wx/evtloop.h>

/// The processor times of a graphical program's events, measured from inside.
namespace bench {

/// Returns the processor time of a call in milliseconds, which other programs do not affect.
template <class Call>
double Measure(const Call& call)
{
    const std::clock_t start = std::clock();
    call();
    return 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

/// Handles events for a while, and returns the time of the longest.
inline double HandleEvents(std::chrono::milliseconds duration)
{
    wxGUIEventLoop loop;
    const wxEventLoopActivator active(&loop);
    double longest = 0;
    const auto handle = [&longest](const auto& call) {
        longest = std::max(longest, Measure(call));
    };
    for (const auto end = std::chrono::steady_clock::now() + duration;
         std::chrono::steady_clock::now() < end;) {
        while (loop.Pending())
            handle([&] { loop.Dispatch(); });
        handle([] { wxTheApp->ProcessPendingEvents(); });
        handle([&] { loop.ProcessIdle(); });
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return longest;
}

inline void Report(const std::string& what, double longest)
{
    std::printf("%-24s %6.1f ms\n", what.c_str(), longest);
    std::fflush(stdout);
}

/// Reports the longest of an event, which calls `act`, and those that follow it.
inline void Report(const std::string& what, const std::function<void()>& act)
{
    const double direct = Measure(act);
    Report(what, std::max(direct, HandleEvents(std::chrono::milliseconds(700))));
}

}
