// Renders with mental ray: one scene file with all frames, or a numbered file for each frame.

#include <plonix/commandarguments.h>
#include <plonix/renderjob.h>
#include <zelk/filestream.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "modules/moduleloader.h"
#include "modules/scenefiles.h"

namespace plonix {
namespace {

class MentalRayJob : public RenderJob {
public:
    bool GetParameter(const String& name, String& value) const override
    {
        if (!(name %= p_ActualScene))
            return RenderJob::GetParameter(name, value);

        const String pattern = GetParameterString(p_SceneNameFormat);
        if (pattern.Empty()) {
            value = EnquoteArgument(GetParameterString(p_Scene));
            return true;
        }

        String subRange;
        if (!GetParameter(p_SubRange, subRange))
            return false;
        value =
            ListSceneFiles(FramePattern(pattern), {FrameRange::Parse(subRange)}, EnquoteArgument);
        return true;
    }

    String CreateCommandLine(Path& executable) override
    {
        executable = FormatStringWithParameters("$(Executable.Dequote)");
        const String options = FormatCommand(" -verbose on -threads $(CPUs)[ $(Extra)] ");
        const String scenes = GetParameterString(p_SceneNameFormat).Empty()
            ? FormatCommand("-render $(SubRange.Start) $(SubRange.End) 1 $(Scene.Enquote)")
            : GetParameterString(p_ActualScene);
        return (executable.Enquote() + options + scenes).Trim();
    }

