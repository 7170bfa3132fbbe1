// Renders Maxwell scenes in passes, and merges their MXI files.

#include <plonix/commandarguments.h>
#include <plonix/groupvalues.h>
#include <plonix/jobfactory.h>
#include <plonix/localcopies.h>
#include <zelk/file.h>
#include <zelk/platform.h>

#include "modules/passes.h"

namespace plonix {
namespace {

constexpr const char* p_MaxwellDisplay = "Display";
constexpr const char* k_Camera = "-camera";

const char* MaxwellDisplaySwitch(int display)
{
    constexpr const char* k_Switches[] = {"-node", "-hide", "-nogui", "-display"};
    return k_Switches[display >= 0 && display < std::ssize(k_Switches) ? display : 0];
}

Path FindLatestMaxwell(const Path& program)
{
    return ProcessJob::FindLatestExecutable(
        {R"(C:\Program Files\Next Limit)", R"(C:\Program Files)",
         R"(C:\Program Files (x86)\Next Limit)", R"(C:\Program Files (x86))"},
        {"Maxwell"}, program);
}

class MaxwellJob : public PassJob {
    String CreateRenderCommand(Path& executable) override
    {
        String line = StartCommand(p_Executable, executable);
        line += " " + Overrides();
        line += FormatCommand(" -nowait [-v:$(Verbose) ] -mxs:$(Scene.Enquote) [-a:$(SubRange) ]");
        line += "-th:" + Threads() + " ";
        line += MaxwellDisplaySwitch(GetParameterString(p_MaxwellDisplay).Int());
        line += StartOrResume(GetParameterPath(p_RealOutput));
        if (!WillBeMerged())
            line += FormatCommand("[ -o:$(ImageOutput.Enquote)]");
        return line;
    }

    String CreateMergeCommand(Path& executable) override
    {
        String line = StartCommand(p_MergeExecutable, executable);
        line += FormatCommand(" -source:$(RealFileL.Enquote) "
                              "-source:$(RealFileR.Enquote) "
                              "-target:$(RealOutput.Enquote)");
        if (!WillBeMerged())
            line += FormatCommand("[ -image:$(ImageOutput.Enquote)]");
        return line;
    }

    String GetOutputExtension() const override { return ".mxi"; }

    String GetLatestRenderExecutable() override { return FindLatestMaxwell("maxwell.exe"); }

    String GetLatestMergeExecutable() override
    {
        const Path preferred = FindLatestMaxwell("mximerge_x64.exe");
        return File::Exists(preferred) ? preferred : FindLatestMaxwell("mximerge.exe");
    }

    /// Quotes paths and cameras with spaces, which the user can have typed without quotes.
    String Overrides() const
    {
        const String typed = FormatCommand("$(Extra)");
        const auto group = JobFactory::GetTypeParameterInfo(Type(), "Extra");
        return !group ? typed
                      : EditGroupValue(*group, typed, [](auto& option, auto&, const String& value) {
                            const Parameter::TYPE type = option.GetType();
                            const bool isName = type == Parameter::File || type == Parameter::Dir
                                || option.GetName() == k_Camera;
                            const bool hasQuotes = value.Contains("\"");
                            return isName && !hasQuotes ? EnquoteArgument(value) : value;
                        });
    }

    /// Returns "0" for all processors.
    String Threads() const
    {
        const String cpus = FormatStringWithParameters("$(CPUs)");
        return std::cmp_equal(cpus.Int(), Platform::GetCPUCount()) ? "0" : cpus;
    }

    String StartOrResume(const Path& mxi)
    {
        const String output = " -mxi:" + EnquoteArgument(mxi);
        if (File::Size(mxi) <= 0 || IsSharedByFrames()
            || !localcopies::IsUpToDate(mxi, GetParameterPath(p_Scene)))
            return output + FormatCommand(" -idcpu:$(Seed)");

        SetNoteAndLog("Maxwell resuming existing MXI file: " + mxi.Leaf(), LogLevel::Warning);
        return output + " -resume:" + EnquoteArgument(mxi);
    }

