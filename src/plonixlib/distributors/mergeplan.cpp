#include "distributors/mergeplan.h"

#include <zelk/format.h>

namespace plonix::RepeatMerge {
namespace {

bool IsAvailable(const PartialImage& image)
{
    return image.heldBy == 0 && !image.writtenBy;
}

}

Plan::Plan(const String& range, unsigned int repeat) : Plan(range, repeat, {}, repeat) {}

Plan::Plan(const String& range, unsigned int repeat, const FrameSet& extraFrames,
           unsigned int count)
{
    FrameSet frames;
    const bool fits = frames.InsertRanges(range);
    if (frames.empty())
        frames.insert(k_SingleFrame);
    frames.insert(extraFrames);

    count = std::max(count, 1u);
    m_TooLarge = !fits || frames.size() > k_MaxFrames
        || frames.size() * (2 * uint64{count} - 1) > FrameSet::k_MaxSpan;
    if (m_TooLarge) {
        LogWarning(SFormat("A job may repeat and merge at most %zu frames in %lld units of work",
                           k_MaxFrames, FrameSet::k_MaxSpan));
        m_Source = std::make_shared<Source>(range, repeat, vector<int>());
        return;
    }

    m_Source = std::make_shared<Source>(range, repeat, vector<int>(frames.begin(), frames.end()));
    m_Repeat = count;
    for (const WorkType type : k_StepTypes)
        ProgressOf(type).pending.insert(0, Positions(type, frames.size() - 1).last);
}

bool Plan::IsFor(const String& range, unsigned int repeat) const
{
    return m_Source->range == range && m_Source->repeat == repeat;
}

FrameSet Plan::Renders::Preferred() const
{
    FrameSet renders = pending;
    renders.erase(deferred);
    return renders;
}

Plan Plan::Edited(const String& range, unsigned int repeat) const
{
    if (!HasBegun())
        return Plan(range, repeat);

    vector<FrameRange> busy;
    for (const WorkType type : k_StepTypes) {
        for (const int position : ProgressOf(type).inProgress) {
            const int frame = m_Source->frames[position / StepsPerFrame(type)];
            busy.push_back({frame, frame});
        }
    }

    Plan edited(range, repeat, FrameSet(std::move(busy)), m_Repeat);
    if (edited.m_TooLarge) {
        // Keep the progress for when the job is corrected.
        edited = *this;
        edited.m_Source = std::make_shared<Source>(range, repeat, m_Source->frames);
        edited.m_TooLarge = true;
        return edited;
    }

    for (const WorkType type : k_StepTypes) {
        edited.ProgressOf(type).Start(Translate(ProgressOf(type).inProgress, type, edited));
        edited.ProgressOf(type).Finish(Translate(ProgressOf(type).finished, type, edited));
    }

    vector<PartialImage> images;
    for (PartialImage image : m_Images.All()) {
        if (const auto index = edited.IndexOf(m_Source->frames[image.frameIndex])) {
            image.frameIndex = *index;
            image.failures = 0; // like those of the renders
            images.push_back(image);
        }
    }
    edited.SetAllImages(std::move(images));
    return edited;
}

std::optional<int> Plan::IndexOf(int frame) const
{
    const vector<int>& frames = m_Source->frames;
    const auto found = std::ranges::lower_bound(frames, frame);
    if (found == frames.end() || *found != frame)
        return std::nullopt;
    return found - frames.begin();
}

FrameRange Plan::Positions(WorkType type, int frameIndex) const
{
    const int steps = StepsPerFrame(type);
    return {frameIndex * steps, (frameIndex + 1) * steps - 1};
}

std::optional<int> Plan::PositionOf(const Step& step) const
{
    const std::optional<int> index = IndexOf(step.frame);
    if (!index || step.number < 1 || step.number > StepsPerFrame(step.type))
        return std::nullopt;
    return Positions(step.type, *index).first + step.number - 1;
}

vector<FrameRange> Plan::NumbersIn(const FrameSet& positions, WorkType type, int frameIndex) const
{
    const FrameRange window = Positions(type, frameIndex);
    vector<FrameRange> numbers = positions.Runs(window);
    for (FrameRange& run : numbers)
        run = {run.first - window.first + 1, run.last - window.first + 1};
    return numbers;
}

void Plan::AppendPositions(vector<FrameRange>& positions, WorkType type, int frame,
                           const vector<FrameRange>& numbers) const
{
    for (const FrameRange& run : numbers) {
        const auto first = PositionOf({type, frame, run.first});
        const auto last = PositionOf({type, frame, std::min(run.last, StepsPerFrame(type))});
        if (first && last)
            positions.push_back({*first, *last});
    }
}

FrameSet Plan::Translate(const FrameSet& positions, WorkType type, const Plan& target) const
{
    vector<FrameRange> translated;
    for (auto position = positions.NextFrom(0); position;) {
        const int index = *position / StepsPerFrame(type);
        target.AppendPositions(translated, type, m_Source->frames[index],
                               NumbersIn(positions, type, index));
        position = positions.NextFrom(Positions(type, index + 1).first);
    }
    return FrameSet(std::move(translated));
}

std::optional<Step> Plan::Next(const UID& engine, const HolderQuery& holderOf) const
{
    if (m_TooLarge)
        return std::nullopt;
    const std::optional<Step> merge = NextMerge(engine, holderOf);
    if (merge && (!IsDeferred(merge->left) || m_Renders.Preferred().empty()))
        return merge;
    // The engines with the last images may have been excluded from the job since.
    return m_Renders.IsDone() ? NextWithoutRenders(engine, holderOf) : NextRender();
}

FrameSet Plan::NextRenders() const
{
    const FrameSet preferred = m_Renders.Preferred();
    return preferred.empty() ? m_Renders.pending : preferred;
}

std::optional<Step> Plan::NextRender() const
{
    const FrameSet pending = NextRenders();
    if (pending.empty())
        return std::nullopt;

    const FrameRange active = Positions(WorkType::Render, m_ActiveFrame);
    const std::optional<int> next = pending.NextFrom(active.first);
    const int position = next && *next <= active.last ? *next : pending.head();
    return Step{WorkType::Render, m_Source->frames[position / m_Repeat], position % m_Repeat + 1};
}

std::optional<Step> Plan::NextMerge(const UID& engine, const HolderQuery& holderOf) const
{
    const auto rank = [&](const Step& merge) {
        return std::pair(IsDeferred(merge.left), merge.left.order);
    };
    std::optional<Step> next;
    for (const int index : m_Mergeable) {
        const std::optional<Step> merge = MergeOfFrame(index, engine, holderOf);
        if (merge && (!next || rank(*merge) < rank(*next)))
            next = merge;
    }
    return next;
}

std::optional<Step> Plan::MergeOfFrame(int frameIndex, const UID& engine,
                                       const HolderQuery& holderOf) const
{
    const std::span<const PartialImage> images = m_Images.OfFrame(frameIndex);
    const auto left = std::ranges::find_if(images, [&](const PartialImage& image) {
        return IsAvailable(image) && image.engine == engine;
    });
    if (left == images.end())
        return std::nullopt;

    const vector<FrameRange> numbers = NumbersIn(m_Merges.pending, WorkType::Merge, frameIndex);
    if (numbers.empty())
        return std::nullopt;

    const auto right = std::ranges::find_if(images, [&](const PartialImage& image) {
        return IsAvailable(image) && &image != &*left
            && (image.engine == engine || holderOf(image.engine) != Holder::Offline);
    });
    if (right == images.end())
        return std::nullopt;
    return Step{WorkType::Merge, m_Source->frames[frameIndex], numbers[0].first, *left, *right};
}

int Plan::LastPosition(int frameIndex) const
{
    return Positions(m_Repeat > 1 ? WorkType::Merge : WorkType::Render, frameIndex).last;
}

std::optional<Step> Plan::NextWithoutRenders(const UID& engine, const HolderQuery& holderOf) const
{
    for (const int index : m_WithImages) {
        if (const std::optional<Step> merge = ClosingMergeOfFrame(index, engine, holderOf))
            return merge;
    }
    return std::nullopt;
}

std::optional<Step> Plan::ClosingMergeOfFrame(int frameIndex, const UID& engine,
                                              const HolderQuery& holderOf) const
{
    const int last = m_Repeat - 1;
    if (!m_Merges.pending.has(LastPosition(frameIndex)))
        return std::nullopt;

    const auto isRunning = [&](WorkType type) {
        return !ProgressOf(type).inProgress.Runs(Positions(type, frameIndex)).empty();
    };
    bool expectsImages = isRunning(WorkType::Render) || isRunning(WorkType::Merge);
    bool holderCanMerge = false;
    vector<PartialImage> images;
    for (const PartialImage& image : m_Images.OfFrame(frameIndex)) {
        if (!IsAvailable(image))
            continue;
        const Holder holder = holderOf(image.engine);
        holderCanMerge |= holder == Holder::CanMerge;
        if (holder == Holder::Offline)
            expectsImages = true;
        else
            images.push_back(image);
    }

    const auto own = std::ranges::find(images, engine, &PartialImage::engine);
    if (images.empty() || (own == images.end() && holderCanMerge))
        return std::nullopt;
    if (own != images.end())
        std::rotate(images.begin(), own, own + 1);

    Step merge{WorkType::Merge, m_Source->frames[frameIndex], last, images[0]};
    if (images.size() == 1)
        return expectsImages ? std::nullopt : std::optional(merge);
    merge.right = images[1];
    if (images.size() > 2 || expectsImages)
        merge.number = NumbersIn(m_Merges.pending, WorkType::Merge, frameIndex)[0].first;
    return merge;
}

bool Plan::HasUnmergedImages() const
{
    return std::ranges::any_of(
        m_WithImages, [&](int index) { return !m_Merges.finished.has(LastPosition(index)); });
}

FrameSet Plan::FramesWithoutImage() const
{
    const FrameSet& finished = m_Repeat > 1 ? m_Merges.finished : m_Renders.finished;
    const vector<int>& frames = m_Source->frames;
    vector<FrameRange> missing;
    for (int index = 0; index < std::ssize(frames); ++index) {
        if (!finished.has(LastPosition(index)))
            missing.push_back({frames[index], frames[index]});
    }
    return FrameSet(std::move(missing));
}

bool Plan::Start(const Step& step)
{
    const std::optional<int> position = PositionOf(step);
    if (!position || !ProgressOf(step.type).pending.has(*position))
        return false;

    if (step.type == WorkType::Merge) {
        const int index = *IndexOf(step.frame);
        vector<PartialImage> images = ImagesOf(index);
        vector<UID> inputs = {step.left.file};
        if (step.right.file)
            inputs.push_back(step.right.file);
        for (const UID& file : inputs) {
            const auto input = std::ranges::find(images, file, &PartialImage::file);
            if (input == images.end() || !IsAvailable(*input))
                return false;
            input->heldBy = step.number;
        }
        SetImages(index, images);
    }
    return ProgressOf(step.type).Start(FrameSet(FrameRange{*position, *position}));
}

void Plan::MoveOnFrom(int frame, FrameOrder order)
{
    const int from = IndexOf(frame).value_or(0) + (order == FrameOrder::PassByPass);
    const FrameSet pending = NextRenders();
    if (!pending.empty())
        m_ActiveFrame = pending.NextFrom(from * m_Repeat).value_or(pending.head()) / m_Repeat;
}

void Plan::ChooseFrame(const RetryOrder& retries)
{
    if (!retries.IsActive() || m_Renders.pending.empty())
        return;

    FrameSet renders = NextRenders();
    FrameSet failed = m_Renders.failedOnce;
    failed.intersect(renders);
    const bool repeats = retries.RepeatsFailed() && !failed.empty();
    if (repeats)
        renders = failed;

    // Each frame counts once: a bad one keeps all its renders, and would soon have most of those left.
    vector<int> frames;
    for (auto next = renders.NextFrom(0); next;
         next = renders.NextFrom((frames.back() + 1) * m_Repeat))
        frames.push_back(*next / m_Repeat);
    m_ActiveFrame = frames[repeats ? retries.PlaceAmongFailed(frames.size())
                                   : retries.PlaceAmong(frames.size())];
}

void Plan::RestoreFrameOrder()
{
    if (m_Renders.failedOnce.empty())
        return;
    m_Renders.failedOnce.clear();
    m_Renders.failedTwice.clear();
    m_Renders.deferred.clear();
    RestartFrameOrder();
}

void Plan::Requeue(const Step& step, bool failed)
{
    const std::optional<int> position = PositionOf(step);
    if (!position || ProgressOf(step.type).Requeue({*position, *position}).empty())
        return;

    if (step.type == WorkType::Merge) {
        ReleaseImages(step, failed);
    } else {
        const bool isStill = m_Source->frames.size() == 1;
        if (failed && !m_Renders.failedOnce.insert(*position)
            && !(isStill && m_Renders.failedTwice.insert(*position)))
            m_Renders.deferred.insert(*position);
        if (!m_Renders.deferred.has(*position))
            m_ActiveFrame = std::min(m_ActiveFrame, *IndexOf(step.frame));
    }

    // If all renders that are left are deferred, each step gets another turn. Otherwise an engine
    // could repeat a merge that always fails, and never try them again.
    if (!m_Renders.pending.empty() && m_Renders.Preferred().empty()) {
        m_Renders.deferred = {};
        ++m_MergeTries;
    }
}

void Plan::ReleaseImages(const Step& merge, bool failed)
{
    const int index = *IndexOf(merge.frame);
    vector<PartialImage> images = ImagesOf(index);
    for (PartialImage& image : images) {
        if (image.heldBy == merge.number) {
            const bool isLeft = image.file == merge.left.file;
            image.heldBy = 0;
            image.order = m_NextOrder + !isLeft;
            image.failures += failed && isLeft;
        }
    }
    m_NextOrder += 2;
    std::ranges::sort(images, {}, &PartialImage::order);
    SetImages(index, images);
}

void Plan::Finish(const Step& step)
{
    const std::optional<int> position = PositionOf(step);
    if (!position)
        return;

    ProgressOf(step.type).Finish(FrameRange{*position, *position});
    if (step.type == WorkType::Render)
        return;

    // Once a frame has all its merges, an image left over from a repeated step is of no use either.
    const int index = *IndexOf(step.frame);
    const FrameRange merges = Positions(WorkType::Merge, index);
    const bool frameDone = m_Merges.finished.Runs(merges) == vector<FrameRange>{merges};
    vector<PartialImage> images = ImagesOf(index);
    std::erase_if(images, [&](const PartialImage& image) {
        return frameDone || image.heldBy == step.number;
    });
    SetImages(index, images);
}

void Plan::FinishAll()
{
    m_Renders.Finish(FrameSet::k_AllNumbers);
    m_Merges.Finish(FrameSet::k_AllNumbers);
    SetAllImages({});
}

void Plan::AddImage(int frame, const UID& engine, const UID& file, const UID& unit)
{
    const std::optional<int> index = IndexOf(frame);
    if (!index)
        return;

    vector<PartialImage> images = ImagesOf(*index);
    auto image = std::ranges::find(images, file, &PartialImage::file);
    if (image == images.end()) {
        image = images.insert(image, {.engine = engine, .file = file, .frameIndex = *index});
        image->order = m_NextOrder++;
    }
    image->writtenBy = unit;
    SetImages(*index, images);
}

void Plan::EndUnit(int frame, const UID& unit, ImageUse use)
{
    const std::optional<int> index = IndexOf(frame);
    if (!index)
        return;

    vector<PartialImage> images = ImagesOf(*index);
    const auto image = std::ranges::find(images, unit, &PartialImage::writtenBy);
    if (image == images.end())
        return;
    image->writtenBy.Reset();
    if (use == ImageUse::Discard && IsAvailable(*image))
        images.erase(image);
    SetImages(*index, images);
}

bool Plan::RemoveImagesOf(const std::function<bool(const UID& engine)>& isGone)
{
    bool removed = false;
    for (const int index : FrameSet(m_WithImages)) {
        vector<PartialImage> images = ImagesOf(index);
        const auto isLost = [&](const PartialImage& image) {
            return IsAvailable(image) && isGone(image.engine);
        };
        if (std::erase_if(images, isLost) == 0)
            continue;
        SetImages(index, images);
        removed = true;
    }
    return removed;
}

vector<PartialImage> Plan::ImagesOf(int frameIndex) const
{
    const std::span<const PartialImage> images = m_Images.OfFrame(frameIndex);
    return {images.begin(), images.end()};
}

int Plan::CountAvailable(int frameIndex) const
{
    return std::ranges::count_if(m_Images.OfFrame(frameIndex), IsAvailable);
}

void Plan::SetImages(int frameIndex, const vector<PartialImage>& images)
{
    m_Images.ReplaceFrame(frameIndex, images);
    const int available = CountAvailable(frameIndex);
    const auto update = [&](FrameSet& frames, bool has) {
        static_cast<void>(has ? frames.insert(frameIndex) : frames.erase(frameIndex));
    };
    update(m_WithImages, available > 0);
    update(m_Mergeable, available > 1);
}

void Plan::SetAllImages(vector<PartialImage> images)
{
    for (PartialImage& image : images)
        image.order = m_NextOrder++;
    m_Images = PartialImages(std::move(images));

    vector<FrameRange> withImages, mergeable;
    for (int index = 0; index < std::ssize(m_Source->frames); ++index) {
        const int available = CountAvailable(index);
        if (available > 0)
            withImages.push_back({index, index});
        if (available > 1)
            mergeable.push_back({index, index});
    }
    m_WithImages = FrameSet(std::move(withImages));
    m_Mergeable = FrameSet(std::move(mergeable));
}

}
