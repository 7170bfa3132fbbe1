#pragma once

#include <chrono>

namespace zelk {

/// A steady clock that, unlike the standard one, also counts the time while the machine is asleep.
struct BootClock {
    using duration = std::chrono::nanoseconds;
    using rep = duration::rep;
    using period = duration::period;
    using time_point = std::chrono::time_point<BootClock>;
    static constexpr bool is_steady = true;

    static time_point now() noexcept;
};

}
