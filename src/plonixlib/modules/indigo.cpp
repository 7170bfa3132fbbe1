// Renders Indigo scenes in passes, and merges their IGI files.

#include <zelk/commandstring.h>
#include <zelk/filestream.h>
#include <zelk/tokenizer.h>

#include "modules/passes.h"

namespace plonix {
namespace {

constexpr const char* k_SaveIGI = "save_igi";
/// The settings that have a switch of their own. The others are passed as XML.
constexpr const char* k_IndigoSwitches[] = {"o", "halt", "haltspp", "texro", "uexro"};

/// Unlike Parameter::SubParam_StringToMap, this keeps settings that the product does not define.
OptionMap SplitIndigoSettings(const String& packed)
{
    OptionMap settings;
    String* lastValue = nullptr;
    for (const String& piece :
         StringTokenizer(packed, ' ', /*include=*/false, '"', '\0').GetAll()) {
        if (piece.Empty())
            continue;
        if (const int colon = piece.Find(":"); colon >= 0)
            lastValue = &(settings[piece.Left(colon)] = piece.Mid(colon + 1));
        else if (lastValue)
            AppendSeparated(*lastValue, " ", piece);
        else
            lastValue = &settings[piece];
    }
    return settings;
}

String IndigoSettingsArguments(OptionMap settings)
{
    String arguments;
    for (const String name : k_IndigoSwitches) {
        if (const auto setting = settings.extract(name))
            arguments += " -" + name + " " + setting.mapped();
    }

    String xml;
    for (const auto& [name, value] : settings)
        xml += "<" + name + ">" + JoinStrings(SplitCommand(value), " ") + "</" + name + ">";
    return arguments + " --settings " + QuoteArgument(xml);
}

class IndigoJob : public PassJob {
    String CreateRenderCommand(Path& executable) override
    {
        OptionMap settings = ReadSettings();
        settings.try_emplace(k_SaveIGI, "true");

        String line = StartCommand(p_Executable, executable)
            + FormatCommand(" $(Scene.Enquote) -t $(CPUs) -seed $(Seed)");
        if (settings[k_SaveIGI].Bool())
            line += FormatCommand(" -igio $(RealOutput.Enquote)");
        return line + IndigoSettingsArguments(std::move(settings));
    }

    String CreateMergeCommand(Path& executable) override
    {
        return StartCommand(p_MergeExecutable, executable) + " --merge_igi "
            + WriteMergeList().Enquote() + FormatCommand(" $(RealOutput.Enquote)");
    }

    String GetOutputExtension() const override { return ".igi"; }

    OptionMap ReadSettings() const
    {
        // With "$(Scene.Path)", images would lie beside a translated copy, which is deleted.
        const RawValuesScope raw;
        return SplitIndigoSettings(FormatCommand("$(Settings)"));
    }

