#include "process/imagecounts.h"

#include <ranges>

namespace plonix {

bool ImageCounts::Size::HasMoreForEachFrame(const Size& other) const
{
    return images * other.frames > other.images * frames;
}

bool ImageCounts::Size::HasFewerThan(const Size& other) const
{
    return other.HasMoreForEachFrame(*this) && (images == 0 || frames <= other.frames);
}

ImageCounts::ImageCounts(const FrameSet& lacking)
    : m_Finished{{{.frames = 1, .images = 0}, lacking}}
{
}

FrameSet ImageCounts::Add(const FrameSet& frames, std::optional<size_t> images, const Progress& job)
{
    for (auto& [size, finished] : m_Finished)
        finished.intersect(job.finished); // the others are rendered again
    std::erase_if(m_Finished, [](const auto& units) { return units.second.empty(); });
    const Size size{frames.size(), images.value_or(0)};
    if (images)
        m_Finished[size].insert(frames);

    FrameSet open = job.pending;
    open.insert(job.inProgress);
    open.erase(frames);
    if (m_Repeat && open.has(m_Repeat->firstFrame))
        return {};

    const auto repeat = std::exchange(m_Repeat, std::nullopt);
    if (repeat && images && frames.has(repeat->firstFrame)) {
        const FrameSet others = Settle(FindDoubtful(repeat->doubt));
        if (!others.empty() && size.HasMoreForEachFrame(repeat->before))
            return others;
    }
    const FrameSet first = RepeatFirst(Doubt::LacksImages);
    // Until the job ends, nobody knows what most units have.
    return first.empty() && open.empty() ? RepeatFirst(Doubt::IsAmongFew) : first;
}

FrameSet ImageCounts::GetLacking() const
{
    FrameSet lacking;
    for (const auto& [size, frames] : m_Finished) {
        if (size.IsLacking())
            lacking.insert(frames);
    }
    lacking.erase(m_Settled);
    return lacking;
}

ImageCounts::Units ImageCounts::FindDoubtful(Doubt doubt) const
{
    Units doubtful;
    size_t doubtfulFrames = 0;
    size_t allFrames = 0;
    size_t allUnits = 0;
    for (const auto& [size, frames] : m_Finished) {
        allFrames += frames.size();
        allUnits += frames.size() / size.frames;
        const auto showsDoubt = [&, &own = size](const Size& other) {
            return own.HasFewerThan(other)
                && (doubt == Doubt::IsAmongFew || (own.IsLacking() && !other.IsLacking()));
        };
        if (std::ranges::none_of(m_Finished | std::views::keys, showsDoubt))
            continue;
        doubtful.emplace(size, frames);
        doubtfulFrames += frames.size();
    }
    if (doubtful.empty() || doubt == Doubt::LacksImages || doubtfulFrames * 10 <= allFrames)
        return doubtful;

    // Of two units, either can be right, unless only some frames of one have an image.
    const Size& size = doubtful.begin()->first;
    const bool isOdd = allUnits > 2 || size.images % size.frames > 0;
    return doubtfulFrames == size.frames && isOdd ? doubtful : Units();
}

FrameSet ImageCounts::Settle(const Units& units)
{
    FrameSet frames;
    for (const auto& [size, some] : units)
        frames.insert(some);
    frames.erase(m_Settled);
    m_Settled.insert(frames);
    return frames;
}

FrameSet ImageCounts::RepeatFirst(Doubt doubt)
{
    for (auto [size, frames] : FindDoubtful(doubt)) {
        frames.erase(m_Settled);
        FrameSet unit;
        for (const int frame : frames | std::views::take(size.frames))
            unit.insert(frame);
        if (unit.empty())
            continue;
        m_Settled.insert(unit);
        m_Repeat = {unit.head(), size, doubt};
        return unit;
    }
    return {};
}

}
