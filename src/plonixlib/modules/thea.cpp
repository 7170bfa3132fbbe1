// Renders Thea scenes in passes, and merges their images. Users can edit both command lines.

#include <zelk/file.h>

#include "modules/passes.h"

namespace plonix {
namespace {

constexpr const char* p_TheaRenderCommand = "RenderCommand";
constexpr const char* p_TheaMergeCommand = "MergeCommand";

class TheaJob : public PassJob {
    /// Renders and merges use the same program.
    String GetLatestExecutable() override { return ProcessJob::GetLatestExecutable(); }

    String CreateRenderCommand(Path& executable) override
    {
        executable = FindProgram(p_Executable);
        return WrapExecutable(executable)
            + FormatCommand(GetParameterOrOption(p_TheaRenderCommand, /*expand=*/false));
    }

    String CreateMergeCommand(Path& executable) override
    {
        executable = FindProgram(p_MergeExecutable);
        return WrapExecutable(executable)
            + FormatCommand(GetParameterOrOption(p_TheaMergeCommand, /*expand=*/false));
    }

    String GetOutputExtension() const override { return ".img.thea"; }

    /// Searches earlier than other job types do, because the wrapper lies beside the result.
    Path FindProgram(const char* parameter)
    {
        const Path configured = GetParameterPath(parameter);
        if (File::Exists(configured))
            return configured;

        // The configured name may still be found in PATH.
        const Path latest = GetLatestExecutable();
        return latest.Empty() ? configured : latest;
    }

    static String WrapExecutable(const Path& executable)
    {
        const Path wrapper = executable.Branch() / "runthea";
        const bool wrapped = !executable.Branch().Empty() && File::Exists(wrapper);
        return (wrapped ? wrapper.Enquote() + " " : String()) + executable.Enquote() + " ";
    }
};

constexpr ParameterRow k_TheaOverrides[] = {
    {.name = "-maxpasses",
     .niceName = "Maximum Passes",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help = "The maximum number of passes of an unbiased or progressive render."},
    {.name = "-maxsamples",
     .niceName = "Maximum Samples",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help = "The number of samples per pixel at which an unbiased or progressive render ends."},
    {.name = "-timelimit",
     .niceName = "Time Limit",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help =
         "The minutes to spend on each frame. The renderer reaches the best quality that it can "
         "in that time."},
};

constexpr ParameterRow k_TheaRows[] = {
    PassOptionsRow("Thea Options"),
    {.name = p_TheaRenderCommand,
     .niceName = "Render Command",
     .flags = k_PassOption,
     .defaultValue = "-load $(Scene.Enquote) -darkroom -seed $(Seed) -threads $(CPUs) $(Extra) "
                     "-render -save $(RealOutput.Enquote) -console -exit -nosplash -silent",
     .help = "Use this to define the command line used for rendering the images."},
    {.name = p_TheaMergeCommand,
     .niceName = "Merge Command",
     .flags = k_PassOption,
     .defaultValue = "-load $(RealFileL.Enquote) -merge $(RealFileR.Enquote) "
                     "-save $(RealOutput.Enquote) -console -exit -nosplash -silent",
     .help = "Use this to define the command line used for merging the images."},
    {.name = "Extra",
     .niceName = "Render Overrides",
     .type = Parameter::Parameters,
     .flags = Parameter::JobParameter | Parameter::NoParentUpdate,
     .help = "Additional render overrides you can control",
     .subParameters = k_TheaOverrides},
};

constexpr ParameterChange k_TheaChanges[] = {
    {.name = p_Scene,
     .settings = {{Setting::Filter, "Thea Scene Files (*.scn.thea)|*.scn.thea|{All Files}"}}},
    {.name = p_Output,
     .settings = {{Setting::Filter, "Thea Output File (*.img.thea)|*.img.thea|{All Files}"}}},
    {.name = p_FindExecutableWindowsRoots, .defaultValue = R"(C:\Program Files)"},
    {.name = p_FindExecutableWindowsBases, .defaultValue = "Thea, Thea Render"},
    {.name = p_FindExecutableWindowsBinary, .defaultValue = "thea-x64.exe"},
    {.name = p_FindExecutableMacRoots, .defaultValue = "/Applications"},
    {.name = p_FindExecutableMacBinary, .defaultValue = "Thea.app"},
};

constexpr PassProduct k_TheaProduct = {
    .identity = {.className = "Thea",
                 .name = "Thea Render",
                 .aliases = "Thea",
                 .shortHelp = "Render Thea Render scenes",
                 .longHelp = "For more information, see https://www.thearender.com"},
    .executable = "Thea",
    .mergeExecutable = "Thea",
    .leadingRows = k_TheaRows,
    .changes = k_TheaChanges,
};

}

constexpr ModuleLoader TheaLoader = {
    .moduleFile = "Thea",
    .classes = {{k_TheaProduct.identity.className, CreateJobOf<TheaJob>, AutoDetectPasses}},
    .products = {{UID("EE01E431-A313-4315-80E1-27BA0493D2F6")}},
    .createProduct = [](const ProductSection& section) { return k_TheaProduct.Build(section); },
};

}
