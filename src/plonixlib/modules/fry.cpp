// Renders Fryrender scenes in passes, and merges their DSI files.

#include "modules/passes.h"

namespace plonix {
namespace {

class FryJob : public PassJob {
    String CreateRenderCommand(Path& executable) override
    {
        String line = StartCommand(p_Executable, executable);
        // Unlike frycmd, the graphical program would wait for a user.
        if (executable.Leaf(/*withExtension=*/false) %= "fryrender")
            line += " -start -quit -minimized";
        line += FormatCommand(
            " $(Extra) -threads:$(CPUs) -scene:$(Scene.Enquote)[ -dsi:$(RealOutput.Enquote)]");
        if (!WillBeMerged())
            line += FormatCommand("[ -rgb:$(ImageOutput.Enquote)]");
        return line;
    }

    String CreateMergeCommand(Path& executable) override
    {
        return StartCommand(p_MergeExecutable, executable)
            + FormatCommand(
                   " -merge:$(RealFileL.Enquote) $(RealFileR.Enquote) $(RealOutput.Enquote)");
    }

    String GetOutputExtension() const override { return ".dsi"; }
};

constexpr ParameterRow k_FryOverrides[] = {
    {.name = "-w",
     .niceName = "Resolution",
     .type = Parameter::Multi,
     .flags = Parameter::Required,
     .help = "Specifies the size of the render in pixels.",
     .fields = {"Width", "Height"},
     .settings = {{Setting::Separator, " -h:"}}},
    {.name = "-camera",
     .niceName = "Camera",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help = "Specify the camera you want to render from."},
    {.name = "-minutes",
     .niceName = "Time Limit",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help =
         "The minutes to spend on each frame. The renderer reaches the best quality that it can "
         "in that time."},
    {.name = "-passes",
     .niceName = "Sampling Level",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help = "The quality level at which the render ends, unless the time limit comes first. The "
             "captured output shows the level that was reached."},
    {.name = "-ch",
     .niceName = "Channels",
     .flags = Parameter::Required,
     .help =
         "The layers to export, one letter each: C render, A alpha, O object ID, M material ID, "
         "T matte and shadow, D depth, K mask, V velocity buffer, B ambient occlusion."},
};

constexpr ParameterRow k_FryRows[] = {
    PassOptionsRow("Fry Options"),
    {.name = "Extra",
     .niceName = "Render Overrides",
     .type = Parameter::Parameters,
     .flags = Parameter::JobParameter,
     .help = "Additional render overrides you can control",
     .settings = {{Setting::InternalSeparator, ":"}},
     .subParameters = k_FryOverrides},
};

constexpr ParameterRow k_FryOutputRows[] = {
    {.name = "ImageOutput",
     .niceName = "RGB Output",
     .type = Parameter::File,
     .flags = Parameter::JobParameter,
     .help =
         "The full path and name of the final image, if \"Repeat\" is 1. Fryrender cannot write "
         "it when it merges passes. If the job has a range, the name needs the frame, such as "
         "$(Frame.Pad:4).",
     .settings = {{Setting::Prompt, "Specify the path and filename of the rendered image file"}}},
};

constexpr ParameterChange k_FryChanges[] = {
    {.name = p_Scene, .settings = {{Setting::Filter, "Fry Scene Files (*.fry)|*.fry|{All Files}"}}},
    {.name = p_Output, .settings = {{Setting::NiceName, "DSI Output"}}},
    {.name = p_FindExecutableWindowsRoots,
     .defaultValue = R"(C:\Program Files\randomcontrol, C:\Program Files, )"
                     R"(C:\Program Files (x86)\randomcontrol, C:\Program Files (x86), )"
                     R"(C:\randomcontrol)"},
    {.name = p_FindExecutableWindowsBases, .defaultValue = "fryrender, Fry"},
    {.name = p_FindExecutableWindowsBinary, .defaultValue = R"(tools*\frycmd.exe)"},
    {.name = p_FindExecutableMacRoots,
     .defaultValue = "/Applications/randomcontrol, /Applications"},
    {.name = p_FindExecutableMacBases, .defaultValue = "fryrender, Fry"},
    {.name = p_FindExecutableMacBinary, .defaultValue = "frycmd"},
};

constexpr PassProduct k_FryProduct = {
    .identity = {.className = "Fry",
                 .name = "Fryrender",
                 .aliases = "Fry",
                 .shortHelp = "Render Fryrender scenes",
                 .longHelp = "For more information, see https://www.randomcontrol.com"},
    .executable = "frycmd",
    .mergeExecutable = "frycmd",
    .leadingRows = k_FryRows,
    .trailingRows = k_FryOutputRows,
    .changes = k_FryChanges,
};

}

constexpr ModuleLoader FryLoader = {
    .moduleFile = "Fry",
    .classes = {{k_FryProduct.identity.className, CreateJobOf<FryJob>, AutoDetectPasses}},
    .products = {{UID("26BD6DFF-1F01-4cd3-A326-94722F132039")}},
    .createProduct = [](const ProductSection& section) { return k_FryProduct.Build(section); },
};

}