    /// True if the MXI file can be that of another frame. The frames of a single scene can show
    /// different cameras, and without "Output" only their "ImageOutput" differs.
    bool IsSharedByFrames() const
    {
        const FrameSet frames = FrameSet::Parse(GetParameterString(p_Range));
        return !WillBeMerged() && frames.size() > 1 && GetParameterString(p_Output).Empty()
            && !Get(p_Scene).Contains("$(Frame", /*exact=*/false);
    }
};

constexpr ParameterRow k_MaxwellOverrides[] = {
    {.name = k_Camera,
     .niceName = "Camera",
     .flags = Parameter::Required,
     .help = "The camera to render from, if it is not the scene's active camera."},
    {.name = "-b",
     .niceName = "Bitmaps",
     .type = Parameter::Dir,
     .flags = Parameter::Required,
     .help = "Another directory for the scene's bitmaps. 0 discards all bitmaps."},
    {.name = "-r",
     .niceName = "Resoltion",
     .type = Parameter::Multi,
     .flags = Parameter::Required,
     .help = "Specifies the multi of the render in pixels.",
     .fields = {"Width", "Height"},
     .settings = {{Setting::Separator, "x"}}},
    {.name = "-t",
     .niceName = "Time Limit",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help = "The minutes to spend on each frame. The renderer reaches the best quality that it "
             "can in that time."},
    {.name = "-p:low",
     .niceName = "Low Priority",
     .type = Parameter::None,
     .help = "Runs the renderer at low priority, whatever priority the engine gives the process."},
    {.name = "-script",
     .niceName = "Script Path",
     .type = Parameter::File,
     .flags = Parameter::Required,
     .help = "Load and run a given script (Maxwell 2.0+)"},
    {.name = "-d",
     .niceName = "Display Render",
     .type = Parameter::None,
     .help = "Opens a window and displays the render in progress."},
    {.name = "-color",
     .niceName = "Color space",
     .flags = Parameter::Required,
     .help = "Set the colorspace of the rendered image (Maxwell 2.0+)",
     .choices = {{"srgb"}, {"adobe98"}, {"apple"}, {"pal"}, {"ntsc"}}},
    {.name = "-overridemat",
     .niceName = "Override Material",
     .type = Parameter::File,
     .flags = Parameter::Required,
     .help = "Replaces every material of the scene with the one at this path (Maxwell 2.0+)"},
    {.name = "-defaultmat",
     .niceName = "Default Material",
     .type = Parameter::File,
     .flags = Parameter::Required,
     .help = "Indicate the path to the default material (Maxwell 2.0+)"},
    {.name = "-s",
     .niceName = "Sampling Level",
     .flags = Parameter::Required,
     .help = "The quality level at which the render ends, unless the time limit comes first. The "
             "captured output shows the level that was reached."},
    {.name = "-ml",
     .niceName = "Multilight",
     .type = Parameter::Alternate,
     .help = "Enables multilight, which stores the emitters' information in the MXI file. Versions "
             "before 2.0 cannot switch it off from the command line.",
     .settings = {{Setting::Alternate, "-ml:off"}}},
    {.name = "-ch",
     .niceName = "Channels",
     .flags = Parameter::Required,
     .help = "The channels to export: r render, a alpha, ao opaque alpha, s shadow, m material ID, "
             "o object ID, v motion vector, ro roughness, f Fresnel, z depth (followed by two "
             "distances)."},
    {.name = "-rs",
     .niceName = "Render Engine",
     .type = Parameter::Choice,
     .flags = Parameter::Required,
     .defaultValue = "1",
     .help = "The render engine to use. The default is the production engine.",
     .choices = {{"0", "Preview Engine"}, {"1", "Production Engine"}}},
    {.name = "-v",
     .niceName = "Vignette",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help = "The strength of the vignette, from 0 (none) to 1000 (Maxwell 1 only)",
     .settings = {{Setting::Range, "0|1000"}}},
    {.name = "-dodevignetting",
     .niceName = "Enable Vignetting",
     .type = Parameter::Bool,
     .flags = Parameter::Required,
     .help = "(Maxwell 2.0+)"},
    {.name = "-devignetting",
     .niceName = "Vignetting Value",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help = "Vignette value.(Maxwell 2.0+)"},
    {.name = "-doscattering",
     .niceName = "Enable Scattering",
     .type = Parameter::Bool,
     .flags = Parameter::Required,
     .help = "Enable lens scattering (Maxwell 2.0+)"},
    {.name = "-scattering",
     .niceName = "Scattering Value",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help = "Scattering value, 1 - 100 (Maxwell 2.0+)",
     .settings = {{Setting::Range, "1|100"}}},
};

constexpr int k_MaxwellSetting =
    Parameter::Advanced | Parameter::JobParameter | Parameter::NoParentUpdate;

constexpr ParameterRow k_MaxwellRows[] = {
    PassOptionsRow("Maxwell Options"),
    {.name = "Verbose",
     .niceName = "Verbose Level",
     .type = Parameter::Choice,
     .flags = k_MaxwellSetting,
     .defaultValue = "3",
     .help = "Set the verbosity of the output from the renderer",
     .choices = {{"0", "None"}, {"1", "Errors"}, {"2", "Warnings"}, {"3", "Info"}, {"4", "All"}}},
    {.name = p_MaxwellDisplay,
     .type = Parameter::Choice,
     .flags = k_MaxwellSetting,
     .defaultValue = "0",
     .help = "What the renderer shows while it renders. If the engine runs as a service, nothing "
             "is visible and the GUI view may not work.",
     .choices = {{"0", "Node license"}, {"1", "Hidden"}, {"2", "Console View"}, {"3", "GUI View"}}},
    {.name = "Extra",
     .niceName = "Render Overrides",
     .type = Parameter::Parameters,
     .flags = Parameter::JobParameter,
     .help = "Additional render overrides you can control",
     .settings = {{Setting::InternalSeparator, ":"}},
     .subParameters = k_MaxwellOverrides},
};

constexpr ParameterRow k_MaxwellOutputRows[] = {
    {.name = p_ImageOutput,
     .niceName = "Image Output",
     .type = Parameter::File,
     .flags = Parameter::JobParameter,
     .help = "The full path and name of the final image, in any format that the renderer writes. "
             "The renderer adds the number of each scene. The frames of a single scene need their "
             "number in the name, such as $(Frame.Pad:4).",
     .settings = {{Setting::Prompt, "Specify the path and filename of the rendered image file"}}},
};

constexpr ParameterChange k_MaxwellChanges[] = {
    {.name = p_Scene,
     .settings = {{Setting::Filter, "Maxwell Scene Files (*.mxs)|*.mxs|{All Files}"}}},
    {.name = p_Output, .settings = {{Setting::NiceName, "MXI Output"}}},
    {.name = p_ErrorStarts,
     .defaultValue = "MXS file does not exist;Render Failed;Maxwell:[ERROR]"},
};

constexpr PassProduct k_MaxwellProduct = {
    .identity = {.className = "Maxwell",
                 .name = "Maxwell Light Simulator",
                 .aliases = "maxwell,mx,mxcl",
                 .shortHelp = "Render Maxwell Light Simulator scenes",
                 .longHelp = "For more information, see https://www.maxwellrender.com"},
    .executable = "maxwell",
    .mergeExecutable = "mximerge",
    .leadingRows = k_MaxwellRows,
    .trailingRows = k_MaxwellOutputRows,
    .changes = k_MaxwellChanges,
};

}

constexpr ModuleLoader MaxwellLoader = {
    .moduleFile = "Maxwell",
    .classes = {{k_MaxwellProduct.identity.className, CreateJobOf<MaxwellJob>, AutoDetectPasses}},
    .products = {{UID("644d0701-8027-48e0-8bf8-ea8851a519f2")}},
    .createProduct = [](const ProductSection& section) { return k_MaxwellProduct.Build(section); },
};

}
