#include <plonix/renderjob.h>

#include <set>

#include <plonix/framepattern.h>
#include <plonix/jobfactory.h>
#include <plonix/newjob.h>
#include <plonix/parameter.h>
#include <plonix/sequencedistributor.h>
#include <zelk/calltrace.h>
#include <zelk/filefinder.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {
namespace {

constexpr const char* k_FontExtensions[] = {".fon", ".fnt", ".ttf", ".ttc", ".fot", ".otf"};

void GatherFonts(const Path& directory, vector<Path>& fonts)
{
    LogDebug("Looking for fonts to synchronize in folder: " + directory);

    FileFinder entry;
    for (bool found = entry.Find(directory / "*"); found; found = entry.Next()) {
        const String name = entry.Name().Dequote().to_lower();
        if (entry.IsDirectory())
            GatherFonts(entry.Name(), fonts);
        else if (std::ranges::any_of(k_FontExtensions,
                                     [&](auto type) { return name.EndsWith(type); }))
            fonts.push_back(entry.Name());
    }
}

FrameSet FramesOf(const Job& unit)
{
    FrameSet frames;
    frames.InsertRanges(unit.Get(p_SubRange));
    return frames;
}

}

RenderJob::RenderJob() : RenderJob(std::make_unique<SequenceDistributor>()) {}

RenderJob::RenderJob(std::unique_ptr<Distributor> distributor)
    : m_Distributor(std::move(distributor))
{
}

bool RenderJob::PreExecute()
{
    _CallEntry here;

    if (!ValidateResources())
        return false;
    InstallFonts();
    return true;
}

void RenderJob::InstallFonts() const
{
    vector<Path> fonts;
    for (const String& directory :
         {GetParameterString(p_FontSyncFolder), GetOption(p_FontSyncFolder)}) {
        if (!directory.Empty())
            GatherFonts(directory, fonts);
    }
    if (fonts.empty())
        return;

    LogDebug(SFormat("Asking to install %zu fonts", fonts.size()));
    // The result is false for a font that is already installed, and a real failure has been logged.
    for (const Path& font : fonts)
        static_cast<void>(Platform::InstallFont(font));
}

Path RenderJob::DetermineStartDirectory() const
{
    const Path directory = ProcessJob::DetermineStartDirectory();
    return directory.Empty() ? Path(GetParameterString(p_Scene)).Branch().Dequote() : directory;
}

vector<Path> RenderJob::GetPaths(const char* listName) const
{
    vector<Path> paths;
    if (const auto list = JobFactory::GetTypeParameterInfo(Type(), listName)) {
        for (const String& item : list->List_Unpack(Get(listName)))
            paths.push_back(Path(item).Dequote());
    }
    return paths;
}

void RenderJob::ProcessNewFilename(const Path& image)
{
    _CallEntry here;

    Path name = image.Dequote().MakeSlashesLocal();
    if (name.Empty())
        return;
    if (!name.IsAbsolute()) {
        const Path imageDirectory = GetParameterOrOption(p_ImageDir);
        name = (imageDirectory.Empty() ? ProcessJob::DetermineStartDirectory() : imageDirectory)
            / name;
    }
    name = name.Dequote();

    LogInfo("Found output filename: " + name);
    Set(p_ImageFile, name);
    if (std::ranges::count(GetPaths(p_ImageFileList), name) == 0) {
        const String listed = Get(p_ImageFileList);
        Set(p_ImageFileList, listed + (listed.Empty() ? "" : " ") + name.Enquote());
    }

    if (GetParameterOrOption(p_ReportImages).Bool())
        DoWorkParameterChange(p_ImageFile, name);
    else
        LogDebug("... Image reporting is disabled");
}

void RenderJob::ProcessNewFrame(int frame)
{
    for (const FramePattern& pattern : ImagePatterns())
        ProcessNewFilename(pattern.Fill(frame));
}

Path RenderJob::GetSpecifierFromFilename(const Path& name)
{
    const auto match = FramePattern::FromName(name, FramePattern::Minus::IsSign);
    return match ? match->pattern.Text() : String();
}

