// The commands that clients offer on render jobs.

#include <plonix/appqueries.h>
#include <plonix/command.h>
#include <plonix/components.h>
#include <plonix/framepattern.h>
#include <plonix/jobpaths.h>
#include <plonix/newjob.h>
#include <plonix/renderjob.h>
#include <zelk/calltrace.h>
#include <zelk/commandstring.h>
#include <zelk/log.h>
#include <zelk/process.h>
#include <zelk/tokenizer.h>

#include "process/imageformats.h"

namespace plonix {
namespace {

constexpr const char* k_NoFormatsItem = "DISABLED:No image formats found";
constexpr const char* k_ShownImages = "$(SequenceName)"; // expands to itself

std::function<void(const Path&)>& Explorer()
{
    static auto& explore = *new std::function<void(const Path&)>; // never destroyed
    return explore;
}

void Explore(const Path& path, const char* what, const char* ifEmpty)
{
    LogStatus(path.Empty() ? String(ifEmpty) : "Browsing to " + String(what) + ": " + path);
    if (!path.Empty() && Explorer())
        Explorer()(path);
}

/// Returns the name that a part of a pattern stands for, where "%%" is a '%'.
String Unescape(String pattern)
{
    return pattern.Replace("%%", "%");
}

/// `images` goes into arguments that are already split, so that it cannot add any.
void StartViewer(vector<String> command, const Path& images)
{
    Path program = command.empty() ? String::Null : command[0];
    if (!Process::FindExecutableInPATH(program)) {
        String message = command.empty() ? String("No viewer is set.")
                                         : "The viewer '" + program + "' cannot be found.";
        message +=
            " Enter the command of an installed one for this product in PlonixGui, in System > "
            "PlonixGUI Options > Product Options.";
        Exception::Throw("RenderJob", "StartViewer", Err::BadArgument, message, /*osError=*/0,
                         String::Null, LogLevel::Info);
    }
    for (String& argument : command)
        argument.Replace(k_ShownImages, images.Dequote(), /*exact=*/false);
    Process(Process::k_ShowWindow).Start(command);
}

/// Lists "ImageFormat", and then the other patterns of images that were reported. A unit has those of its
/// job, because its own can be older.
String ListImageFormats(const String&, const Job& jobOrUnit)
{
    const auto parent = AppQueries::Current().GetJobByID(jobOrUnit.Parent());
    const Job& job = parent ? *parent : jobOrUnit;
    String formats = job.GetParameterString(p_ImageFormat);
    for (const String& reported : GetReportedFormats(job))
        AppendFormat(formats, ";", reported);
    String items;
    for (const ImageFormat& format : SplitImageFormats(formats, job))
        AppendFormat(items, ";", format.local);
    return items.Empty() ? k_NoFormatsItem : items;
}

/// Lists the image formats with the placeholder that the sequence viewer expects.
String ListViewerSequences(const String& command, const Job& job)
{
    const String formats = ListImageFormats(command, job);
    const String specifier = job.GetParameterOrOption(p_FormatSpecifier);
    if (specifier.Empty())
        return formats;

    const bool repeats =
        specifier.Length() == 1 && job.GetParameterOrOption(p_RepeatSpecifier).Bool();
    String items;
    for (const String& format : StringTokenizer(formats, ';').GetAll()) {
        if (!items.Empty())
            items += ';';
        const String sequence = FramePattern(format).ReplaceConversion([&](int width) {
            return repeats && width > 0 ? String(specifier[0], width) : specifier;
        });
        // A specifier such as "%V" is one of a printf pattern.
        items += specifier.Contains("%") ? sequence : Unescape(sequence);
    }
    return items;
}

const bool k_RenderItemizersInstalled = [] {
    Command::InstallSubMenuItemizer(i_GoToImages, ListImageFormats);
    Command::InstallSubMenuItemizer(i_ViewSequence, ListViewerSequences);
    return true;
}();

}

void RenderJob::SetExploreFolder(std::function<void(const Path&)> explore)
{
    Explorer() = std::move(explore);
}

bool RenderJob::ProcessCommand(const String& command, void* data)
{
    _CallEntry here;

    if (ProcessJob::ProcessCommand(command, data))
        return true;

    if (command == c_ViewCommand) {
        LogStatus("Trying to view frame from: " + Name());
        String viewer = GetParameterOrOption(p_ViewFrame, /*expand=*/false);
        if (!Note().Empty())
            viewer.Replace("$(Note)", k_ShownImages, /*exact=*/false);
        StartViewer(FindViewer(viewer), Note());
    } else if (command == c_ViewSequence) {
        const Path sequence = static_cast<const char*>(data);
        LogStatus("Trying to view sequence:  " + sequence);
        StartViewer(FindViewer(GetParameterOrOption(p_ViewSequence, /*expand=*/false)), sequence);
    } else if (command == c_GoToScene) {
        Explore(GetLocalScene(*this), "scene", "No scene to browse");
    } else if (command == c_GoToImages) {
        Explore(Unescape(static_cast<const char*>(data)), "ImageDir", "No image folder to browse");
    } else if (command == c_Framewatchs) {
        Components::Start(Components::k_Framewatch, ID().ToString());
    } else {
        return false;
    }
    return true;
}

vector<String> RenderJob::FindViewer(const String& viewer)
{
    vector<String> command = SplitCommand(FormatStringWithParameters(viewer));
    if (command.empty())
        return command;

    // A viewer often ships beside the renderer.
    Path program = command[0];
    if (Process::FindExecutableInPATH(program)) {
        command[0] = program.Dequote();
    } else if (const Path renderer = GetLatestExecutable(); !renderer.Empty()) {
        program = renderer.Branch() / program.Leaf();
        if (Process::FindExecutable(program))
            command[0] = program.Dequote();
    }
    return command;
}

}
