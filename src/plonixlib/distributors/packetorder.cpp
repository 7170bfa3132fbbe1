#include "distributors/packetorder.h"

namespace plonix {
namespace {

/// Sample order starts with the lowest frame, then takes seven spread over the range, then the
/// highest, and then fills the gaps from low to high.
constexpr int k_SampleParts = 8;

FrameRange RunUpFrom(const FrameSet& frames, int first, int limit)
{
    const int last = std::min<int64>(int64{first} + limit - 1, frames.tail());
    return frames.Runs({first, last}).front();
}

FrameRange RunDownFromTail(const FrameSet& frames, int limit)
{
    const int last = frames.tail();
    const int first = std::max<int64>(int64{last} - limit + 1, frames.head());
    return frames.Runs({first, last}).back();
}

}

FrameRange PacketOrder::Choose(const FrameSet& available) const
{
    using Mode = SequenceDistributor::Mode;

    const bool sampling = mode != Mode::Forward && mode != Mode::Reverse;
    if (mode == Mode::Reverse || (sampling && popCount == k_SampleParts))
        return RunDownFromTail(available, frameLimit);

    const float step = static_cast<float>(rangeCount) / k_SampleParts - 1;
    if (!sampling || step <= 1 || popCount < 1 || popCount > k_SampleParts)
        return RunUpFrom(available, available.head(), frameLimit);

    const auto sample = static_cast<size_t>(static_cast<float>(popCount) * step);
    const size_t position = (sample + packetSize - 1) / packetSize * packetSize;
    if (position + 1 >= available.size())
        return RunDownFromTail(available, frameLimit);
    return RunUpFrom(available, *available.item_after(position), frameLimit);
}

}