    void ProcessLine(const String& line) override
    {
        constexpr int k_MessageColumn = 10; // after the module and the thread
        constexpr std::string_view k_ImagePrefix = "progr: writing image file ";

        const String message = line.Mid(k_MessageColumn);
        if (DetectErrorLine(message))
            return;

        if (message.StartsWith("progr: begin")) {
            // Other lines begin a phase, such as "intersection preprocessing".
            const String frame = message.RightLast(" ");
            if (frame.RegexMatch("-?\\d+"))
                ProcessNewFrame(frame.Int());
        } else if (message.StartsWith(k_ImagePrefix) && !HasTypedFormats()) {
            ReportImage(message.Mid(k_ImagePrefix.size()));
        }
    }

private:
    /// Reads "/out/a.tif (frame 1)", or "(rgba) 00 /out/a.tif (frame 1)". The renderer's relative paths
    /// start at its working directory, whatever "ImageDir" is.
    void ReportImage(String text)
    {
        text.RegexReplace("^\\([^)]*\\) \\d+ ", "");
        const Path image = text.LeftLast("(").Trim();
        if (!image.Empty())
            ProcessNewFilename(image.IsAbsolute() ? image
                                                  : ProcessJob::DetermineStartDirectory() / image);
    }
};

/// Returns the last number in the image's name, unless it is a version. A short one after a letter can
/// also be a layer's: in "shot.1002.L1.tif", the longer number between two dots is the frame, and in
/// "shot_7_L1.tif" the number of the scene "shot_7.mi", if that is one of several.
std::optional<FramePattern::Match> FindFrame(const Path& image,
                                             const std::optional<SceneSequence>& scenes)
{
    constexpr int k_UsualLength = 4;

    const auto numbers = FramePattern::AllFromName(image, FramePattern::Minus::IsSeparator);
    if (numbers.empty())
        return std::nullopt;

    const FramePattern::Match& last = numbers.front();
    const auto isLongerBetweenDots = [&](const FramePattern::Match& number) {
        const int end = image.Length() - number.restLength;
        return number.numberLength > last.numberLength && image.Mid(end, 1) == "."
            && image.Mid(end - number.numberLength - 1, 1) == ".";
    };
    if (last.followsLetter && last.numberLength < k_UsualLength) {
        const auto others = std::span(numbers).subspan(1);
        auto frame = std::ranges::find_if(others, isLongerBetweenDots);
        if (frame == others.end() && scenes)
            frame = std::ranges::find(others, scenes->frame, &FramePattern::Match::frame);
        if (frame != others.end())
            return *frame;
    }
    return HasFrameNumber(image) ? std::optional(last) : std::nullopt;
}

/// Reads a statement such as: output "tif" "shot.0007.tif"
std::optional<FramePattern::Match> DetectOutputFormat(const String& line,
                                                      const std::optional<SceneSequence>& scenes)
{
    if (!line.StartsWith("output") || line.Contains("=") || !line.EndsWith("\""))
        return std::nullopt;

    auto match = FindFrame(line.LeftLast("\"").RightLast("\""), scenes);
    if (match) {
        // A number without leading zeros is padded too, to its own length.
        const int digits = SFormat("%d", match->frame).Length();
        match->pattern = FramePattern(match->pattern.ReplaceConversion(
            [&](int width) { return SFormat("%%0%dd", std::max(width, digits)); }));
    }
    return match;
}

/// Sets "ImageFormat" from the first output statement, and returns the frames of all of them.
/// Returns nothing if the scene cannot be read.
std::optional<FrameSet> ReadOutputStatements(const Path& scene,
                                             const std::optional<SceneSequence>& scenes,
                                             OptionMap& values)
{
    try {
        vector<FrameRange> frames;
        for (InFile in(scene); !in.EndOfFile();) {
            if (const auto output = DetectOutputFormat(in.Line().Trim(), scenes)) {
                if (frames.empty())
                    values[p_ImageFormat] = output->pattern.Text();
                frames.push_back({output->frame, output->frame});
            }
        }
        return FrameSet(std::move(frames));
    } catch (const Exception&) {
        LogWarning("Unable to detect image format from mental ray scene: " + scene);
        return std::nullopt;
    }
}

void AutoDetectMentalRay(const UID&, const String& changed, OptionMap& values)
{
    if (!(changed %= p_Scene))
        return;

    const Path scene = values[p_Scene];
    const std::optional<SceneSequence> scenes = SceneSequence::Find(scene, {});
    const std::optional<FrameSet> outputFrames = ReadOutputStatements(scene, scenes, values);
    const bool isWholeScene = outputFrames && outputFrames->size() > 1;
    if (scenes && !isWholeScene) {
        scenes->Describe(values);
        values[p_SceneNameFormat] = scenes->pattern.Text();
        return;
    }

    values[p_Name] = SceneName(scene);
    values[p_SceneNameFormat].Clear();
    if (outputFrames)
        values[p_Range] = outputFrames->as_string();
}

constexpr ProductIdentity k_MRIdentity = {
    .className = "mental ray",
    .name = "mental ray Standalone",
    .aliases = "MR,ray",
    .shortHelp = "Render scenes with the mental ray command line renderer",
    .longHelp = "This product spawns the mental ray commandline rendering program. It will "
                "automatically generate a commandline formatted for the ray.exe program file.",
};

/// A feature that is on unless the job turns it off.
constexpr ParameterRow MRFeature(const char* name, const char* niceName, const char* help)
{
    return {name, niceName, Parameter::Bool, Parameter::Required, "yes", help};
}

constexpr ParameterRow k_MROverrides[] = {
    {.name = "-file_name",
     .niceName = "File Name",
     .flags = Parameter::Required | Parameter::Enquote,
     .help = "The rendered image filename base"},
    {.name = "-file_type",
     .niceName = "File Type",
     .flags = Parameter::Required,
     .help = "The file format for the rendered images",
     // clang-format off
     .choices = {{"rla"}, {"rlb"}, {"pic"}, {"Zpic"}, {"rgb"}, {"jpg"}, {"tif"}, {"tifu"},
                 {"picture"}, {"ppm"}, {"tga"}, {"bmp"}, {"qntpal"}, {"qntntsc"}}},
    // clang-format on
    {.name = "-resolution",
     .niceName = "Resolution",
     .type = Parameter::Multi,
     .flags = Parameter::Required,
     .help = "Set the X and Y pixel dimensions of the final rendered images",
     .fields = {"X", "Y"}},
    {.name = "-samples",
     .niceName = "Samples",
     .type = Parameter::Multi,
     .flags = Parameter::Required,
     .help = "Set the shading sample quality",
     .fields = {"Min", "Max"}},
    {.name = "-shadows",
     .niceName = "Shadows",
     .type = Parameter::Choice,
     .flags = Parameter::Required,
     .defaultValue = "On",
     .help = "Set the shadow calculation type",
     .choices = {{"on", "On"}, {"off", "Off"}, {"so", "Sort"}, {"se", "Segment"}}},
    MRFeature("-trace", "Ray Tracing", "Enable ray tracing"),
    MRFeature("-displace", "Displacemet", "Enable displacement mapping"),
    MRFeature("-volume", "Volumetric Shaders", "Enable volumetric rendering"),
};

constexpr ParameterRow k_MRRows[] = {
    {.name = "mental ray Parameters",
     .type = Parameter::Separator,
     .flags = Parameter::Advanced | Parameter::JobParameter},
    {.name = p_SceneNameFormat,
     .niceName = "Scene Name Format",
     .type = Parameter::File,
     .flags = Parameter::Advanced | Parameter::JobParameter | Parameter::NoParentUpdate,
     .help = "For a sequence of .mi files, the printf pattern of each frame's file name. It is "
             "detected automatically. Leave it blank if the whole scene is in one .mi file."},
    {.name = "Extra",
     .niceName = "Render Overrides",
     .type = Parameter::Parameters,
     .flags = Parameter::JobParameter | Parameter::NoParentUpdate,
     .help = "You can supply any extra parameters for the mental ray commandline here. Be sure not "
             "to add the -verbose, -threads, or -render flags to avoid conflicts with the default "
             "commandline",
     .subParameters = k_MROverrides},
};

constexpr ParameterChange k_MRChanges[] = {
    {.name = p_Scene,
     .settings = {{Setting::Filter, "mental ray Scene Files (*.mi)|*.mi|{All Files}"}}},
    {.name = p_ErrorStarts, .defaultValue = "error: ; fatal:"},
    {.name = p_ErrorDetectPosition, .defaultValue = "1"},
    {.name = p_TranslateSceneContents, .defaultValue = "yes"},
};

std::shared_ptr<Product> CreateMentalRayProduct(const ProductSection& section)
{
    const std::shared_ptr<Product> product = section.NewProduct(k_MRIdentity);
    RenderJob::FillProduct(*product, RenderJob::SequenceRows::Include);
    AddRows(*product, k_MRRows);
    ChangeRows(*product, k_MRChanges);
    section.SetDefault(*product, p_Executable, "ray");
    return product;
}

}

constexpr ModuleLoader MRLoader = {
    .moduleFile = "MentalRay",
    .classes = {{k_MRIdentity.className, CreateJobOf<MentalRayJob>, AutoDetectMentalRay}},
    .products = {{UID("bfe924c1-6d48-422c-bf71-a1305ef75437")}},
    .createProduct = CreateMentalRayProduct,
};

}
