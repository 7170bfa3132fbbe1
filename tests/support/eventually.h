#pragma once

#include <chrono>
#include <functional>
#include <thread>

namespace test {

/// Polls until `condition` holds. Returns false if it still does not after two minutes.
inline bool Eventually(const std::function<bool()>& condition)
{
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::minutes(2);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline)
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

}
