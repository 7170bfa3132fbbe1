// Renders the compositions of After Effects projects.

#include <plonix/framepattern.h>
#include <plonix/renderjob.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "modules/moduleloader.h"
#include "modules/scenefiles.h"

namespace plonix {
namespace {

constexpr const char* p_Comp = "Comp";

class AfterEffectsJob : public RenderJob {
public:
    String CreateCommandLine(Path& executable) override
    {
        executable = FormatStringWithParameters("$(Executable.Dequote)");
        return executable.Enquote()
            + FormatCommand(" -project $(Scene.Enquote)[ -comp $(Comp.Enquote)]"
                            "[ -s $(SubRange.Start) -e $(SubRange.End)]"
                            " -v ERRORS_AND_PROGRESS $(Extra)");
    }

    void ProcessLine(const String& line) override
    {
        if (DetectErrorLine(line))
            return;
        if (!m_Output)
            m_Output = ReadOutput(line);
        if (const std::optional<int> frame = ReadFrame(line)) {
            if (HasTypedFormats())
                ProcessNewFrame(*frame);
            else if (m_Output)
                ProcessNewFilename(m_Output->Fill(*frame));
        }
    }

private:
    /// Reads "PROGRESS:  Output To: D:\out\[v1]\shot_[####].exr".
    static std::optional<FramePattern> ReadOutput(const String& line)
    {
        constexpr std::string_view k_Prefix = "progress:  output to:";
        if (!line.to_lower().StartsWith(k_Prefix))
            return std::nullopt;

        const String output = line.Mid(k_Prefix.size() + 1);
        const int close = output.ReverseFind("#]") + 1;
        const int open = close > 0 ? output.ReverseFindOneNotOf("#", close - 1) : -1;
        if (open < 0 || output[open] != '[')
            return std::nullopt;

        FramePattern pattern(FramePattern::Escape(output.Left(open))
                             + SFormat("%%0%dd", close - open - 1)
                             + FramePattern::Escape(output.Mid(close + 1)));
        LogInfo("Detected filename format: " + pattern.Text());
        return pattern;
    }

    /// Reads "PROGRESS:  0:00:00:04 (5): 2 Seconds", which counts the unit's frames from 1.
    std::optional<int> ReadFrame(const String& line) const
    {
        constexpr int k_TimecodeStart = 12;
        const int open = line.Find('(');
        if (!line.StartsWith("PROGRESS:") || !(line.EndsWith(" Seconds") || line.EndsWith("Sec"))
            || open <= k_TimecodeStart)
            return std::nullopt;

        const int64 first = FormatStringWithParameters("$(SubRange.Start)").Int();
        return static_cast<int>(first + line.Mid(open + 1).Int() - 1);
    }

