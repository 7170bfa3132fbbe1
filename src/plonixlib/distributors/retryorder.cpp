#include <plonix/retryorder.h>

#include <cmath>

namespace plonix {
namespace {

/// The multiples of the golden ratio are spread evenly, so a few tries find good frames wherever they
/// are.
size_t Spread(int64 number, size_t count)
{
    return static_cast<size_t>(std::fmod(0.618 * number, 1) * count);
}

}

void RetryOrder::UnitSent()
{
    if (IsActive() && !RepeatsFailed())
        ++m_Places;
    ++m_Units;
}

size_t RetryOrder::PlaceAmong(size_t count) const
{
    return count - 1 - Spread(m_Places, count);
}

size_t RetryOrder::PlaceAmongFailed(size_t count) const
{
    const int64 turn = m_Units / 3;
    return turn % 2 == 0 ? 0 : Spread(turn, count);
}

}
