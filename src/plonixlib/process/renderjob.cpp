#include <plonix/renderjob.h>

#include <plonix/framepattern.h>
#include <plonix/sequencedistributor.h>
#include <zelk/calltrace.h>
#include <zelk/filefinder.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "process/imageformats.h"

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

}

RenderJob::RenderJob() : RenderJob(std::make_unique<SequenceDistributor>()) {}

RenderJob::RenderJob(std::unique_ptr<Distributor> distributor)
    : m_Distributor(std::move(distributor))
{
}

RenderJob::~RenderJob() = default;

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

Path RenderJob::GetImageDirectory() const
{
    const Path directory = GetParameterOrOption(p_ImageDir);
    return directory.Empty() ? ProcessJob::DetermineStartDirectory() : directory;
}

void RenderJob::ProcessNewFilename(const Path& image)
{
    _CallEntry here;

    Path name = image.Dequote().MakeSlashesLocal();
    if (name.Empty())
        return;
    if (!name.IsAbsolute())
        name = GetImageDirectory() / name;
    name = name.Dequote();

    LogInfo("Found output filename: " + name);
    Set(p_ImageFile, name);
    // Most names are new, and searching a list of thousands is cheaper than splitting it.
    const String listed = Get(p_ImageFileList);
    if (!listed.Contains(name)
        || std::ranges::count(ReadPathList(*this, p_ImageFileList), name) == 0) {
        Set(p_ImageFileList, listed + (listed.Empty() ? "" : " ") + name.Enquote());
    }

    if (GetParameterOrOption(p_ReportImages).Bool())
        DoWorkParameterChange(p_ImageFile, name);
    else
        LogDebug("... Image reporting is disabled");
}

void RenderJob::ProcessNewFrame(int frame)
{
    const vector<FramePattern> patterns = ImageFormats::Of(*this).typed;
    for (const FramePattern& pattern : patterns) {
        const vector<Path> names = pattern.Names(frame);
        // "%d" can stand beside the "%04d" of the same files.
        const bool isPadded = std::ranges::any_of(patterns, [&](const FramePattern& other) {
            return std::ranges::count(names.begin() + 1, names.end(), other.Fill(frame)) > 0;
        });
        if (!isPadded)
            ProcessNewFilename(names[0]);
    }
}

bool RenderJob::HasTypedFormats() const
{
    return !ImageFormats::Of(*this).typed.empty();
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

bool RenderJob::SetParameter(const String& name, const String& value)
{
    if (!(name %= p_ReportedFormats))
        return ProcessJob::SetParameter(name, value);
    Set(p_ReportedFormats, value);
    return true;
}

void RenderJob::UpdateFromParent(const Job& parent)
{
    // First, so that no learned pattern is taken for a typed one.
    if (parent.Has(p_DetectedFormats))
        Set(p_DetectedFormats, parent.Get(p_DetectedFormats));
    ProcessJob::UpdateFromParent(parent);
}

}
