// The checks that decide whether a renderer has really written its images.

#include <plonix/framepattern.h>
#include <plonix/renderjob.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {
namespace {

/// A job without frames, such as a sliced image, is checked as frame 0.
FrameSet FramesToCheck(const Job& job, bool subRange)
{
    const String own = subRange ? job.Get(p_SubRange) : String();
    FrameSet frames;
    frames.InsertRanges(own.Empty() ? job.GetParameterString(p_Range) : own);
    if (frames.empty())
        frames.insert(0);
    return frames;
}

/// Returns the frames whose images are among `images`.
FrameSet FindFrames(const FramePattern& pattern, const FrameSet& frames, const set<String>& images)
{
    vector<FrameRange> found;
    for (const int frame : frames) {
        if (images.contains(pattern.Fill(frame)))
            found.push_back({frame, frame});
    }
    return FrameSet(std::move(found));
}

/// True if `found` lacks some of the frames, but has enough to be certain that the number in the
/// images' names is that of the frame.
bool HasGap(const FrameSet& found, const FrameSet& frames)
{
    const bool hasNeighbours = found.Runs().size() < found.size();
    return found.size() < frames.size() && hasNeighbours && found.has(frames.head())
        && found.has(frames.tail());
}

/// Returns the patterns of the sequences in which the renderer has left out some of the frames.
vector<FramePattern> FindSequencesWithGaps(const vector<Path>& images, const FrameSet& frames)
{
    const set<String> written(images.begin(), images.end());
    set<String> examined;
    vector<FramePattern> withGaps;
    for (const Path& image : images) {
        if (examined.contains(image))
            continue;
        vector<std::pair<FramePattern, FrameSet>> sequences;
        for (const auto& [pattern, frame] : FramePattern::AllFromName(image, frames)) {
            const FrameSet found =
                frames.has(frame) ? FindFrames(pattern, frames, written) : FrameSet();
            if (found.size() < 2)
                continue;
            for (const int each : found)
                examined.insert(pattern.Fill(each));
            sequences.emplace_back(pattern, found);
        }
        if (sequences.size() == 1 && HasGap(sequences[0].second, frames))
            withGaps.push_back(sequences[0].first);
    }
    return withGaps;
}

/// A padded sequence that reaches 1000 is detected both as "%04d" and as "%d".
bool IsSupersededByPadded(const Path& format, const vector<Path>& formats)
{
    return std::ranges::any_of(formats, [&](const Path& other) {
        return other != format
            && FramePattern(other).ReplaceConversion([](int) { return "%d"; }) == format;
    });
}

}

int RenderJob::CheckResult(int exitCode)
{
    _CallEntry here;

    if (ErrorSeen()) {
        SetNote(
            "Encountered error text: Disable error text detection to ignore output error messages");
        SetNoteAndLog(Note(), LogLevel::Info);
        return JobStatus::Unsuccessful;
    }

    const int result = ProcessJob::CheckResult(exitCode);
    if (!IsFinished(result)) {
        LogInfo("Not checking frames because result check shows an unfinished work unit");
        return result;
    }
    if (!AllowCheckFiles())
        return result;

    const int minimumSize = GetParameterOrOption(p_MinimumImageSize).Int();
    const bool good =
        CheckFiles(minimumSize) && CheckExpectedFiles(minimumSize, /*subRange=*/true).Empty();
    return good ? result : JobStatus::Unsuccessful;
}

bool RenderJob::AllowCheckFiles() const
{
    const String requests =
        GetBoolOverride(p_CheckImages) == -1 ? "Engine requests " : "Job requests ";
    if (!GetParameterOrOption(p_CheckImages).Bool()) {
        LogInfo(requests + " no Image Checking");
        return false;
    }

    const bool deletes = GetParameterOrOption(p_DeleteBadImages).Bool();
    LogInfo(requests + " Image Checking (will " + (deletes ? "" : "not ")
            + "delete files that fail)");
    return true;
}

bool RenderJob::CheckFiles(int minimumSize)
{
    const bool deletes = GetParameterOrOption(p_DeleteBadImages).Bool();
    bool allGood = true;
    for (const Path& image : GetPaths(p_ImageFileList)) {
        allGood &= DoCheckFile(image, minimumSize);
        if (!allGood && !deletes)
            break;
    }
    return allGood;
}

vector<FramePattern> RenderJob::ImagePatterns() const
{
    vector<FramePattern> patterns;
    const vector<Path> formats = GetPaths(p_ImageFormat);
    for (const Path& format : formats) {
        if (!IsSupersededByPadded(format, formats))
            patterns.emplace_back(format);
    }
    return patterns;
}

String RenderJob::CheckExpectedFiles(int minimumSize, bool subRange)
{
    _CallEntry here;

    if (RenumbersFrames()) {
        LogInfo("Not checking for expected files, because the job steps or renumbers its frames");
        return {};
    }

    const FrameSet frames = FramesToCheck(*this, subRange);
    LogInfo(SFormat("Checking for expected files for: %d - %d", frames.head(), frames.tail()));

    const vector<Path> images = GetPaths(p_ImageFileList);
    vector<FramePattern> patterns = ImagePatterns();
    if (GetParameterOrOption(p_DetectFormat).Bool()) {
        // The master knows no pattern yet when the first unit ends.
        for (FramePattern& pattern : FindSequencesWithGaps(images, frames)) {
            if (std::ranges::count(patterns, pattern.Text(), &FramePattern::Text) == 0)
                patterns.push_back(std::move(pattern));
        }
    }

    vector<FrameRange> missing;
    for (const FramePattern& pattern : patterns) {
        const auto disproves = [&](const Path& image) {
            return pattern.IsDisprovedBy(image, frames);
        };
        if (std::ranges::any_of(images, disproves)) {
            LogInfo("Not checking for images that do not exist: " + pattern.Text());
            continue;
        }

        LogDebug("Checking for: " + pattern.Text());
        for (const int frame : frames) {
            const Path image = pattern.Fill(frame);
            LogDebug("Checking: " + image);
            if (!CheckFile(image, minimumSize, BadFile::Keep))
                missing.push_back({frame, frame});
        }
    }
    LogDebug(missing.empty() ? "... All good" : "... missing files");
    return FrameSet(std::move(missing)).as_string();
}

bool RenderJob::DoCheckFile(const Path& file, int minimumSize)
{
    const bool deletes = GetParameterOrOption(p_DeleteBadImages).Bool();
    return CheckFile(file, minimumSize, deletes ? BadFile::Delete : BadFile::Keep);
}

bool RenderJob::CheckFile(const Path& file, int minimumSize, BadFile action)
{
    const int64 size = File::IsDirectory(file) ? -1 : File::Size(file);
    if (size >= 0 && size > minimumSize) {
        LogDebug("Checked file: " + file);
        return true;
    }

    const bool deletes = size >= 0 && action == BadFile::Delete;
    const String error = size < 0 ? "Error checking file: " + file
                                  : (deletes ? "Deleted '" : "File '") + file
            + SFormat("' size %lld below minimum required size: %d bytes", size, minimumSize);
    LogWarning(error);
    DoWorkParameterChange(p_LastError, error);
    if (deletes)
        File::Delete(file);
    return false;
}

}
