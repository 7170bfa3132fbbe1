// How the master learns the names of a job's images.

#include "process/imageformats.h"

#include <plonix/framenumbering.h>
#include <plonix/jobfactory.h>
#include <plonix/newjob.h>
#include <plonix/parameter.h>
#include <plonix/renderjob.h>
#include <plonix/sequencedistributor.h>
#include <zelk/log.h>

#include "process/unitimages.h"

namespace plonix {
namespace {

/// If a job's images have more, their names contain something else that changes, such as a time.
constexpr size_t k_MostPatterns = 100;

/// True if a unit can have several of the job's frames.
bool HasPackets(const Job& job, const Progress& progress)
{
    const int step = GetWholeFrameStep(job);
    FrameSet frames = progress.Unfinished();
    frames.insert(progress.finished);
    return job.Get(p_PacketSize).Int() > step
        && std::ranges::any_of(frames, [&](int frame) { return frames.has(frame + step); });
}

}

vector<Path> ReadPathList(const Job& job, const char* name)
{
    vector<Path> paths;
    if (const auto list = JobFactory::GetTypeParameterInfo(job.Type(), name)) {
        for (const String& item : list->List_Unpack(job.Get(name)))
            paths.push_back(Path(item).Dequote());
    }
    return paths;
}

void AppendFormat(String& formats, const String& separator, const String& pattern)
{
    AppendSeparated(formats, separator,
                    pattern.Contains(separator) ? '"' + pattern + '"' : pattern);
}

ImageFormats ImageFormats::Of(const Job& job)
{
    // Read first, because a running unit receives its learned patterns in the opposite order.
    const vector<Path> patterns = ReadPathList(job, p_ImageFormat);
    const bool saysWhichWereLearned = job.Has(p_DetectedFormats);
    const set<String> detected = GetDetectedFormats(job);
    ImageFormats formats;
    set<String> known;
    for (const Path& stored : patterns) {
        const Path pattern = stored.TranslateToLocal(); // the translation can be newer than the job
        if (!known.insert(pattern).second)
            continue; // earlier versions have added some patterns for each unit
        if (saysWhichWereLearned && !detected.contains(pattern))
            formats.typed.emplace_back(pattern);
        else if (!IsMovie(pattern))
            formats.learned.emplace_back(pattern);
    }
    // They say nothing about a frame of the job, but a unit must still have named an image.
    if (formats.learned.size() > k_MostPatterns && !job.Parent())
        formats.learned.clear();
    return formats;
}

FrameSet RenderJob::ReviewCompletedUnit(const Job& unit)
{
    SequenceDistributor* const sequence = AsSequence(*this);
    FrameSet frames = FrameSet::Parse(unit.Get(p_SubRange));
    if (!sequence || frames.empty() || unit.Has(p_ImagesLeftOut)
        || !GetParameterOrOption(p_DetectFormat).Bool())
        return {};

    const Progress progress = sequence->Frames(*this);
    const bool isComplete = unit.Status() == JobStatus::Complete;
    vector<Path> images = ReadPathList(unit, p_ImageFileList);
    // Renderers can name them by another platform's root, for example through a link.
    std::ranges::transform(images, images.begin(), &Path::TranslateToLocal);
    const FrameSet numbers = ListOwnFrames(unit).Numbers();
    // If other units have more frames, the number of a single one can also be that of its unit.
    if (isComplete && (numbers.size() > 1 || !HasPackets(*this, progress)))
        AddLearnedFormats(UnitImages(images, numbers).FindPatterns(), numbers);
    if (!GetParameterOrOption(p_CheckImages).Bool() || HasTypedFormats())
        return {};

    frames.KeepSteps(frames.head(), GetWholeFrameStep(unit));
    const bool hasMovie = std::ranges::any_of(images, &IsMovie);
    // A fractional step gives more or fewer images than frames.
    const size_t imageFrames = images.size() * frames.size() / std::max<size_t>(1, numbers.size());
    const size_t count = std::max(imageFrames, hasMovie ? frames.size() : 0);
    const FrameSet repeat =
        sequence->CompareImages(frames, isComplete ? std::optional(count) : std::nullopt);
    if (!repeat.empty()) {
        LogWarning("Job '" + Name() + "' has fewer images for the frames " + repeat.as_string()
                   + " than for others: rendering them again");
        sequence->Repeat(repeat);
    }
    return repeat;
}

bool RenderJob::CanGiveUp(const Job& failedUnit)
{
    SequenceDistributor* const sequence = AsSequence(*this);
    return sequence && sequence->GiveUpRepeat(FrameSet::Parse(failedUnit.Get(p_SubRange)));
}

void RenderJob::AddLearnedFormats(const vector<FramePattern>& patterns, const FrameSet& numbers)
{
    const auto list = JobFactory::GetTypeParameterInfo(Type(), p_ImageFormat);
    if (!list)
        return;

    const auto [typed, learned] = ImageFormats::Of(*this);
    const auto isKnown = [&](const FramePattern& pattern) {
        // "%04d" also names the frames from 1000 on, from which "%d" is derived.
        const auto hasSameNames = [&](const FramePattern& known) {
            return std::ranges::all_of(
                numbers, [&](int number) { return known.Fill(number) == pattern.Fill(number); });
        };
        return std::ranges::any_of(typed, hasSameNames)
            || std::ranges::any_of(learned, hasSameNames);
    };

    if (!Has(p_DetectedFormats))
        Set(p_DetectedFormats, Get(p_ImageFormat));
    size_t count = GetDetectedFormats(*this).size();
    for (const FramePattern& pattern : patterns) {
        if (isKnown(pattern) || count > k_MostPatterns)
            continue;
        for (const char* name : {p_DetectedFormats, p_ImageFormat}) {
            String formats = Get(name);
            AppendFormat(formats, list->List_GetSeparator(), pattern.Text());
            Set(name, formats);
        }
        LogInfo("Adding Job '" + Name() + "' image format to '" + pattern.Text() + "'");
        ++count;
    }
}

String RenderJob::OnChildChange(const Job& unit, const String& name, const String& value)
{
    if (!(name %= p_ImageFile) || !GetParameterOrOption(p_DetectFormat).Bool())
        return ProcessJob::OnChildChange(unit, name, value);
    return AddReportedFormat(unit, Path(value).Dequote().TranslateToLocal()) ? p_ReportedFormats
                                                                             : "";
}

bool RenderJob::AddReportedFormat(const Job& unit, const Path& image)
{
    const auto list = JobFactory::GetTypeParameterInfo(Type(), p_ImageFormat);
    const set<String> reported = GetReportedFormats(*this);
    if (!list || reported.size() > k_MostPatterns)
        return false;

    const auto numbers = FramePattern::AllFromName(image, FramePattern::Minus::IsSign);
    const auto isKnown = [&](const String& format) {
        const FramePattern pattern(format);
        const auto isImage = [&](int frame) { return pattern.Fill(frame) == image; };
        return isImage(0) || std::ranges::any_of(numbers, isImage, &FramePattern::Match::frame);
    };
    if (std::ranges::any_of(reported, isKnown)
        || std::ranges::any_of(ReadPathList(*this, p_ImageFormat), isKnown))
        return false;

    // The number of one of the unit's frames, or else the one that looks most like a frame's.
    const FrameSet frames = ListOwnFrames(unit).Numbers();
    const auto frame = std::ranges::max_element(numbers, {}, [&](const auto& number) {
        return std::tuple(frames.has(number.frame), number.frame >= 0, !number.followsLetter,
                          number.numberLength);
    });
    String formats = Get(p_ReportedFormats);
    AppendFormat(formats, list->List_GetSeparator(),
                 frame != numbers.end() ? frame->pattern.Text() : FramePattern::Escape(image));
    return Set(p_ReportedFormats, formats);
}

}