    Path WriteMergeList() const
    {
        const Path list = GetJobLocalFolder() / (ID().ToString() + ".txt");
        OutFile out(list, File::k_Rewrite);
        out.PutLine(FormatStringWithParameters("$(RealFileL)"));
        out.PutLine(FormatStringWithParameters("$(RealFileR)"));
        out.Flush();
        return list;
    }
};

constexpr const char* k_IndigoExrFilter = "EXR Files (*.exr)|*.exr|{All Files}";

constexpr ParameterRow k_IndigoOverrides[] = {
    {.name = "width",
     .niceName = "Width",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help = "Width of the rendered image in pixels"},
    {.name = "height",
     .niceName = "Height",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help = "Height of the rendered image in pixels"},
    {.name = "halt",
     .niceName = "Time Limit",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help = "Halt the rendering after this many seconds"},
    {.name = "haltspp",
     .niceName = "Sample Per Pixel Limit",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help = "Halt the rendering after this many samples per pixel"},
    {.name = k_SaveIGI,
     .niceName = "Force Save IGI",
     .type = Parameter::Bool,
     .flags = Parameter::Required,
     .defaultValue = "true",
     .help = "Forces the scene to save its IGI file, which merging needs. On by default.",
     .settings = {{Setting::True, "true"}, {Setting::False, "false"}}},
    {.name = "texro",
     .niceName = "Tone Mapped EXR",
     .type = Parameter::File,
     .flags = Parameter::Required | Parameter::Enquote,
     .help = "Path to write tone mapped EXR to",
     .settings = {{Setting::Prompt, "Path to write tone mapped EXR to"},
                  {Setting::Filter, k_IndigoExrFilter}}},
    {.name = "uexro",
     .niceName = "Un-Tone Mapped EXR",
     .type = Parameter::File,
     .flags = Parameter::Required | Parameter::Enquote,
     .help = "Path to write un-tone mapped EXR to",
     .settings = {{Setting::Prompt, "Path to write un-tone mapped EXR to"},
                  {Setting::Filter, k_IndigoExrFilter}}},
    {.name = "o",
     .niceName = "PNG Path",
     .type = Parameter::File,
     .flags = Parameter::Required | Parameter::Enquote,
     .help = "Path to write render PNG to",
     .settings = {{Setting::Prompt, "Path to write render PGN to"},
                  {Setting::Filter, "PNG Files (*.png)|*.png|{All Files}"}}},
};

constexpr ParameterRow k_IndigoRows[] = {
    PassOptionsRow("Indigo Options"),
    {.name = p_IndigoOverrides,
     .niceName = "Render Overrides",
     .type = Parameter::Parameters,
     .flags = Parameter::JobParameter,
     .help = "Additional render overrides you can control",
     .settings = {{Setting::InternalSeparator, ":"}},
     .subParameters = k_IndigoOverrides},
};

constexpr const char* k_IndigoName = "Indigo Renderer";

constexpr ParameterChange k_IndigoChanges[] = {
    {.name = p_Scene,
     .settings = {{Setting::Filter, "Indigo Scene Files (*.igs)|*.igs|{All Files}"}}},
    {.name = p_Output, .settings = {{Setting::NiceName, "IGI Output"}}},
    {.name = p_FindExecutableWindowsRoots,
     .defaultValue = R"(C:\Program Files, C:\Program Files (x86))"},
    {.name = p_FindExecutableWindowsBases, .defaultValue = k_IndigoName},
    {.name = p_FindExecutableWindowsBinary, .defaultValue = "indigo_console.exe"},
    {.name = p_FindExecutableMacRoots, .defaultValue = "/Applications"},
    {.name = p_FindExecutableMacBases, .defaultValue = k_IndigoName},
    {.name = p_FindExecutableMacBinary, .defaultValue = "Indigo.app/Contents/MacOS/IndigoConsole"},
    {.name = p_FindExecutableLinuxRoots, .defaultValue = "/opt"},
    {.name = p_FindExecutableLinuxBases, .defaultValue = k_IndigoName},
    {.name = p_FindExecutableLinuxBinary, .defaultValue = "indigo_console"},
};

constexpr PassProduct k_IndigoProduct = {
    .identity = {.className = "Indigo",
                 .name = k_IndigoName,
                 .aliases = "Indigo",
                 .shortHelp = "Use the Indigo Renderer",
                 .longHelp = "For more information, see https://www.indigorenderer.com"},
    .executable = "indigo_console",
    .mergeExecutable = "indigo_console",
    .leadingRows = k_IndigoRows,
    .changes = k_IndigoChanges,
};

}

constexpr ModuleLoader IndigoLoader = {
    .moduleFile = "Indigo",
    .classes = {{k_IndigoProduct.identity.className, CreateJobOf<IndigoJob>, AutoDetectPasses}},
    .products = {{UID("2602738b-7176-4d8d-aa5c-34ac1dce620d")}},
    .createProduct = [](const ProductSection& section) { return k_IndigoProduct.Build(section); },
};

}
