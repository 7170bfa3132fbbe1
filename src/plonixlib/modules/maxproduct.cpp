// The products of 3ds Max: a frame sequence, and a single frame that is rendered in strips.

#include <plonix/renderjob.h>
#include <plonix/slicedistributor.h>

#include "modules/max.h"
#include "modules/moduleloader.h"

namespace plonix {
namespace maxmodule {
namespace {

constexpr const char* k_LongHelp =
    "Render scenes with the 3D Studio Max command line renderer.This product spawns the Max "
    "commandline rendering program. It will automatically generate a commandline formatted for the "
    "3dsmaxcmd program file.";

constexpr ProductIdentity k_Sequence = {
    .className = "3DS Max (Sequence)",
    .name = "3D Studio Max",
    .aliases = "max,max6",
    .shortHelp = "Render Max scenes",
    .longHelp = k_LongHelp,
};

constexpr ProductIdentity k_Single = {
    .className = "3DS Max (Single)",
    .name = "3D Studio Max (Single Frame)",
    .aliases = "max1,max single",
    .shortHelp = "Render a single frame on multiple machines with Max",
    .longHelp = k_LongHelp,
};

constexpr int k_ModuleOption = Parameter::Advanced | Parameter::Engine | Parameter::NoParamDefault
    | Parameter::JobParameter | Parameter::Option;
constexpr int k_JobValue = Parameter::JobParameter | Parameter::NoParentUpdate;
constexpr int k_Quoted = Parameter::Required | Parameter::Enquote;

constexpr ParameterRow k_ModuleRows[] = {
    {.name = "Max Module Configuration",
     .type = Parameter::Separator,
     .flags = k_ModuleOption,
     .help = "Settings that adjust how Plonix interacts with Max scene files and paths to source "
             "content."},
    {.name = p_CopyLocally,
     .niceName = "Copy Scene Locally",
     .type = Parameter::BoolOverride,
     .flags = k_ModuleOption | Parameter::NoParentUpdate,
     .defaultValue = "no",
     .help = "If set, the scene file (and the scene file only) is copied to the local temp folder "
             "before starting the render"},
    {.name = p_LocalPathFile,
     .niceName = "Create Local Path File",
     .type = Parameter::BoolOverride,
     .flags = k_ModuleOption | Parameter::NoParentUpdate,
     .defaultValue = "yes",
     .help = "If set together with Copy Scene Locally, a local path file is created as well. It "
             "lists the folders under the folder of the original scene."},
};

constexpr ParameterChange k_Changes[] = {
    {.name = p_Scene, .settings = {{Setting::Filter, "Max Scene Files (*.max)|*.max|{All Files}"}}},
    {.name = p_Executable, .addFlags = Parameter::Option | Parameter::Shell},
    {.name = p_FindExecutableWindowsRoots,
     .defaultValue = R"(C:\Program Files\Autodesk, C:\Program Files, )"
                     R"(C:\Program Files (x86)\Autodesk, C:\Program Files (x86))"},
    {.name = p_FindExecutableWindowsBases, .defaultValue = "3ds Max"},
    {.name = p_ErrorStarts, .defaultValue = "Error:"},
    {.name = p_StartupMemoryEngine, .defaultValue = "264/120"},
};

constexpr std::initializer_list<SettingRow> k_OneOrZero = {{Setting::True, "1"},
                                                           {Setting::False, "0"}};

constexpr ParameterRow Toggle(const char* name, const char* niceName, const char* help)
{
    return {.name = name,
            .niceName = niceName,
            .type = Parameter::Bool,
            .flags = Parameter::Required,
            .help = help,
            .settings = k_OneOrZero};
}

constexpr ParameterRow k_Overrides[] = {
    {.name = "Basic Options",
     .type = Parameter::Separator,
     .help = "Options that control how Max runs"},
    {.name = "-cmdFile",
     .niceName = "Command Line Options File",
     .type = Parameter::File,
     .flags = k_Quoted,
     .help = "Command line options in a file",
     .settings = {{Setting::Prompt,
                   "Please select a file with the 3D Studio Max command line options to use"}}},
    {.name = "-rps",
     .niceName = "Render Preset File",
     .type = Parameter::File,
     .flags = k_Quoted,
     .help = "Render Preset file to use",
     .settings = {{Setting::Prompt, "Please select a Render Preset file to use"}}},
    {.name = "-sceneState",
     .niceName = "Load Scene State",
     .flags = k_Quoted,
     .help = "Load a scene state before rendering"},
    {.name = "-batchRender",
     .niceName = "Batch Renders",
     .help = "Renders the enabled batch renders. Leave it blank to render all of them."},
    {.name = "-preRenderScript",
     .niceName = "Pre-render script file",
     .type = Parameter::File,
     .flags = k_Quoted,
     .help = "Pre-render script file",
     .settings = {{Setting::Prompt, "Please select the Pre-render script file."}}},
    {.name = "-postRenderScript",
     .niceName = "Post-render script file",
     .type = Parameter::File,
     .flags = k_Quoted,
     .help = "Post-render script file",
     .settings = {{Setting::Prompt, "Please select the Post-render script file."}}},
    {.name = "-workingFolder",
     .niceName = "Working Folder",
     .type = Parameter::Dir,
     .flags = k_Quoted,
     .help = "The working folder of Max while it renders. This path is not translated.",
     .settings = {{Setting::Prompt, "Please select the working folder."}}},
    {.name = "-dateFormat",
     .niceName = "Date Format",
     .flags = Parameter::Required,
     .help = "The date format of message timestamps"},
    {.name = "-timeFormat",
     .niceName = "Time Format",
     .flags = Parameter::Required,
     .help = "The time format of message timestamps"},

    {.name = "Render Parameters",
     .type = Parameter::Separator,
     .help = "Options that configure the output that gets generated from a Max render."},
    {.name = "-o",
     .niceName = "Output Filename",
     .type = Parameter::File,
     .flags = k_Quoted,
     .help = "Render output filename",
     .settings = {{Setting::Prompt, "Please select the output filename"}}},
    {.name = "-cam", .niceName = "Camera", .flags = k_Quoted, .help = "Render camera"},
    {.name = "-w",
     .niceName = "Dimensions",
     .type = Parameter::Multi,
     .flags = Parameter::Required,
     .help = "Set the rendered image final width and height",
     .fields = {"Width", "Height"},
     .settings = {{Setting::Separator, " -h:"}}},
    {.name = "-pixelAspect",
     .niceName = "Pixel Aspect Ratio",
     .type = Parameter::Float,
     .flags = Parameter::Required,
     .help = "Set the pixel aspect ratio"},
    {.name = "-imageSequenceFile",
     .niceName = "Sequence File Creation",
     .type = Parameter::Choice,
     .flags = Parameter::Required,
     .help = "Image sequence file creation",
     .choices = {{"0", "none"}, {"1", "imsq"}, {"2", "ifl"}}},
    Toggle("-gammaCorrection", "Gamma Correction", "Toggle gamma correction"),
    {.name = "-gammaValueIn",
     .niceName = "Gamma Values",
     .type = Parameter::Multi,
     .flags = Parameter::Required,
     .help = "Set the gamma correction values",
     .fields = {"In", "Out"},
     .settings = {{Setting::Separator, " -gammaValueOut:"}}},
    {.name = "-continueOnError",
     .niceName = "Continue on Errors",
     .type = Parameter::None,
     .help = "If an error is encountered, an attempt to continue is made"},
    Toggle("-videopostJob", "Apply Videopost", "Apply Videopost to the scene"),

    {.name = "Render Flags",
     .type = Parameter::Separator,
     .help = "Options that control the content and quality of the render."},
    Toggle("-rfw", "Render Frame Window", "Show the Render Frame Window during render"),
    Toggle("-skipRenderedFrames", "Skip Rendered Frames", "Skip Rendered Frames"),
    Toggle("-videoColorCheck", "Video Color Check", "Video color check"),
    Toggle("-force2Sided", "Force Double Sided", "Force double sided"),
    Toggle("-renderHidden", "Render Hidden", "Render hidden"),
    Toggle("-atmospherics", "Atmospherics", "Atmospherics"),
    Toggle("-superBlack", "Super Black", "Super black"),
    Toggle("-renderFields", "Render Fields", "Render fields"),
    {.name = "-fieldOrder",
     .niceName = "Field Order",
     .type = Parameter::Choice,
     .flags = Parameter::Required,
     .help = "Field order",
     .choices = {{"even"}, {"odd"}}},
    Toggle("-displacements", "Displacement Mapping", "Displacement Mapping"),
    Toggle("-effects", "Effects", "Render effects"),
    Toggle("-useAreaLights", "Area Lights", "Enable area lights and shadows"),
    Toggle("-useAdvLight", "Use Advanced Lighting", "Use advanced lighting"),
    Toggle("-computeAdvLight", "Compute Advanced Lighting", "Compute advanced lighting"),
    Toggle("-ditherPaletted", "Dithering (Paletted)", "Toggle output dithering (paletted)"),
    Toggle("-ditherTrueColor", "Dithering (True Color)", "Toggle output dithering (true color)"),
    Toggle("-renderElements", "Render Elements", "Toggle render elements"),
};

constexpr ParameterRow TimeLimit(const char* name, const char* niceName, const char* help)
{
    return {name, niceName, Parameter::Int, Parameter::Required, /*defaultValue=*/nullptr, help};
}

constexpr ParameterRow k_TimeLimits[] = {
    TimeLimit("-waitLoad", "Load Timeout", "Timeout (minutes) for max to load"),
    TimeLimit("-waitUnload", "Unload Timeout", "Timeout (minutes) for max to unload"),
    TimeLimit("-waitRender", "Render Timeout", "Timeout (minutes) for max to render"),
};

constexpr ParameterRow k_JobHeading = {
    .name = "Max Job Configuration",
    .type = Parameter::Separator,
    .flags = Parameter::JobParameter,
};

constexpr ParameterRow k_NthFrameRow = {
    .name = p_NthFrame,
    .niceName = "Nth Frame",
    .type = Parameter::Int,
    .flags = k_JobValue,
    .help = "Renders every Nth frame, counted from the lowest frame of the range. Blank means 1.",
};

constexpr ParameterRow k_OverlapRow = {
    .name = p_Overlap,
    .type = Parameter::Int,
    .flags = k_JobValue,
    .defaultValue = "10",
    .help = "The amount of overlap that borders each strip",
};

constexpr ParameterRow k_JobRows[] = {
    {.name = "WorkPath",
     .niceName = "Work Path",
     .type = Parameter::Dir,
     .flags = k_JobValue,
     .help = "Root location for job data folders",
     .settings = {{Setting::Prompt, "Please select the root work directory"}}},
    {.name = "PathFile",
     .niceName = "Path Configuration File",
     .type = Parameter::File,
     .flags = k_JobValue,
     .help = "A path configuration file (.mxp)",
     .settings = {{Setting::Filter, "Path Configuration Files (*.mxp)|*.mxp|{All Files}"},
                  {Setting::Prompt, "Please select a path configuration file"}}},
    {.name = "Extra",
     .niceName = "Render Overrides",
     .type = Parameter::Parameters,
     .flags = k_JobValue,
     .help = "Override other 3D Studio Max rendering options",
     .settings = {{Setting::InternalSeparator, ":"}},
     .subParameters = k_Overrides},
    {.name = "TimeLimits",
     .niceName = "Time Limits",
     .type = Parameter::Parameters,
     .flags = k_JobValue,
     .help = "Max time limits",
     .settings = {{Setting::InternalSeparator, ":"}},
     .subParameters = k_TimeLimits},
};

std::shared_ptr<Product> CreateProduct(const ProductSection& section)
{
    using enum RenderJob::SequenceRows;
    const bool split = section.GetBool("SplitFrame", section.requestedClass == k_Single.className);

    const std::shared_ptr<Product> product = section.NewProduct(split ? k_Single : k_Sequence);
    AddRows(*product, k_ModuleRows);
    RenderJob::FillProduct(*product, split ? Omit : Include);
    if (split)
        SliceDistributor::FillProduct(*product);
    ChangeRows(*product, k_Changes);
    section.SetDefault(*product, p_Executable, "3dsmaxcmd");

    AddRow(*product, k_JobHeading);
    AddRow(*product, split ? k_OverlapRow : k_NthFrameRow);
    AddRows(*product, k_JobRows);
    return product;
}

}
}

constexpr ModuleLoader MaxLoader = {
    .moduleFile = "Max",
    .classes = {{maxmodule::k_Sequence.className, maxmodule::CreateSequenceJob,
                 maxmodule::AutoDetect},
                {maxmodule::k_Single.className, maxmodule::CreateSingleJob, maxmodule::AutoDetect}},
    .products = {{UID("47b476e2-29cb-4af9-a141-2cfd4618c7b9")},
                 {.type = UID("e59d00dd-3c2e-4994-b665-ca5fdcbc92ed"), .splitFrame = true}},
    .createProduct = maxmodule::CreateProduct,
};

}
