// The Maya products. Except for the image converter, they are defined only by "Modules/Maya.ini".

#include <plonix/jobfactory.h>
#include <plonix/modulefile.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "modules/mayajob.h"
#include "modules/moduleloader.h"
#include "modules/scenefiles.h"

namespace plonix {
namespace {

constexpr const char* k_MayaSequenceClass = "Maya (Sequence)";
constexpr const char* k_MayaSingleClass = "Maya (Single)";
constexpr const char* k_ImgCvtClass = "imgcvt";
constexpr UID k_ImgCvtType("fdae3386-7a20-460d-9795-a1adf0f8a841");

constexpr const char* get_MayaSubRange = "Maya::SubRange";

const bool k_MayaSubRangeInstalled = [] {
    Product::InstallGetHandler(get_MayaSubRange, SubRangeHandler);
    return true;
}();

constexpr int k_MayaHeading = Parameter::JobParameter | Parameter::NoInputDisplay;
constexpr int k_MayaJobValue = Parameter::JobParameter | Parameter::NoParentUpdate;
constexpr int k_MayaOverride = Parameter::Advanced | Parameter::Engine | Parameter::NoParamDefault
    | Parameter::JobParameter | Parameter::Option;

// All Maya products

constexpr ParameterRow k_MayaCommandRows[] = {
    {.name = "Executable overrides",
     .type = Parameter::Separator,
     .flags = k_MayaOverride,
     .help = "Settings that allow you to configure how the executable is invoked to start the "
             "render process"},
    {.name = p_CommandString,
     .niceName = "Command Formatting String",
     .flags = k_MayaOverride | Parameter::NoParentUpdate,
     .help = "The arguments that the executable is started with. $(SubRange) stands for the frames "
             "of the work unit, $(SubRange.Start) and $(SubRange.End) for the first and the last, "
             "and $(<name>) for any other parameter. The job's value overrides the engine's "
             "option, which overrides the default from the module file."},
};

constexpr ParameterChange k_MayaCommonChanges[] = {
    {.name = p_FindExecutableWindowsRoots,
     .defaultValue = R"(C:\Program Files\Autodesk, C:\Program Files\Alias, C:\Program Files, )"
                     R"(C:\Program Files (x86)\Autodesk, C:\Program Files (x86)\Alias, )"
                     R"-(C:\Program Files (x86))-"},
    {.name = p_FindExecutableWindowsBases, .defaultValue = "maya"},
    {.name = p_FindExecutableMacRoots,
     .defaultValue = "/Applications/Autodesk, /Applications/Alias, /Applications"},
    {.name = p_FindExecutableMacBases, .defaultValue = "maya"},
    {.name = p_FindExecutableLinuxRoots, .defaultValue = "/usr/autodesk, /usr/alias, /usr/aw"},
    {.name = p_FindExecutableLinuxBases, .defaultValue = "maya"},
    {.name = p_ViewFrame, .defaultValue = "fcheck $(Note.Local.Enquote)"},
};

// The render products

constexpr ParameterChange k_MayaRenderChanges[] = {
    {.name = p_Scene,
     .settings = {{Setting::Filter, "Maya Files (*.ma, *.mb)|*.ma;*.mb|{All Files}"}}},
    {.name = p_Executable, .defaultValue = "Render"},
    {.name = p_FindExecutableWindowsBinary, .defaultValue = "bin\\Render.exe"},
    {.name = p_FindExecutableMacBinary, .defaultValue = "Maya.app/Contents/bin/Render"},
    {.name = p_FindExecutableLinuxBinary, .defaultValue = "bin/Render"},
    {.name = p_SubRange, .settings = {{Setting::GetHandler, get_MayaSubRange}}},
    {.name = p_ViewSequence,
     .defaultValue = "fcheck -n $(Range.Start) $(Range.End) 1 $(SequenceName.Local.Enquote)"},
    {.name = p_FormatSpecifier, .defaultValue = "@"},
    {.name = p_RepeatSpecifier, .defaultValue = k_On},
    {.name = p_ErrorStarts,
     .defaultValue = "Error:;Maya: license was not obtained;Fatal Error;rendering with watermarks "
                     "because of failed authorization:"},
    {.name = p_ErrorDetectPosition, .defaultValue = "1"},
    {.name = p_ErrorIgnores,
     .defaultValue = "Vector; ignored; renderLayerManager.renderLayerId; UI commands"},
};

constexpr ParameterRow k_MayaFileRows[] = {
    {.name = "File Management",
     .type = Parameter::Separator,
     .flags = k_MayaHeading,
     .help = "Settings that control how Maya finds its files and paths."},
    {.name = p_Project,
     .niceName = "Maya Project",
     .type = Parameter::Dir,
     .flags = k_MayaJobValue,
     .help = "The project directory of the scene. If blank, no project is passed to Maya.",
     .settings = {{Setting::Prompt, "Select the maya project directory"}}},
    {.name = p_RenderDir,
     .niceName = "Output Folder",
     .type = Parameter::Dir,
     .flags = k_MayaJobValue,
     .help = "Override the directory where the output files will be saved.",
     .settings = {{Setting::Prompt, "Select the folder where the output will be saved"}}},
};

constexpr ParameterRow k_MayaFrameRows[] = {
    {.name = "Frame Control",
     .type = Parameter::Separator,
     .flags = k_MayaHeading,
     .help = "Settings that control which frames are rendered and how they are numbered."},
    {.name = p_SequenceBy,
     .niceName = "Render by frames",
     .flags = k_MayaJobValue,
     .help =
         "The step from one rendered frame to the next, counted from the lowest frame of the "
         "range. If blank, will default to 1. With a step such as 1.5, the packet size should be "
         "a multiple of it."},
    {.name = p_RenumberStart,
     .niceName = "Renumber Start",
     .flags = k_MayaJobValue,
     .help = "The first number of the renumbered frame files. If blank, the files keep their frame "
             "numbers."},
    {.name = p_RenumberBy,
     .niceName = "Renumber By",
     .flags = k_MayaJobValue,
     .help =
         "Set the increment value for the renumbered frame files. If blank, will default to 1."},
};

constexpr ParameterRow k_MayaRendererRows[] = {
    {.name = p_ImageCheck,
     .niceName = "Image Check Settings",
     .type = Parameter::TextList,
     .flags = Parameter::Advanced,
     .help = "The strings before and after an image's name in the renderer's output, as start/end "
             "pairs separated by semicolons."},
    {.name = p_ImageNotStart,
     .niceName = "Image Not Start",
     .type = Parameter::TextList,
     .flags = Parameter::Advanced,
     .help = "An output line that begins with one of these strings does not name an image."},
    {.name = p_ImageNotEnd,
     .niceName = "Image Not End",
     .type = Parameter::TextList,
     .flags = Parameter::Advanced,
     .help = "An output line that ends with one of these strings does not name an image."},
    {.name = "mental ray",
     .type = Parameter::Separator,
     .flags = k_MayaOverride,
     .help = "Settings that affect the mental ray renderer"},
    {.name = p_mrVerbosity,
     .niceName = "Default Verbosity",
     .type = Parameter::Choice,
     .flags = k_MayaOverride | Parameter::NoParentUpdate,
     .defaultValue = "5",
     .help = "How much mental ray prints. Image names are detected only at a high verbosity, which "
             "can slow down rendering.",
     .choices = {{"", "Default Verbosity"},
                 {"0", "No Messages"},
                 {"1", "Fatal Errors Only"},
                 {"3", "Errors and Warnings Only"},
                 {"5", "Progress (including image filenames)"}}},
    {.name = "Autodesk",
     .type = Parameter::Separator,
     .flags = Parameter::Engine | Parameter::Option,
     .help = "Settings for the Autodesk tools that rendering affects."},
    {.name = p_ReportCrash,
     .niceName = "Enable Crash Reporting",
     .type = Parameter::Bool,
     .flags = Parameter::Engine | Parameter::Option,
     .defaultValue = k_No,
     .help = "Enables Autodesk's crash reporting, which needs a user at the machine."},
    {.name = "Overrides",
     .type = Parameter::Separator,
     .flags = k_MayaHeading,
     .help = "Settings that override the render settings of the scene."},
};

constexpr ParameterRow k_MayaExtraRow = {
    .name = "Extra",
    .niceName = "Render Overrides",
    .type = Parameter::Parameters,
    .flags = k_MayaJobValue,
    .help = "You can supply any extra parameters for the Maya commandline here. Be sure not to add "
            "the -proj, -s, -e, or -n flags to avoid conflicts with the generated commandline",
};

/// The parameters whose default a section can set with a key of the same name.
constexpr const char* k_MayaDefaultKeys[] = {
    p_CompositeCommand, p_ErrorStarts, p_ErrorIgnores, p_ImageCheck,
    p_ImageNotStart,    p_ImageNotEnd, p_mrVerbosity,
};

/// These replace whatever the module file has for the image converter.
constexpr SettingRow k_ImgCvtKeys[] = {
    {"Name", "imgcvt"},
    {"Help", "Convert images to diffeent formats using imgcvt"},
    {"LongHelp", "Convert images to different formats using imgcvt"},
    {"CommandLine", "$(Options)[ -r $(SubRange)] $(InSequence) $(OutSequence)"},
    {"DefaultEnabled", "Yes"},
    {"OverrideDefault", ""},
    {"OverrideFlags", ""},
};

String MayaClassOf(const ProductSection& section)
{
    if (!section.requestedClass.Empty())
        return section.requestedClass;
    if (section.type == k_ImgCvtType)
        return k_ImgCvtClass;
    return section.GetBool("SingleImage", false) ? k_MayaSingleClass : k_MayaSequenceClass;
}

/// Maya's sections name their help and aliases differently from those of the other modules.
std::shared_ptr<Product> NewMayaProduct(const ProductSection& section)
{
    const auto product = std::make_shared<Product>(MayaClassOf(section), section.type);
    product->SetName(section.Get("Name", section.type.ToString()));
    product->SetHelp(section.Get("Help"), section.Get("LongHelp"));
    product->SetDefaultEnabled(section.GetBool("DefaultEnabled", true));
    for (const String& alias : SplitAndTrim(section.Get("Shortcuts"), ","))
        product->AddAlias(alias);
    return product;
}

void AddMayaCommonRows(Product& product, const ProductSection& section)
{
    using enum RenderJob::SequenceRows;

    AddRows(product, k_MayaCommandRows);
    product.GetMutableParam(p_CommandString).SetDefault(section.Get("CommandLine"));
    RenderJob::FillProduct(product, product.Class() == k_MayaSingleClass ? Omit : Include);
    ChangeRows(product, k_MayaCommonChanges);
}

void AddMayaRenderRows(Product& product, const ProductSection& section)
{
    ChangeRows(product, k_MayaRenderChanges);
    AddRows(product, k_MayaFileRows);
    if (product.Class() == k_MayaSingleClass)
        AddMayaSliceRows(product);
    else
        AddRows(product, k_MayaFrameRows);
    AddRows(product, k_MayaRendererRows);

    for (const char* name : k_MayaDefaultKeys) {
        if (section.file.HasKey(section.name, name))
            section.SetDefault(product, name, k_Empty);
    }

    if (section.file.HasKey(section.name, k_MayaExtraRow.name)) {
        const MutableParameterInfo extra = AddRow(product, k_MayaExtraRow);
        for (const String& definition : SplitAndTrim(section.Get(k_MayaExtraRow.name), ","))
            SLoadParameter(definition, section.file, extra);
    }
}

std::shared_ptr<Product> CreateMayaProduct(const ProductSection& section)
{
    const std::shared_ptr<Product> product = NewMayaProduct(section);
    if (product->Class() == k_ImgCvtClass) {
        AddImgCvtSequenceRows(*product);
        AddMayaCommonRows(*product, section);
        AddImgCvtOptionRows(*product);
    } else {
        AddMayaCommonRows(*product, section);
        AddMayaRenderRows(*product, section);
    }
    return product;
}

void InstallMayaSection(const ProductSection& section)
{
    const String prefix = section.file.Filename() + ": Type {" + section.type.ToString();
    if (section.Get("Name").Empty())
        LogWarning(prefix + "} has no name... ignoring");
    else if (section.Get("CommandLine").Empty())
        LogWarning(prefix + "} has no command line... ignoring");
    else
        JobFactory::InstallProduct(MayaLoader.Build(section));
}

void LoadMayaProducts()
{
    _CallEntry here;

    try {
        IniFile file(File::GetAppDir() / "Modules" / "Maya.ini", /*altFolders=*/true);
        for (const auto& [key, value] : k_ImgCvtKeys)
            file.SetValue(k_ImgCvtType.ToString(), key, String(value));
        for (const ProductSection& section : ProductSection::AllOf(file))
            InstallMayaSection(section);
    } catch (const Exception&) {
        LogWarning("Unable to load Maya module initialization file");
    }
}

/// Returns the innermost directory above the scene that has a workspace file, or an empty path.
Path FindMayaProject(const Path& scene)
{
    for (Path directory = scene.Branch(); !directory.CutRoot().Empty();
         directory = directory.Branch()) {
        if (File::Exists(directory / "workspace.mel"))
            return directory;
    }
    return {};
}

void AutoDetectMaya(const UID&, const String& changed, OptionMap& values)
{
    if (!(changed %= p_Scene))
        return DetectImgCvtSequence(changed, values);

    const Path scene = Path(values[p_Scene]).Dequote();
    values[p_Name] = SceneName(scene);
    if (const Path project = FindMayaProject(scene); !project.Empty()) {
        values[p_Project] = project;
        values[p_Name].Insert(0, project.Leaf() + ": ");
    }
}

}

constexpr ModuleLoader MayaLoader = {
    .classes = {{k_MayaSequenceClass, CreateJobOf<MayaJob>, AutoDetectMaya},
                {k_MayaSingleClass, CreateMayaSingleJob, AutoDetectMaya},
                {k_ImgCvtClass, CreateImgCvtJob, AutoDetectMaya}},
    .createProduct = CreateMayaProduct,
    .customLoad = LoadMayaProducts,
};

}
