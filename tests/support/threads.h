#pragma once

#include <fstream>
#include <future>
#include <string>
#include <thread>

namespace test {

/// Runs `function` on another thread and returns its result.
template <class Function>
auto Elsewhere(Function function)
{
    return std::async(std::launch::async, function).get();
}

/// Waits until the thread with this ID is blocked.
inline void WaitUntilAsleep(unsigned long id)
{
    const std::string stat = "/proc/self/task/" + std::to_string(id) + "/stat";
    for (char state = 0; state != 'S'; std::this_thread::yield()) {
        std::ifstream file(stat);
        file.ignore(1000, ')') >> state;
    }
}

}
