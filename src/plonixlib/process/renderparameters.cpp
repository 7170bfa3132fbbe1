#include <plonix/appqueries.h>
#include <plonix/jobhandlers.h>
#include <plonix/parameterrows.h>
#include <plonix/product.h>
#include <plonix/renderjob.h>
#include <plonix/sequencedistributor.h>
#include <zelk/tokenizer.h>

namespace plonix {
namespace {

constexpr const char* get_LastImage = "Get Last Detected Image";
constexpr const char* get_SequenceName = "\"$(SequenceName)\"";
constexpr const char* get_TranslatedScene = "Scene Content Translation";

constexpr int k_RenderValue = Parameter::Advanced | Parameter::JobParameter;
constexpr int k_RenderResult = k_RenderValue | Parameter::NoInputDisplay;
constexpr int k_JobOrEngine = k_RenderValue | Parameter::Engine | Parameter::Option;
constexpr int k_RenderOverride = k_JobOrEngine | Parameter::NoParamDefault;
constexpr int k_ViewerOption = Parameter::Shell | Parameter::Option;

constexpr ParameterRow k_SceneRows[] = {
    {.name = "Render",
     .type = Parameter::Separator,
     .flags = Parameter::JobParameter,
     .help = "Basic details about what is to be rendered."},
    {.name = p_Scene,
     .niceName = "Scene File",
     .type = Parameter::File,
     .flags = Parameter::Required | Parameter::JobParameter | Parameter::NoParentUpdate,
     .help = "The scene file to render. The file must be accessible in a translatable path on all "
             "Engines that will work on it.",
     .settings = {{Setting::Prompt, "Select the scene to render"}},
     .getHandler = get_TranslatedScene},
    {.name = "Advanced Render",
     .type = Parameter::Separator,
     .flags = k_JobOrEngine | Parameter::NoOutputDisplay,
     .help = "Advanced details about what is to be rendered."},
    {.name = p_TranslateSceneContents,
     .niceName = "Translate Scene Contents",
     .type = Parameter::BoolOverride,
     .flags = k_RenderOverride | Parameter::NoParentUpdate,
     .defaultValue = k_No,
     .help = "Asks the engine to translate the scene content script for any paths it finds using "
             "the Plonix path translations you may have configured. "},
};

constexpr ParameterRow k_ImageRows[] = {
    {.name = "Renderer Output Options",
     .type = Parameter::Separator,
     .flags = k_RenderOverride,
     .help = "Settings that affect how Plonix interacts with a render process and automatic "
             "systems that detect the results."},
    {.name = p_ReportImages,
     .niceName = "Report Detected Images",
     .type = Parameter::BoolOverride,
     .flags = k_RenderOverride,
     .defaultValue = k_On,
     .help =
         "Whether the Engine reports the image files it detects to the Master. Turning this off "
         "reduces the network load, but disables the features that need those names. It has no "
         "effect on products whose images are not detected."},
    {.name = p_DetectFormat,
     .niceName = "Auto-detect Image Formats",
     .type = Parameter::BoolOverride,
     .flags = k_RenderOverride,
     .defaultValue = k_On,
     .help =
         "Learns the image filename formats from the files that complete work has written. When "
         "off, the files are still detected and checked, but missing ones are not noticed."},
    {.name = p_CheckImages,
     .niceName = "Check Rendered Files",
     .type = Parameter::BoolOverride,
     .flags = k_RenderOverride,
     .defaultValue = k_On,
     .help = "Asks the Engine to perform a verification on the rendered images before reporting "
             "successfully completed Work"},
    {.name = p_PostJobValidation,
     .niceName = "Post Job Validation",
     .type = Parameter::Bool,
     .flags = Parameter::Master | Parameter::Option,
     .defaultValue = k_Off,
     .help = "Runs a check on the output on the Master when a job finishes and resubmits any bad "
             "frames as a new job"},
    {.name = p_DeleteBadImages,
     .niceName = "Delete Bad Images",
     .type = Parameter::BoolOverride,
     .flags = k_RenderOverride,
     .defaultValue = k_Off,
     .help = "Deletes an image as soon as it fails a unit's check. When off, such files stay on "
             "disk."},
    {.name = p_MinimumImageSize,
     .niceName = "Minimum Image Size",
     .type = Parameter::Int,
     .flags = Parameter::Engine | Parameter::Shell | Parameter::Option,
     .defaultValue = "100",
     .help = "A rendered image must be larger than this number of bytes. The Engine uses it for "
             "\"Check Rendered Files\", and the Master for \"Post Job Validation\"."},
    {.name = p_ImageFormat,
     .niceName = "Image Filename Format",
     .type = Parameter::FileList,
     .flags = k_RenderValue,
     .help = "The filename patterns by which the rendered images are found, with printf flags for "
             "the frame number and separated by semicolons. They do not change how the renderer "
             "names its files, and are normally detected from the files it reports."},
    {.name = p_InitImageFormat,
     .niceName = "Init Image Filename Format",
     .type = Parameter::FileList,
     .flags = k_RenderResult | Parameter::NoOutputDisplay,
     .help = "The filename patterns that the job starts with, for sequences that are known in "
             "advance. Use printf flags for the frame number, and semicolons between patterns."},

    {.name = "Frame Viewer Options",
     .type = Parameter::Separator,
     .flags = k_ViewerOption,
     .help = "Settings that can be used to integrate a frame viewing application with Plonix jobs "
             "for review."},
    {.name = p_ViewFrame,
     .niceName = "View Frame Commandline",
     .flags = k_ViewerOption,
     .help = "The command that shows one rendered image. $(Note) stands for the image file. Any "
             "other parameter can be used as $(Name), and optional text goes in square brackets."},
    {.name = p_ViewSequence,
     .niceName = "View Sequence Commandline",
     .flags = k_ViewerOption,
     .help = "The command that shows an image sequence. $(SequenceName) stands for the sequence's "
             "pattern, as prepared for the viewer. Any other parameter can be used as $(Name)."},
    {.name = p_FormatSpecifier,
     .niceName = "Sequence Format Specifier",
     .flags = k_ViewerOption,
     .help = "Replaces the printf specifier in the pattern that the sequence viewer gets. When "
             "blank, the specifier is passed unchanged."},
    {.name = p_RepeatSpecifier,
     .niceName = "Repeat Format Specifier",
     .type = Parameter::Bool,
     .flags = k_ViewerOption,
     .help = "Repeats the format specifier once for each digit of the frame number's width. When "
             "off, or if the pattern has no width, it is inserted once."},
    {.name = p_FontSyncFolder,
     .niceName = "Sync Font Folder",
     .type = Parameter::Dir,
     .flags = k_JobOrEngine,
     .help = "Synchronizes the fonts installed on the engine to use on a work unit"},
};

constexpr int k_OnAnything = Command::ForParent | Command::ForChild | Command::ForHistory;

constexpr CommandRow k_RenderCommands[] = {
    {.name = c_ViewCommand,
     .flags = Command::ForChild | Command::ForHistory,
     .help = "Attempt to view the most recent frame rendered"},
    {.name = c_ViewSequence,
     .flags = Command::ForParent | Command::ForHistory,
     .help = "Attempt to view a frame sequence from this job",
     .itemizer = i_ViewSequence},
    {.name = c_Framewatchs,
     .flags = Command::ForParent | Command::ForHistory,
     .help = "Open the file sequence cheking program"},
    {.flags = k_OnAnything | Command::Separator},
    {.name = c_GoToScene,
     .flags = k_OnAnything,
     .help = "Open and view the contents of the folder that contains the scene file"},
    {.name = c_GoToImages,
     .flags = k_OnAnything,
     .help = "Open and view the contents of the current Image Directory",
     .itemizer = i_GoToImages},
    {.flags = Command::ForChild | Command::Separator},
};

constexpr ParameterRow k_ImageResultRows[] = {
    {.name = "Results",
     .type = Parameter::Separator,
     .flags = k_RenderResult,
     .help = "Render output detected by Plonix"},
    {.name = p_ImageFile,
     .niceName = "Last Image Filename",
     .type = Parameter::File,
     .flags = k_RenderResult,
     .help = "The last found image filename. With Set, this name is added to the image filename "
             "list and also set as the note. With Get, the last filename from the image filename "
             "list is returned",
     .settings = {{set_AddStringToList_ListName, p_ImageFileList}},
     .getHandler = get_LastImage,
     .setHandler = set_AddStringToList},
    {.name = p_ImageFileList,
     .niceName = "Image File List",
     .type = Parameter::TextList,
     .flags = k_RenderResult,
     .help = "All images found.",
     .settings = {{Setting::Separator, " "}}},
    {.name = p_SequenceName,
     .flags = k_RenderResult | Parameter::NoOutputDisplay,
     .getHandler = get_SequenceName},
};

String GetLastImage(const PlonixObject& object, const String&)
{
    const vector<String> images = StringTokenizer(object.Get(p_ImageFileList), ' ').GetAll();
    return images.empty() ? Path() : Path(images.back()).Dequote();
}

/// Keeps the placeholder in a viewer's command line until the user has chosen a sequence.
String GetSequenceName(const PlonixObject&, const String&)
{
    return "$(SequenceName)";
}

String GetTranslatedScene(const PlonixObject& object, const String& name)
{
    const String scene = object.Get(name);
    const auto* job = dynamic_cast<const Job*>(&object);
    const bool translate = job && AppQueries::Current().IsAnEngine()
        && !Job::AutoTransformsAreDisabled()
        && job->GetParameterOrOption(p_TranslateSceneContents).Bool();
    return translate ? Job::ProcessParameterNameCommands(scene, "TranslateContents", job, nullptr)
                     : scene;
}

const bool k_RenderHandlersInstalled = [] {
    Product::InstallGetHandler(get_LastImage, GetLastImage);
    Product::InstallGetHandler(get_SequenceName, GetSequenceName);
    Product::InstallGetHandler(get_TranslatedScene, GetTranslatedScene);
    return true;
}();

}

void RenderJob::FillProduct(Product& product, SequenceRows sequence)
{
    AddRows(product, k_SceneRows);
    if (sequence == SequenceRows::Include)
        SequenceDistributor::FillProduct(product);
    AddRows(product, k_ImageRows);
    AddRows(product, k_RenderCommands);
    ProcessJob::FillProduct(product);
    AddRows(product, k_ImageResultRows);
}

}