bool RenderJob::GetFrameFromFilename(const String& name, int& frame)
{
    constexpr std::string_view k_NumberCharacters = "-1234567890";

    const int last = name.ReverseFindOneOf(k_NumberCharacters);
    if (last < 0) {
        LogDebug("No frame number in filename: " + name);
        return false;
    }

    frame = name.Mid(name.ReverseFindOneNotOf(k_NumberCharacters, last) + 1).Int();
    LogDebug(SFormat("Detected frame %d from filename: ", frame) + name);
    return true;
}

String RenderJob::OnChildChange(const Job& unit, const String& name, const String& value)
{
    if ((name %= p_ImageFile) && GetParameterOrOption(p_DetectFormat).Bool()) {
        const bool removed = RemoveDisprovedFormats(unit, value);
        if (AddImageFormat(unit, value) || removed)
            return p_ImageFormat;
    }
    return ProcessJob::OnChildChange(unit, name, value);
}

bool RenderJob::RemoveDisprovedFormats(const Job& unit, const Path& image)
{
    const auto list = JobFactory::GetTypeParameterInfo(Type(), p_ImageFormat);
    if (!list || RenumbersFrames())
        return false;

    const FrameSet frames = FramesOf(unit);
    vector<String> formats = list->List_Unpack(Get(p_ImageFormat));
    const size_t removed = std::erase_if(formats, [&](const Path& format) {
        return FramePattern(format.Dequote()).IsDisprovedBy(image, frames);
    });
    if (removed == 0)
        return false;

    Set(p_ImageFormat, list->List_Pack(formats));
    LogInfo("Removing an image format of Job '" + Name() + "', because Work '" + unit.Name()
            + "' has written: " + image);
    return true;
}

std::optional<FramePattern> RenderJob::DetectPattern(const Job& unit, const Path& image) const
{
    const FrameSet frames = FramesOf(unit);
    const auto candidates = FramePattern::AllFromName(image, frames);
    const String known = Get(p_ImageFormat);
    const bool isKnown = std::ranges::any_of(candidates, [&](const FramePattern::Match& candidate) {
        return known.Contains(candidate.pattern.Text());
    });
    if (candidates.empty() || isKnown)
        return std::nullopt;
    if (RenumbersFrames())
        return candidates.front().pattern;

    const auto* render = dynamic_cast<const RenderJob*>(&unit);
    const vector<Path> images = render ? render->GetPaths(p_ImageFileList) : vector<Path>();
    const std::set<String> reported(images.begin(), images.end());
    const auto hasImage = [&](const FramePattern& pattern, int frame) {
        const Path expected = pattern.Fill(frame);
        return expected == image || reported.contains(expected);
    };

    std::optional<FramePattern> detected;
    for (const auto& [pattern, frame] : candidates) {
        if (!frames.has(frame)
            || !std::ranges::all_of(frames, [&](int each) { return hasImage(pattern, each); }))
            continue;
        if (detected)
            return std::nullopt; // as for frame 1 in "left.0001_cam1.exr"
        detected = pattern;
    }
    return detected;
}

bool RenderJob::AddImageFormat(const Job& unit, const Path& image)
{
    const auto list = JobFactory::GetTypeParameterInfo(Type(), p_ImageFormat);
    const auto detected = DetectPattern(unit, image);
    if (!list || !detected)
        return false;

    const String& pattern = detected->Text();
    const String separator = list->List_GetSeparator();
    for (const char* name : {p_ImageFormat, p_DetectedFormats}) {
        String formats = Get(name);
        AppendSeparated(formats, separator,
                        pattern.Contains(separator) ? '"' + pattern + '"' : pattern);
        Set(name, formats);
    }
    LogInfo("Adding Job '" + Name() + "' image format to '" + pattern + "\n\tfrom Work '"
            + unit.Name() + "' image file: " + image);
    return true;
}

bool RenderJob::RenumbersFrames() const
{
    return !FormatStringWithParameters("$(SequenceBy)$(RenumberStart)$(RenumberBy)").Empty();
}

}
