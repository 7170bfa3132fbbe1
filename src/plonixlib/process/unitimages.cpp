#include "process/unitimages.h"

#include <algorithm>
#include <ranges>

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

UnitImages::UnitImages(const vector<Path>& images, FrameSet frames) : m_Frames(std::move(frames))
{
    const auto isFrame = [this](const FramePattern::Match& match) {
        return m_Frames.has(match.frame);
    };
    for (const String& image : std::set<String>(images.begin(), images.end())) {
        if (IsMovie(image))
            m_HasNumberedMovie |= std::ranges::any_of(FindNumbers(image), isFrame);
        else if (!AddToSequences(image))
            ++m_ImagesWithoutFrame;
    }
}

vector<FramePattern::Match> UnitImages::FindNumbers(const Path& image) const
{
    using enum FramePattern::Minus;
    return FramePattern::AllFromName(image, m_Frames.head() < 0 ? IsSign : IsSeparator);
}

UnitImages::Sequence& UnitImages::SequenceOf(const FramePattern::Match& match)
{
    const String unpadded = Unpadded(match.pattern);
    const int place = match.restLength;
    Sequence& sequence = m_Sequences
                             .try_emplace(unpadded, match.pattern, match.numberLength, place,
                                          match.followsLetter, m_FramesByPlace[place])
                             .first->second;
    // "1000" does not tell how "0999" is written.
    if (match.pattern.Text() != unpadded)
        sequence.pattern = match.pattern;
    sequence.numberLength = std::min(sequence.numberLength, match.numberLength);
    return sequence;
}

bool UnitImages::AddToSequences(const Path& image)
{
    vector<Sequence*> ofFrames;
    for (const FramePattern::Match& match : FindNumbers(image)) {
        Sequence& sequence = SequenceOf(match);
        sequence.numbers.insert(match.frame);
        if (!m_Frames.has(match.frame))
            continue;
        // "a-0001.exr" is only one frame, whether or not the '-' is a sign.
        if (ofFrames.empty() || ofFrames.back()->place != sequence.place)
            m_FramesByPlace[sequence.place].insert(match.frame);
        ofFrames.push_back(&sequence);
    }
    for (Sequence* sequence : ofFrames) {
        sequence->rivals.insert(ofFrames.begin(), ofFrames.end());
        sequence->rivals.erase(sequence);
    }
    return !ofFrames.empty();
}

bool UnitImages::HasAllFrames(const Sequence& sequence) const
{
    return std::ranges::all_of(m_Frames,
                               [&](int number) { return sequence.numbers.contains(number); });
}

bool UnitImages::PlaceHasAllFrames(const Sequence& sequence) const
{
    return sequence.framesInPlace.size() == m_Frames.size() || HasAllFrames(sequence);
}

bool UnitImages::IsLessLikelyThan(const Sequence& sequence, const Sequence& rival)
{
    if (rival.numberLength < sequence.numberLength)
        return false;
    return rival.followsLetter == sequence.followsLetter ? rival.place < sequence.place
                                                         : sequence.followsLetter;
}

bool UnitImages::ShowsAllFrames(const Sequence& sequence) const
{
    return PlaceHasAllFrames(sequence)
        && std::ranges::none_of(sequence.rivals, [&](const Sequence* rival) {
               return IsSupersededBy(sequence, *rival) && !PlaceHasAllFrames(*rival);
           });
}

bool UnitImages::GoesBeyond(const Sequence& sequence) const
{
    return std::ranges::any_of(sequence.numbers, [&](int64 number) {
        const auto neighbour = m_Frames.PreviousFrom(number + 1);
        return neighbour >= number - 1 && !m_Frames.has(static_cast<int>(number));
    });
}

vector<FramePattern> UnitImages::FindPatterns() const
{
    // If each unit writes a movie that is named after its first frame, its still looks like one of a
    // sequence once a unit has only one frame.
    if (m_Frames.size() == 1 && m_HasNumberedMovie)
        return {};

    vector<FramePattern> patterns;
    for (const auto& [unpadded, sequence] : m_Sequences) {
        const auto isAsLikely = [&](const Sequence* rival) {
            return Fits(*rival) && !IsLessLikelyThan(*rival, sequence);
        };
        if (Fits(sequence) && !ContinuesElsewhere(sequence)
            && std::ranges::none_of(sequence.rivals, isAsLikely))
            patterns.push_back(sequence.pattern);
    }
    return patterns;
}

bool UnitImages::HasCompleteSequence() const
{
    const auto isFrame = [this](int number) { return m_Frames.has(number); };
    return std::ranges::any_of(m_Sequences | std::views::values, [&](const Sequence& sequence) {
        return std::ranges::any_of(sequence.numbers, isFrame) && ShowsAllFrames(sequence);
    });
}

bool UnitImages::ContinuesElsewhere(const Sequence& sequence) const
{
    return !std::ranges::includes(sequence.numbers, sequence.framesInPlace);
}

bool UnitImages::HasNeighbours(const Sequence& sequence) const
{
    bool hasPrevious = false;
    for (const int number : m_Frames) {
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
//
// These do not:
//
//   a.0001.exr a.0003.exr            each second frame is rendered
//   a.0003.exr ... a.0006.exr        the scene has numbers of its own
//   hall.0001.exr bath.0002.exr      each frame shows another camera
//   cam1.exr cam2.exr cam3.exr       the numbers may be those of cameras
bool UnitImages::IsBroken(const Sequence& sequence, const vector<FramePattern>& learned) const
{
    if (PlaceHasAllFrames(sequence) || GoesBeyond(sequence) || ContinuesElsewhere(sequence))
        return false;
    // "roof.png" can be the missing one after "floor_9.png".
    if (m_Frames.size() - sequence.framesInPlace.size() <= m_ImagesWithoutFrame)
        return false;

    const bool hasFirst = sequence.numbers.contains(m_Frames.head());
    const bool hasLast = sequence.numbers.contains(m_Frames.tail());
    const bool hasUsualLength = sequence.numberLength >= k_UsualLength;
    if (hasFirst && hasUsualLength
        && std::ranges::count(learned, sequence.pattern.Text(), &FramePattern::Text) > 0)
        return true;

    const bool hasEnds = hasUsualLength ? hasFirst || hasLast : hasFirst && hasLast;
    return hasEnds && HasNeighbours(sequence)
        && std::ranges::none_of(sequence.rivals, [&](const Sequence* rival) {
               return rival->numberLength >= sequence.numberLength && rival->numbers.size() > 1;
           });
}

std::optional<FramePattern>
UnitImages::FindBrokenSequence(const vector<FramePattern>& learned) const
{
    if (HasCompleteSequence())
        return std::nullopt;
    for (const auto& [unpadded, sequence] : m_Sequences) {
        if (IsBroken(sequence, learned))
            return sequence.pattern;
    }
    return std::nullopt;
}

}
