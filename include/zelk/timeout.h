#pragma once

#include <algorithm>
#include <chrono>
#include <concepts>
#include <type_traits>

namespace zelk {

/// How long a blocking call may wait. Wait functions take a Timeout, so that callers can pass a
/// std::chrono duration (`Wait(250ms)`) or a number of seconds (`Wait(0.25f)`).
///
/// Immutable and therefore thread-safe.
class Timeout {
public:
    static constexpr Timeout Infinite() { return -1; }

    /// A negative duration counts as zero, so `deadline - now` is safe after the deadline.
    template <class Rep, class Period>
    constexpr Timeout(std::chrono::duration<Rep, Period> duration)
        : m_Duration(FromSeconds(std::max(Seconds(duration), Seconds::zero())))
    {
    }

    /// A negative number or NaN means no limit.
    template <class Number>
        requires(std::is_arithmetic_v<Number> && !std::same_as<Number, bool>)
    constexpr Timeout(Number seconds) : m_Duration(FromSeconds(Seconds(seconds)))
    {
    }

    constexpr bool IsInfinite() const { return m_Duration == k_Longest; }
    /// 30 years for an infinite timeout, which can be added to a clock's time without overflow.
    constexpr std::chrono::nanoseconds Duration() const { return m_Duration; }

private:
    using Seconds = std::chrono::duration<double>;

    static constexpr std::chrono::nanoseconds k_Longest = std::chrono::years(30);

    static constexpr std::chrono::nanoseconds FromSeconds(Seconds seconds)
    {
        if (seconds.count() >= 0 && seconds < k_Longest)
            return std::chrono::round<std::chrono::nanoseconds>(seconds);
        return k_Longest;
    }

    std::chrono::nanoseconds m_Duration;
};

}
