// Renders Nuke scripts.

#include <plonix/commandarguments.h>
#include <plonix/localcopies.h>
#include <plonix/renderjob.h>
#include <zelk/filestream.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "modules/moduleloader.h"
#include "modules/scenefiles.h"

namespace plonix {
namespace {

constexpr const char* p_InteractiveLicense = "InteractiveLicense";
constexpr const char* p_NukeVerbose = "Verbose";

class NukeJob : public RenderJob {
public:
    String CreateCommandLine(Path& executable) override
    {
        executable = FormatStringWithParameters("$(Executable.Dequote)");
        const String writeNode = FormatCommand("[-X $(WriteNode.Enquote)]");

        String line = executable.Enquote() + ' ' + (writeNode.Empty() ? "-x" : writeNode);
        if (GetOption(p_InteractiveLicense).Bool())
            line += " -i";
        line += FormatCommand(" [$(Extra) ]-m $(CPUs) ");
        if (GetParameterOrOption(p_NukeVerbose).Bool())
            line += "-V ";
        const Path scene =
            localcopies::LinkedCopy(*this, GetParameterString(p_Scene), Get(p_Scene));
        return line + "-- " + EnquoteArgument(scene)
            + FormatCommand("[ $(argv) ][ $(SubRange.Start),$(SubRange.End)]");
    }

    /// Reads "Writing /out/comp.0101.exr took 2.5 seconds".
    void ProcessLine(const String& line) override
    {
        constexpr std::string_view k_Prefix = "Writing ";
        if (DetectErrorLine(line) || !line.StartsWith(k_Prefix) || !line.EndsWith(" seconds"))
            return;

        const String rest = Path(line.Mid(k_Prefix.size())).MakeSlashesLocal();
        const int end = rest.ReverseFind(" took ");
        if (end > 0 && rest.Left(end) != Get(p_ImageFile))
            ProcessNewFilename(rest.Left(end));
    }

