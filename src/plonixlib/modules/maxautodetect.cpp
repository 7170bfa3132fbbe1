// Learns the frames of a 3ds Max scene from the XML job file that the renderer writes for it.

#include <plonix/frameset.h>
#include <plonix/jobfactory.h>
#include <plonix/parameter.h>
#include <plonix/plonixapp.h>
#include <plonix/rendernames.h>
#include <zelk/calltrace.h>
#include <zelk/commandstring.h>
#include <zelk/filestream.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>
#include <zelk/process.h>

#include "modules/max.h"
#include "modules/scenefiles.h"

namespace plonix::maxmodule {
namespace {

Path FindRenderer(const UID& type, const OptionMap& values)
{
    if (const auto own = values.find(p_Executable); own != values.end() && !own->second.Empty())
        return own->second;

    const String option = PlonixApp::GetOptions().GetValue(type.ToString(), p_Executable, String());
    if (!option.Empty())
        return option;

    if (const auto parameter = JobFactory::GetTypeParameterInfo(type, p_Executable))
        return parameter->GetDefault();
    LogWarning("Could not find executable parameter info during AutoDetect??");
    return {};
}

/// The renderer writes the file into its working directory, which is `directory`.
Path CreateJobFile(const Path& renderer, const Path& scene, const Path& directory)
{
    _CallEntry here;

    constexpr int k_Attempts = 10;
    const Path jobFile = directory / scene.Leaf().SwapExtension(".xml");
    const vector<String> command = {renderer.Dequote(), "-writeJobFile", scene.MakeAbsolute()};
    LogStatus("[PX]  Max:  About to wait for: " + JoinCommand(command));

    for (int attempt = 0; attempt < k_Attempts; ++attempt) {
        if (attempt > 0)
            Platform::Sleep(std::chrono::seconds(1));

        Process process(/*options=*/0);
        process.Start(command, directory);
        process.WaitFor();
        if (File::Exists(jobFile))
            return jobFile;
    }
    Exception::Throw("Max", "CreateJobFile", Err::CallFailed,
                     "Failed 10 times to create XML job file");
}

std::optional<FrameRange> ReadJobFile(const Path& jobFile)
{
    std::optional<int> first;
    std::optional<int> last;
    InFile in(jobFile);
    for (int tags = 0; tags < 2 && !in.EndOfFile();) {
        const String line = in.Line().Trim().to_lower();
        const bool isFirst = line.StartsWith("<firstframe>");
        if (isFirst || line.StartsWith("<lastframe>")) {
            (isFirst ? first : last) = line.RightFirst(">").Int();
            ++tags;
        }
    }

    if (!first)
        return std::nullopt;
    return FrameRange{*first, last.value_or(*first)};
}

}

void AutoDetect(const UID& type, const String& changed, OptionMap& values)
{
    if (!(changed %= p_Scene))
        return;

    const Path scene = Path(values[p_Scene]).Dequote();
    values[p_Name] = SceneName(scene);
    if (!File::Exists(scene))
        return;

    Path directory;
    try {
        directory = File::CreateTempDir();
        const Path jobFile = CreateJobFile(FindRenderer(type, values), scene, directory);
        if (const auto frames = ReadJobFile(jobFile))
            values[p_Range] = frames->ToString();
    } catch (const Exception&) {
        LogWarning("... AutoDetect {" + type.ToString() + "} '" + changed + "' failed");
    }
    if (!directory.Empty())
        File::Delete(directory);
}

}
