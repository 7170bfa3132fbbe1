// The Modo products: a sequence of frames, and one frame in slices.

#include "modules/modojob.h"
#include "modules/moduleloader.h"
#include "modules/scenefiles.h"
#include "modules/slices.h"

namespace plonix {
namespace {

constexpr const char* k_ModoShortHelp = "Render Modo scenes";
constexpr const char* k_ModoLongHelp =
    "Runs Modo's command-line renderer, and builds its command line from the job's parameters.";

constexpr ProductIdentity k_ModoSequence = {
    .className = "Modo (Sequence)",
    .name = "Modo",
    .shortHelp = k_ModoShortHelp,
    .longHelp = k_ModoLongHelp,
};

constexpr ProductIdentity k_ModoSingle = {
    .className = "Modo (Single)",
    .name = "Modo (Single Frame)",
    .shortHelp = k_ModoShortHelp,
    .longHelp = k_ModoLongHelp,
};

constexpr const char* set_ModoSliceImage = "Modo::SliceImage";

const bool k_ModoHandlerInstalled = [] {
    Product::InstallSetHandler(set_ModoSliceImage, SliceImageHandler);
    return true;
}();

constexpr int k_ModoJobValue = Parameter::JobParameter | Parameter::NoParentUpdate;
constexpr int k_ModoOverride = Parameter::Advanced | Parameter::Engine | Parameter::NoParamDefault
    | Parameter::JobParameter | Parameter::Option;

constexpr const char* k_ModoHeadingHelp =
    "Settings specific to how Plonix starts and runs the render process.";

constexpr ParameterRow k_ModoConfigurationRows[] = {
    {.name = "Modo Configuration",
     .type = Parameter::Separator,
     .flags = k_ModoOverride,
     .help = k_ModoHeadingHelp},
    {.name = p_RenderCommands,
     .niceName = "Render commands",
     .type = Parameter::File,
     .flags = k_ModoOverride | Parameter::NoParentUpdate,
     .help = "The commands that start the render. If blank, the default commands are used. If this "
             "is the path of a readable file, each of its lines is formatted with the job's "
             "parameters and sent to the render process. Any other value is split into commands at "
             "its commas."},
};

constexpr ParameterRow k_ModoSliceRows[] = {
    {.name = p_SliceName,
     .niceName = "Slice Image Name",
     .flags = Parameter::Required | k_ModoJobValue,
     .defaultValue = "Slice_$(SliceStart.X)-$(SliceStart.Y)",
     .help = k_SliceNameHelp},
    SlicePairRow("SliceStart", "Slice Start", k_PointFields,
                 "The top left position of this slice (Read only)"),
    SlicePairRow("SliceEnd", "Slice End", k_PointFields,
                 "The bottom right position of this slice (Read only)"),
    {.name = p_Overlap,
     .type = Parameter::Float,
     .flags = k_ModoJobValue,
     .defaultValue = ".01",
     .help = "The amount of overlap that borders each slice"},
    k_CompositeCommandRow,
};

constexpr ParameterRow k_ModoSettingRows[] = {
    {.name = "Modo settings",
     .type = Parameter::Separator,
     .flags = Parameter::JobParameter | Parameter::NoInputDisplay,
     .help = k_ModoHeadingHelp},
    {.name = p_RenderOutputPath,
     .niceName = "Render Output Path",
     .type = Parameter::Dir,
     .flags = k_ModoJobValue,
     .help = "Override the output folder for saving the rendered image files"},
    {.name = p_PassGroup,
     .niceName = "Render Pass Group",
     .flags = k_ModoJobValue,
     .help =
         "If you want to use Modo's render pass system, put the name of the pass group you want "
         "to render here and it will be added to the render command"},
    {.name = "Extra",
     .niceName = "Additional Command",
     .flags = k_ModoJobValue,
     .help = "This is a chance to send any additional commands to Modo after the scene is loaded "
             "and ready and before rendering starts"},
};

constexpr ParameterChange k_ModoChanges[] = {
    {.name = p_Scene,
     .settings = {{Setting::Filter, "Modo Scene Files (*.lxo)|*.lxo|{All Files}"}}},
    {.name = p_FindExecutableWindowsRoots,
     .defaultValue = R"(C:\Program Files\Luxology, C:\Program Files (x86)\Luxology,)"
                     R"(C:\Program Files, C:\Program Files (x86), C:\)"},
    {.name = p_FindExecutableWindowsBases, .defaultValue = "modo\\"},
    {.name = p_FindExecutableWindowsBinary, .defaultValue = "modo_cl.exe"},
    {.name = p_FindExecutableMacRoots, .defaultValue = "/Applications/Luxology, /Applications"},
    {.name = p_FindExecutableMacBases, .defaultValue = "modo.app, Modo.app"},
    {.name = p_FindExecutableMacBinary, .defaultValue = "Contents/MacOS/modo_cl"},
    {.name = p_ErrorStarts, .defaultValue = "-"},
};

std::shared_ptr<Product> CreateModoProduct(const ProductSection& section)
{
    using enum RenderJob::SequenceRows;

    const bool split =
        section.GetBool("SplitFrame", section.requestedClass == k_ModoSingle.className);
    const auto product = section.NewProduct(split ? k_ModoSingle : k_ModoSequence);
    AddRows(*product, k_ModoConfigurationRows);
    RenderJob::FillProduct(*product, split ? Omit : Include);
    if (split) {
        AddSliceRows(*product, set_ModoSliceImage);
        AddRows(*product, k_ModoSliceRows);
    }
    AddRows(*product, k_ModoSettingRows);

    ChangeRows(*product, k_ModoChanges);
    section.SetDefault(*product, p_Executable, "modo_cl");
    return product;
}

void AutoDetectModo(const UID&, const String& changed, OptionMap& values)
{
    if (changed %= p_Scene)
        values[p_Name] = SceneName(values[p_Scene]);
}

}

constexpr ModuleLoader ModoLoader = {
    .moduleFile = "Modo",
    .classes = {{k_ModoSequence.className, CreateModoSequenceJob, AutoDetectModo},
                {k_ModoSingle.className, CreateModoSingleJob, AutoDetectModo}},
    .products = {{UID("4C5D8735-1D15-4BA0-9F38-B80A034A0FC0")},
                 {UID("3fe20756-7028-4ca6-abfb-592eafbfad8d"), /*splitFrame=*/true}},
    .createProduct = CreateModoProduct,
};

}