    /// Looks for `[lindex [split [value root.name] /] 2]`, and for `[lrange ... 0 2]`.
    bool SceneCountsFolders(const Path& scene, size_t number) const override
    {
        const String index = ' ' + std::to_string(number) + ']';
        for (InFile in(scene); !in.EndOfFile();) {
            String line = in.Line();
            // Another index can stand between the path and this one.
            line.Replace(index, "\n").ReplaceAny(R"(] \"{}0123456789)", "");
            if (line.Contains("root.name/\n") || line.Contains("filesplit[valueroot.name\n"))
                return true;
        }
        return false;
    }
};

struct NukeFrames {
    std::optional<int> first;
    std::optional<int> last;
};

NukeFrames ReadNukeFrames(const Path& script)
{
    NukeFrames frames;
    try {
        for (InFile in(script); !(frames.first && frames.last) && !in.EndOfFile();) {
            const String line = in.Line().Trim();
            if (!frames.first && line.StartsWith("first_frame")) {
                frames.first = line.Mid(sizeof "first_frame").Int();
                LogInfo(SFormat("Found first frame: %d", *frames.first));
            } else if (!frames.last && line.StartsWith("last_frame")) {
                frames.last = line.Mid(sizeof "last_frame").Int();
                LogInfo(SFormat("Found last frame: %d", *frames.last));
            } else if ((frames.first || frames.last) && line.StartsWith("}")) {
                break; // other nodes have frames of their own
            }
        }
        // Scripts omit values that equal Nuke's defaults.
        frames.first = frames.first.value_or(1);
    } catch (const Exception&) {
        // The script may exist only on the engines.
    }
    return frames;
}

void AutoDetectNuke(const UID&, const String& changed, OptionMap& values)
{
    if (!(changed %= p_Scene))
        return;

    const Path script = values[p_Scene];
    if (const auto [first, last] = ReadNukeFrames(script); first)
        values[p_Range] = FrameRange{*first, std::max(*first, last.value_or(*first))}.ToString();
    if (const String name = SceneName(script); !name.Empty())
        values[p_Name] = name;
}

constexpr ProductIdentity k_NukeIdentity = {
    .className = "Nuke",
    .name = "Nuke",
    .shortHelp = "Render scenes with the Nuke commandline renderer",
    .longHelp = "This product spawns the Nuke commandline rendering program",
};

constexpr int k_NukeOption = Parameter::Option | Parameter::Engine;
constexpr int k_NukeValue = Parameter::JobParameter | Parameter::NoParentUpdate;

constexpr ParameterRow k_NukeOptionRows[] = {
    {.name = "Nuke Options",
     .type = Parameter::Separator,
     .flags = k_NukeOption | Parameter::JobParameter | Parameter::Advanced,
     .help = "Settings specific to how the Nuke process is run during a render."},
    {.name = p_InteractiveLicense,
     .niceName = "Interactive License",
     .type = Parameter::Bool,
     .flags = k_NukeOption,
     .defaultValue = "no",
     .help = "Use interactive license for rendering, instead of render license."},
    {.name = p_NukeVerbose,
     .niceName = "Verbose Output",
     .type = Parameter::BoolOverride,
     .flags = k_NukeOption | k_NukeValue | Parameter::Advanced,
     .defaultValue = "true",
     .help = "Turn on verbose output from Nuke, used for detecting filenames and reporting errors"},
};

constexpr ParameterRow k_NukeOverrides[] = {
    {.name = "-c",
     .niceName = "Cache limit",
     .flags = Parameter::Required,
     .help = "Limit the cache memory usage, where size equals a number in bytes. You can specify a "
             "different unit by appending k (kilobytes), M (megabytes), or G (gigabytes) after "
             "size."},
    {.name = "-f",
     .niceName = "Full Resolution",
     .type = Parameter::None,
     .help = "Open script at full resolution. Disables Proxy Mode."},
    {.name = "-l",
     .niceName = "Linear Transfer",
     .type = Parameter::None,
     .help = "Apply linear transfer to the opened script file."},
    {.name = "-p",
     .niceName = "Enable Proxy Mode.",
     .type = Parameter::None,
     .help = "Disable proxy mode."},
};

constexpr ParameterRow k_NukeJobRows[] = {
    {.name = "Nuke Parameters",
     .type = Parameter::Separator,
     .flags = Parameter::JobParameter,
     .help = "Settings that control what Nuke renders in a given script, or overrides options "
             "configured in the scene file."},
    {.name = "WriteNode",
     .niceName = "Write Node",
     .flags = k_NukeValue,
     .help = "Render only the given write node. Leave blank to render all write nodes"},
    {.name = "argv",
     .niceName = "argv Arguments",
     .flags = k_NukeValue,
     .help = "Anything here can be used by [argv n] expressions to provide changing arguments to "
             "the script. Each must start with a non-digit to avoid confusion with the frame "
             "ranges. See the Nuke command line documentation for more information."},
    {.name = "Extra",
     .niceName = "Render Overrides",
     .type = Parameter::Parameters,
     .flags = k_NukeValue,
     .help = "Additional renderer controls",
     .subParameters = k_NukeOverrides},
};

constexpr ParameterChange k_NukeChanges[] = {
    {.name = p_Scene, .settings = {{Setting::Filter, "Nuke Scene Files (*.nk)|*.nk|{All Files}"}}},
    {.name = p_FindExecutableWindowsRoots,
     .defaultValue = R"(C:\Program Files, C:\Program Files (x86))"},
    {.name = p_FindExecutableWindowsBases, .defaultValue = "Nuke"},
    {.name = p_FindExecutableWindowsBinary, .defaultValue = "nuke*.exe"},
    {.name = p_FindExecutableMacRoots, .defaultValue = "/Applications"},
    {.name = p_FindExecutableMacBases, .defaultValue = "Nuke"},
    {.name = p_FindExecutableMacBinary, .defaultValue = "Nuke*"},
    {.name = p_FindExecutableLinuxRoots, .defaultValue = "/usr/local, /usr, /opt"},
    {.name = p_FindExecutableLinuxBases, .defaultValue = "Nuke"},
    {.name = p_FindExecutableLinuxBinary, .defaultValue = "nuke*"},
    {.name = p_ErrorStarts, .defaultValue = "ERROR:"},
    {.name = p_ErrorDetectPosition, .defaultValue = "on"},
    {.name = p_TranslateSceneContents, .defaultValue = "yes"},
};

std::shared_ptr<Product> CreateNukeProduct(const ProductSection& section)
{
    const std::shared_ptr<Product> product = section.NewProduct(k_NukeIdentity);
    AddRows(*product, k_NukeOptionRows);
    RenderJob::FillProduct(*product, RenderJob::SequenceRows::Include);
    AddRows(*product, k_NukeJobRows);
    ChangeRows(*product, k_NukeChanges);
    section.SetDefault(*product, p_Executable, "nuke");
    return product;
}

}

constexpr ModuleLoader NukeLoader = {
    .moduleFile = "Nuke",
    .classes = {{k_NukeIdentity.className, CreateJobOf<NukeJob>, AutoDetectNuke}},
    .products = {{UID("DFD3EA42-D630-4326-A33B-9B9125F9B7EA")}},
    .createProduct = CreateNukeProduct,
};

}