    std::optional<FramePattern> m_Output; // as the renderer has announced it
};

void AutoDetectAfterEffects(const UID&, const String& changed, OptionMap& values)
{
    if (!(changed %= p_Scene) && !(changed %= p_Comp))
        return;

    const String& comp = values[p_Comp];
    values[p_Name] = SceneName(values[p_Scene]) + (comp.Empty() ? comp : ": " + comp);
    values[p_ImageFormat].Clear(); // the images of another composition have other names
}

constexpr ProductIdentity k_AEIdentity = {
    .className = "After Effects",
    .name = "AfterEffects",
    .aliases = "AE",
    .shortHelp = "Render AfterEffects scenes",
    .longHelp = "Render scenes with the AfterEffects command line renderer.This product spawns the "
                "AfterEffects command line rendering program. It will automatically generate a "
                "commandline formatted for the AERender program file.",
};

constexpr ParameterRow k_AEOverrides[] = {
    {.name = "-output",
     .niceName = "Output Format",
     .type = Parameter::Dir,
     .flags = Parameter::Required | Parameter::Enquote,
     .help = "The directory in which the rendered images will be stored, and the file format used "
             "to generate the filename. For padded image sequences you can use the [####] syntax "
             "as is."},
    {.name = "-OMtemplate",
     .niceName = "Output Module Template",
     .flags = Parameter::Required | Parameter::Enquote,
     .help = "The template name to use for the render output"},
    {.name = "-RStemplate",
     .niceName = "Render Settings Template",
     .flags = Parameter::Required | Parameter::Enquote,
     .help = "The template name to use for the render settings"},
    {.name = "-mp",
     .niceName = "Enable Multi-Processor",
     .type = Parameter::None,
     .help = "Tells AE to try to use multiple cores at the same time to speed up rendering."},
    {.name = "-mem_usage",
     .niceName = "Memory Utilization",
     .type = Parameter::Multi,
     .flags = Parameter::Required,
     .help = "Settings to control how After Effects will use memory during rendering",
     .fields = {"Image Cache %", "Max Memory %"}},
    {.name = "-reuse",
     .niceName = "Reuse Running program",
     .type = Parameter::None,
     .help = "Allows you to reuse a running instance of After Effects, rather than starting a new "
             "one"},
    {.name = "-close",
     .niceName = "Close behavior",
     .type = Parameter::Choice,
     .help = "Configures what After Effects tries to do when closing a rendered project",
     .choices = {{"DO_NOT_SAVE_CHANGES", "Do not save changes"},
                 {"SAVE_CHANGES", "Save changes"},
                 {"DO_NOT_CLOSE", "Do not close"}}},
    {.name = "-sound",
     .niceName = "Play a Sound",
     .type = Parameter::Bool,
     .flags = Parameter::Required,
     .help = "Have After Effects play a sound when work is done",
     .settings = {{Setting::True, "ON"}, {Setting::False, "OFF"}}},
};

constexpr ParameterRow k_AERows[] = {
    {.name = "After Effects Job Settings",
     .type = Parameter::Separator,
     .flags = Parameter::JobParameter},
    {.name = p_Comp,
     .niceName = "Comp Name",
     .flags = Parameter::JobParameter | Parameter::NoParentUpdate,
     .help = "The name of the comp in the project to render."},
    {.name = "Extra",
     .niceName = "Render Overrides",
     .type = Parameter::Parameters,
     .flags = Parameter::JobParameter | Parameter::NoParentUpdate,
     .help = "Some more optional advanced parameters.",
     .subParameters = k_AEOverrides},
};

constexpr const char* k_AEBases = "Adobe After Effects CC, Adobe After Effects";

constexpr ParameterChange k_AEChanges[] = {
    {.name = p_FindExecutableWindowsRoots,
     .defaultValue = R"(C:\Program Files\Adobe, C:\Program Files, )"
                     R"(C:\Program Files (x86)\Adobe, C:\Program Files (x86))"},
    {.name = p_FindExecutableWindowsBases, .defaultValue = k_AEBases},
    {.name = p_FindExecutableWindowsBinary, .defaultValue = R"(Support Files\aerender.exe)"},
    {.name = p_FindExecutableMacRoots, .defaultValue = "/Applications, /Applications/Adobe"},
    {.name = p_FindExecutableMacBases, .defaultValue = k_AEBases},
    {.name = p_FindExecutableMacBinary, .defaultValue = "aerender"},
    {.name = p_Scene,
     .settings = {{Setting::NiceName, "Project File"},
                  {Setting::Filter, "After Effects Projects (*.aep)|*.aep|{All Files}"}}},
    {.name = p_ErrorStarts,
     .defaultValue = "after effects error: ; after effects can't continue: ; aerender error: ; "
                     "INFO:The following layer dependencies are missing"},
    {.name = p_StartupMessage, .defaultValue = "Starting composition"},
    {.name = p_StartupMessageType, .defaultValue = "Contains"},
    {.name = p_StartupMessageTimeout, .defaultValue = "120"},
    // The progress line of the unit's last frame.
    {.name = p_SuccessMessage, .defaultValue = "($(ActualPacketSize)):"},
    {.name = p_SuccessMessageType, .defaultValue = "Contains"},
    {.name = p_SuccessMessageTimeout, .defaultValue = "10"},
};

std::shared_ptr<Product> CreateAfterEffectsProduct(const ProductSection& section)
{
    const std::shared_ptr<Product> product = section.NewProduct(k_AEIdentity);
    RenderJob::FillProduct(*product, RenderJob::SequenceRows::Include);
    AddRows(*product, k_AERows);
    ChangeRows(*product, k_AEChanges);
    section.SetDefault(*product, p_Executable, "AERender");
    return product;
}

}

constexpr ModuleLoader AELoader = {
    .moduleFile = "AfterEffects",
    .classes = {{k_AEIdentity.className, CreateJobOf<AfterEffectsJob>, AutoDetectAfterEffects}},
    .products = {{UID("EF7F0373-3542-4d1d-80D0-BB8599FA4C63")}},
    .createProduct = CreateAfterEffectsProduct,
};

}
