#include "process/unitimages.h"

#include <algorithm>

namespace plonix {
namespace {

/// Shorter numbers are often those of layers, stills or movies, as in "cam001.mov".
constexpr int k_UsualLength = 4;

constexpr const char* k_MovieExtensions[] = {"avi",  "m4v", "mkv", "mov",  "mp4",
                                             "mpeg", "mpg", "mxf", "webm", "wmv"};

String Unpadded(const FramePattern& pattern)
{
    return pattern.ReplaceConversion([](int) { return "%d"; });
}

}

bool IsMovie(const Path& file)
{
    const String extension = file.Extension();
    return std::ranges::any_of(k_MovieExtensions,
                               [&](const char* movie) { return extension %= movie; });
}

UnitImages::UnitImages(const vector<Path>& images, FrameSet numbers)
    : m_Numbers(std::move(numbers)),
      m_Images(images.begin(), images.end())
{
    for (const String& image : m_Images) {
        if (!IsMovie(image))
            AddToSequences(image);
    }
}

vector<FramePattern::Match> UnitImages::FindNumbers(const Path& image) const
{
    using enum FramePattern::Minus;
    return FramePattern::AllFromName(image, m_Numbers.head() < 0 ? IsSign : IsSeparator);
}

void UnitImages::AddToSequences(const Path& image)
{
    vector<Sequence*> ofFrames;
    for (const auto& [pattern, number, numberLength, restLength, followsLetter] :
         FindNumbers(image)) {
        const String unpadded = Unpadded(pattern);
        std::set<int>& frames = m_FramesByRest[restLength];
        Sequence& sequence =
            m_Sequences
                .try_emplace(unpadded, pattern, numberLength, restLength, followsLetter, frames)
                .first->second;
        if (pattern.Text() != unpadded)
            sequence.pattern = pattern;
        sequence.numberLength = std::min(sequence.numberLength, numberLength);
        sequence.numbers.insert(number);
        if (!m_Numbers.has(number))
            continue;
        // "a-0001.exr" is only one frame, whether or not the '-' is a sign.
        if (ofFrames.empty() || ofFrames.back()->restLength != restLength)
            frames.insert(number);
        ofFrames.push_back(&sequence);
    }
    for (Sequence* sequence : ofFrames) {
        sequence->rivals.insert(ofFrames.begin(), ofFrames.end());
        sequence->rivals.erase(sequence);
    }
}

bool UnitImages::HasAny(const FramePattern& pattern) const
{
    return std::ranges::any_of(m_Numbers, [&](int number) {
        return std::ranges::any_of(pattern.Names(number),
                                   [&](const Path& name) { return m_Images.contains(name); });
    });
}

bool UnitImages::HasAllFrames(const Sequence& sequence) const
{
    return sequence.framesHere.size() == m_Numbers.size()
        || std::ranges::all_of(m_Numbers,
                               [&](int number) { return sequence.numbers.contains(number); });
}

bool UnitImages::IsSupersededBy(const Sequence& sequence, const Sequence& rival)
{
    if (rival.numberLength <= sequence.numberLength)
        return false;
    return rival.followsLetter == sequence.followsLetter ? rival.restLength < sequence.restLength
                                                         : sequence.followsLetter;
}

bool UnitImages::IsComplete(const Sequence& sequence) const
{
    return HasAllFrames(sequence)
        && std::ranges::none_of(sequence.rivals, [&](const Sequence* rival) {
               return IsSupersededBy(sequence, *rival) && !HasAllFrames(*rival);
           });
}

bool UnitImages::GoesBeyond(const Sequence& sequence) const
{
    return std::ranges::any_of(sequence.numbers, [&](int64 number) {
        const auto neighbour = m_Numbers.PreviousFrom(number + 1);
        return neighbour >= number - 1 && !m_Numbers.has(static_cast<int>(number));
    });
}

vector<FramePattern> UnitImages::FindPatterns() const
{
    // If each unit writes a movie that is named after its first frame, its still looks like one of a
    // sequence once a unit has only one frame.
    const auto isNumberedMovie = [this](const Path& image) {
        return IsMovie(image)
            && std::ranges::any_of(FindNumbers(image), [this](const FramePattern::Match& match) {
                   return m_Numbers.has(match.frame);
               });
    };
    if (m_Numbers.size() == 1 && std::ranges::any_of(m_Images, isNumberedMovie))
        return {};

    vector<FramePattern> patterns;
    for (const auto& [unpadded, sequence] : m_Sequences) {
        if (Fits(sequence) && !ContinuesElsewhere(sequence)
            && std::ranges::none_of(sequence.rivals,
                                    [&](const Sequence* rival) { return Fits(*rival); }))
            patterns.push_back(sequence.pattern);
    }
    return patterns;
}

bool UnitImages::IsIncomplete() const
{
    bool hasFrames = false;
    for (const auto& [unpadded, sequence] : m_Sequences) {
        if (std::ranges::none_of(sequence.numbers,
                                 [&](int number) { return m_Numbers.has(number); }))
            continue;
        if (IsComplete(sequence))
            return false;
        hasFrames |= !GoesBeyond(sequence);
    }
    return hasFrames;
}

bool UnitImages::ContinuesElsewhere(const Sequence& sequence) const
{
    return !std::ranges::includes(sequence.numbers, sequence.framesHere);
}

vector<FramePattern> UnitImages::WithContinuations(const FramePattern& pattern) const
{
    vector<FramePattern> patterns = {pattern};
    const auto found = m_Sequences.find(Unpadded(pattern));
    if (found == m_Sequences.end())
        return patterns;

    const Sequence& sequence = found->second;
    for (const auto& [unpadded, other] : m_Sequences) {
        const auto isShared = [&](int number) { return sequence.numbers.contains(number); };
        if (other.restLength == sequence.restLength && !sequence.rivals.contains(&other)
            && std::ranges::none_of(other.numbers, isShared))
            patterns.push_back(other.pattern);
    }
    return patterns;
}

bool UnitImages::HasNeighbours(const Sequence& sequence) const
{
    bool hasPrevious = false;
    for (const int number : m_Numbers) {
        const bool hasThis = sequence.numbers.contains(number);
        if (hasPrevious && hasThis)
            return true;
        hasPrevious = hasThis;
    }
    return false;
}

// If the unit has the frames 1-4, these images show that some are missing:
//
//   a.0001.exr a.0002.exr            the renderer has ended early
//   v2.1.exr v2.3.exr v2.4.exr       frame 2 was left out
//   b.0001.exr                       the same as the first, if earlier images had the numbers of frames
//
// These do not:
//
//   a.0001.exr a.0003.exr            each second frame is rendered
//   a.0003.exr ... a.0006.exr        the scene has numbers of its own
//   hall.0001.exr bath.0002.exr      each frame shows another camera
//   cam1.exr cam2.exr cam3.exr       the numbers may be those of cameras
bool UnitImages::IsBroken(const Sequence& sequence, EarlierImages earlier) const
{
    if (HasAllFrames(sequence) || GoesBeyond(sequence) || ContinuesElsewhere(sequence))
        return false;

    const bool areNumbered = earlier == EarlierImages::HaveFrames;
    const bool hasUsualLength = sequence.numberLength >= k_UsualLength;
    const bool hasFirst = sequence.numbers.contains(m_Numbers.head());
    if (sequence.numbers.size() < 2) // most sequences are single images
        return areNumbered && hasUsualLength && hasFirst;

    const bool hasLast = sequence.numbers.contains(m_Numbers.tail());
    const bool hasEnds = areNumbered || hasUsualLength ? hasFirst || hasLast : hasFirst && hasLast;
    return hasEnds && HasNeighbours(sequence)
        && std::ranges::none_of(sequence.rivals, [&](const Sequence* rival) {
               return rival->numberLength >= sequence.numberLength && rival->numbers.size() > 1;
           });
}

std::optional<FramePattern> UnitImages::FindBrokenSequence(EarlierImages earlier) const
{
    if (!IsIncomplete())
        return std::nullopt;
    for (const auto& [unpadded, sequence] : m_Sequences) {
        if (IsBroken(sequence, earlier))
            return sequence.pattern;
    }
    return std::nullopt;
}

}
