#include "process/imagecounts.h"

#include <ranges>

namespace plonix {

ImageCounts::Decision ImageCounts::Add(const FrameSet& frames, size_t images, const Progress& job)
{
    if (m_HasEnded)
        return {};

    for (auto& [size, finished] : m_Finished)
        finished.intersect(job.finished); // the others are rendered again
    std::erase_if(m_Finished, [](const auto& units) { return units.second.empty(); });
    m_Finished[{frames.size(), images}].insert(frames);

    const Decision decision = Decide(frames, images, job);
    for (auto& [size, finished] : m_Finished)
        finished.erase(decision.repeat); // a user may give them up
    return decision;
}

ImageCounts::Decision ImageCounts::Decide(const FrameSet& frames, size_t images,
                                          const Progress& job)
{
    if (m_Repeat) {
        const int first = m_Repeat->frames.head();
        if (!frames.has(first) && (job.pending.has(first) || job.inProgress.has(first)))
            return {}; // it has not ended yet
    }
    const auto repeat = std::exchange(m_Repeat, std::nullopt);
    // Its frames may have returned in other units, or have left the range.
    if (!repeat || repeat->frames.as_string() != frames.as_string())
        return RepeatOne();
    if (images > repeat->images)
        return RepeatOthers(job.finished.size() + frames.size());
    // The renderer has failed earlier, or has skipped existing images.
    if (images < repeat->images && !repeat->isSecond) {
        m_Repeat = Repeat{frames, repeat->images, /*isSecond=*/true};
        return {.repeat = frames};
    }

    m_HasEnded = true;
    Decision decision;
    for (const auto& [size, some] : FindTooFew())
        decision.doubtful.insert(some);
    return decision;
}

ImageCounts::Units ImageCounts::FindTooFew() const
{
    size_t perFrame = 0;
    for (const auto& [size, frames] : m_Finished) {
        if (size.frames > 1) // a single one can have an image that each unit writes once
            perFrame = std::max(perFrame, size.images / size.frames);
    }

    Units tooFew;
    for (auto i = m_Finished.begin(); i != m_Finished.end(); ++i) {
        const Size& size = i->first;
        const auto next = std::next(i); // has more images, if it has as many frames
        const bool isExceeded = next != m_Finished.end() && next->first.frames == size.frames;
        if (isExceeded || size.images / size.frames < perFrame)
            tooFew.insert(*i);
    }
    return tooFew;
}

ImageCounts::Decision ImageCounts::RepeatOne()
{
    const Units tooFew = FindTooFew();
    if (tooFew.empty())
        return {};

    const auto& [size, frames] = *tooFew.begin();
    FrameSet unit;
    for (const int frame : frames | std::views::take(size.frames))
        unit.insert(frame);
    m_Repeat = Repeat{unit, size.images};
    return {.repeat = unit};
}

ImageCounts::Decision ImageCounts::RepeatOthers(size_t finishedFrames)
{
    Decision decision;
    for (const auto& [size, frames] : FindTooFew())
        (size.images == 0 ? decision.repeat : decision.doubtful).insert(frames);
    // If many have some images, the scene was saved with another layer, or one machine writes more.
    m_HasEnded = decision.doubtful.size() * 4 > finishedFrames;
    if (!m_HasEnded)
        decision.repeat.insert(std::exchange(decision.doubtful, {}));
    return decision;
}

}
