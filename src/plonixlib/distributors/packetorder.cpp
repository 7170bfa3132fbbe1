#include "distributors/packetorder.h"

namespace plonix {
namespace {

/// Sample order starts with the lowest frame, then takes seven spread over the range, then the
/// highest, and then fills the gaps from low to high.
constexpr int k_SampleParts = 8;

}

FrameRange PacketOrder::RunUpFrom(const FrameSet& frames, size_t position) const
{
    const int first = *frames.item_after(position);
    const int last = std::min<int64>(int64{first} + frameLimit - 1, frames.tail());
    FrameRange packet{first, first};
    for (const FrameRange& run : frames.Runs({first, last})) {
        if (run.first > int64{packet.last} + step)
            break;
        packet.last = run.last;
    }
    return packet;
}

FrameRange PacketOrder::RunDownFromTail(const FrameSet& frames) const
{
    const int last = frames.tail();
    const int first = std::max<int64>(int64{last} - frameLimit + 1, frames.head());
    FrameRange packet{last, last};
    for (const FrameRange& run : frames.Runs({first, last}) | std::views::reverse) {
        if (run.last < int64{packet.first} - step)
            break;
        packet.first = run.first;
    }
    return packet;
}

FrameRange PacketOrder::ChooseRetry(const FrameSet& available, size_t packet) const
{
    FrameSet repeated = failedOnce;
    repeated.intersect(available);
    if (retries.RepeatsFailed() && !repeated.empty())
        return RunUpFrom(repeated, retries.PlaceAmongFailed(repeated.size()) / packet * packet);

    size_t place = retries.PlaceAmong(available.size());
    if (mode == SequenceDistributor::Mode::Reverse)
        place = available.size() - 1 - place;
    return RunUpFrom(available, place / packet * packet);
}

FrameRange PacketOrder::Choose(const FrameSet& available) const
{
    using Mode = SequenceDistributor::Mode;

    const size_t packet = (packetSize - 1) / step + 1; // in members
    if (retries.IsActive())
        return ChooseRetry(available, packet);

    const bool sampling = mode != Mode::Forward && mode != Mode::Reverse;
    if (mode == Mode::Reverse || (sampling && popCount == k_SampleParts))
        return RunDownFromTail(available);

    const float distance = static_cast<float>(rangeCount) / k_SampleParts - 1;
    if (!sampling || distance <= 1 || popCount < 1 || popCount > k_SampleParts)
        return RunUpFrom(available, 0);

    const auto sample = static_cast<size_t>(static_cast<float>(popCount) * distance);
    const size_t position = (sample + packet - 1) / packet * packet;
    if (position + 1 >= available.size())
        return RunDownFromTail(available);
    return RunUpFrom(available, position);
}

}
