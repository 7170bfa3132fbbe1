#include <plonix/imagecounts.h>

#include <ranges>

#include <zelk/instream.h>
#include <zelk/outstream.h>

namespace plonix {
namespace {

/// One can happen by chance, and leave half an image.
constexpr int k_MostFailures = 3;

}

bool ImageCounts::Size::HasMoreForEachFrame(const Size& other) const
{
    return images * other.frames > other.images * frames;
}

bool ImageCounts::Size::HasFewerThan(const Size& other) const
{
    const bool isUnfinished = IsLacking() && images != other.images;
    return other.HasMoreForEachFrame(*this) && (frames <= other.frames || isUnfinished);
}

FrameSet ImageCounts::Add(const FrameSet& frames, std::optional<size_t> images, const Progress& job)
{
    for (auto& [size, finished] : m_Finished)
        finished.intersect(job.finished); // the others are rendered again
    std::erase_if(m_Finished, [](const auto& units) { return units.second.empty(); });
    const Size size{frames.size(), images.value_or(0)};
    if (images)
        m_Finished[size].insert(frames);

    FrameSet open = job.Unfinished();
    open.erase(frames);
    if (m_Repeat && open.has(m_Repeat->firstFrame))
        return {};

    const auto repeat = std::exchange(m_Repeat, std::nullopt);
    const Units doubtful = FindDoubtful(/*jobEnds=*/open.empty());
    if (doubtful.empty())
        return {};

    FrameSet settled;
    if (repeat && frames.has(repeat->firstFrame) && (images || !repeat->before.IsLacking())) {
        for (const auto& [each, some] : doubtful)
            settled.insert(some);
        m_Settled.insert(settled);
        return size.HasMoreForEachFrame(repeat->before) ? settled : FrameSet();
    }

    const auto& [first, some] = *doubtful.begin();
    for (const int frame : some | std::views::take(first.frames))
        settled.insert(frame);
    m_Settled.insert(settled);
    m_Repeat = {settled.head(), first};
    return settled;
}

bool ImageCounts::GiveUpRepeat(const FrameSet& frames)
{
    return m_Repeat && frames.has(m_Repeat->firstFrame) && !m_Repeat->before.IsLacking()
        && ++m_Repeat->failures >= k_MostFailures;
}

void ImageCounts::Write(OutStream& out) const
{
    const auto putSize = [&out](const Size& size) {
        out.Put(size.frames);
        out.Put(size.images);
    };
    out.Put(GetLacking().as_string()); // all that earlier versions read
    out.Put(static_cast<int>(m_Finished.size()));
    for (const auto& [size, frames] : m_Finished) {
        putSize(size);
        out.Put(frames.as_string());
    }
    out.Put(m_Settled.as_string());
    out.Put(m_Repeat.has_value());
    if (m_Repeat) {
        out.Put(m_Repeat->firstFrame);
        out.Put(m_Repeat->failures);
        putSize(m_Repeat->before);
    }
}

void ImageCounts::Read(InStream& in, bool onlyLacking)
{
    const auto getSize = [&in] {
        Size size;
        in.Get(size.frames);
        in.Get(size.images);
        size.frames = std::max<uint64>(size.frames, 1);
        return size;
    };
    const auto getFrames = [&in] {
        String text;
        in.Get(text);
        return FrameSet::Parse(text);
    };
    const FrameSet lacking = getFrames();
    if (onlyLacking) {
        m_Finished[Size()] = lacking;
        return;
    }
    int count = 0;
    for (in.Get(count); count > 0; --count) {
        const Size size = getSize();
        m_Finished[size] = getFrames();
    }
    m_Settled = getFrames();
    bool repeats = false;
    in.Get(repeats);
    if (repeats) {
        m_Repeat.emplace();
        in.Get(m_Repeat->firstFrame);
        in.Get(m_Repeat->failures);
        m_Repeat->before = getSize();
    }
}

FrameSet ImageCounts::GetLacking() const
{
    FrameSet lacking;
    for (const auto& [size, frames] : m_Finished) {
        if (size.images == 0)
            lacking.insert(frames);
    }
    lacking.erase(m_Settled);
    return lacking;
}

ImageCounts::Units ImageCounts::FindDoubtful(bool jobEnds) const
{
    const auto sizes = m_Finished | std::views::keys;
    Units doubtful;
    size_t doubtfulFrames = 0;
    size_t allFrames = 0;
    size_t allUnits = 0;
    for (auto [size, frames] : m_Finished) {
        allFrames += frames.size();
        allUnits += frames.size() / size.frames;
        frames.erase(m_Settled);
        const auto hasFewer = [&own = size](const Size& other) { return own.HasFewerThan(other); };
        if (frames.empty() || std::ranges::none_of(sizes, hasFewer))
            continue;
        doubtfulFrames += frames.size();
        doubtful.emplace(size, frames);
    }
    if (doubtful.empty())
        return {};

    // Of two units, either can be right, unless only some frames of one have an image.
    const Size& first = doubtful.begin()->first;
    const bool isOdd = allUnits > 2 || first.images % first.frames > 0;
    if (jobEnds && (doubtfulFrames * 10 <= allFrames || (doubtfulFrames == first.frames && isOdd)))
        return doubtful;

    const bool haveSomeEnough = !std::ranges::all_of(sizes, &Size::IsLacking);
    std::erase_if(doubtful,
                  [&](const auto& units) { return !haveSomeEnough || !units.first.IsLacking(); });
    return doubtful;
}

}
