// The checks that decide whether a renderer has really written its images.

#include <plonix/framenumbering.h>
#include <plonix/framepattern.h>
#include <plonix/renderjob.h>
#include <plonix/slicedistributor.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/regularfile.h>

#include "process/imageformats.h"
#include "process/unitimages.h"

namespace plonix {
namespace {

bool IsImage(const Path& file, int minimumSize)
{
    const auto isLargeEnough = [&](const std::optional<RegularFile>& found) {
        return found && std::cmp_greater(found->size, minimumSize);
    };
    // Asking a file server about each image would slow down the validation of long sequences.
    return isLargeEnough(RegularFile::Find(file)) || isLargeEnough(RegularFile::FindCurrent(file));
}

}

int RenderJob::Execute()
{
    _CallEntry here;

    const int status = ProcessJob::Execute();
    if (IsStopped() || !GetParameterOrOption(p_CheckImages).Bool())
        return status;

    // The OS remembers each loss until somebody asks. If only some images were checked, or none because
    // the renderer has failed, the others would fail the next unit that writes them.
    bool allStored = true;
    for (const Path& image : ListImages()) {
        allStored &= ConfirmStored(image);
        if (IsStopped())
            return InterruptStatus();
    }
    return allStored ? status : JobStatus::Unsuccessful;
}

bool RenderJob::IsStopped() const
{
    const int interrupt = InterruptStatus();
    const bool hasFailed = ErrorSeen() && interrupt == JobStatus::Unsuccessful;
    return !hasFailed && (IsCanceled(interrupt) || IsFailed(interrupt));
}

set<Path> RenderJob::ListImages() const
{
    const vector<Path> named = ReadPathList(*this, p_ImageFileList);
    set<Path> images(named.begin(), named.end());
    const ExpectedFrames expected = GetOwnFrames();
    if (expected.frames.empty())
        return images;

    for (const vector<FramePattern>& patterns : GetDemandedFormats(expected.Numbers())) {
        for (const FramePattern& pattern : patterns) {
            for (const ExpectedFrame& frame : expected.frames) {
                const vector<Path> names = pattern.Names(frame.number);
                const auto found = std::ranges::find_if(names, &File::Exists);
                if (found != names.end())
                    images.insert(*found);
            }
        }
    }
    return images;
}

bool RenderJob::ConfirmStored(const Path& image)
{
    const int error = RegularFile::FindLostData(image);
    if (error == 0)
        return true;

    const bool deletes =
        GetParameterOrOption(p_DeleteBadImages).Bool() && RegularFile::Delete(image);
    ReportFailure((deletes ? "Deleted '" + image + "' because it" : "File '" + image + "'")
                  + " could not be stored: " + Exception::TranslateOSError(error));
    return false;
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
    const bool good = CheckFiles(minimumSize) && CheckExpectedFiles(minimumSize).Empty();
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
    for (const Path& image : ReadPathList(*this, p_ImageFileList)) {
        allGood &= DoCheckFile(image, minimumSize);
        if (!allGood && !deletes)
            break;
    }
    return allGood;
}

ExpectedFrames RenderJob::GetOwnFrames() const
{
    const auto* slices = dynamic_cast<const SliceDistributor*>(&GetDistributor());
    if (slices && !slices->IsStitch())
        return {};

    ExpectedFrames expected = ListOwnFrames(*this);
    if (expected.frames.empty())
        expected.frames.push_back({0, 0}); // a single image
    return expected;
}

vector<vector<FramePattern>> RenderJob::GetDemandedFormats(const FrameSet& numbers) const
{
    auto [typed, learned] = ImageFormats::Of(*this);
    // The translation can be newer than the job.
    const Path directory = FramePattern::Escape(GetImageDirectory().Dequote().TranslateToLocal());
    for (vector<FramePattern>* const patterns : {&typed, &learned}) {
        for (FramePattern& pattern : *patterns) {
            const Path name = pattern.Text();
            if (!name.IsAbsolute())
                pattern = FramePattern(directory / name);
        }
    }
    vector<vector<FramePattern>> demanded;
    for (const FramePattern& pattern : typed)
        demanded.push_back({pattern});
    const vector<Path> images = ReadPathList(*this, p_ImageFileList);
    if (images.empty() || !Parent()) {
        // The names may have changed while the job ran.
        if (!learned.empty())
            demanded.push_back(learned);
    } else if (demanded.empty() && GetParameterOrOption(p_DetectFormat).Bool()) {
        if (const auto broken = UnitImages(images, numbers).FindBrokenSequence(learned))
            demanded.push_back({*broken});
    }
    return demanded;
}

String RenderJob::CheckExpectedFiles(int minimumSize)
{
    _CallEntry here;

    const ExpectedFrames expected = GetOwnFrames();
    const vector<ExpectedFrame>& frames = expected.frames;
    if (frames.empty()) {
        LogInfo("Not checking for expected files, because the image will be merged from parts");
        return {};
    }
    LogInfo(SFormat("Checking for expected files for: %d - %d", frames.front().number,
                    frames.back().number));

    // The patterns of jobs from earlier versions can name files of other jobs.
    const bool deletes =
        Parent() && Has(p_DetectedFormats) && GetParameterOrOption(p_DeleteBadImages).Bool();
    // A renderer that skips existing images does not name them.
    const bool reportsImages = Parent() && !HasTypedFormats() && Get(p_ImageFileList).Empty();
    vector<FrameRange> missing;
    set<Path> refreshed;
    const auto hasImage = [&](const vector<FramePattern>& patterns, int frame) {
        bool found = false;
        for (const FramePattern& pattern : patterns) {
            for (const Path& name : pattern.Names(frame)) {
                if (refreshed.insert(name.Branch()).second)
                    File::RefreshDirectory(name.Branch());
                if (!IsImage(name, minimumSize))
                    continue;
                if (!reportsImages)
                    return true;
                ProcessNewFilename(name);
                found = true;
            }
        }
        return found;
    };
    for (const vector<FramePattern>& patterns : GetDemandedFormats(expected.Numbers())) {
        for (const FramePattern& pattern : patterns)
            LogDebug("Checking for: " + pattern.Text());
        for (const auto& [number, scene] : frames) {
            if (hasImage(patterns, number))
                continue;

            const vector<Path> names = patterns.front().Names(number);
            const auto found = std::ranges::find_if(names, &File::Exists);
            CheckFile(found == names.end() ? names[0] : *found, minimumSize,
                      deletes ? BadFile::Delete : BadFile::Keep);
            missing.push_back({scene.value_or(number), scene.value_or(number)});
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
    if (IsImage(file, minimumSize)) {
        LogDebug("Checked file: " + file);
        return true;
    }

    const int64 size = File::IsDirectory(file) ? -1 : File::Size(file);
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
