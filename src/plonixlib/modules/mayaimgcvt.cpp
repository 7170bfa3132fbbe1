// Converts image sequences from one format to another with Maya's "imgcvt".

#include <plonix/parameterrows.h>
#include <plonix/product.h>
#include <zelk/format.h>
#include <zelk/tokenizer.h>

#include "modules/mayajob.h"
#include "modules/scenefiles.h"

namespace plonix {
namespace {

constexpr const char* p_InSequence = "InSequence";
constexpr const char* p_OutSequence = "OutSequence";

constexpr ParameterRow k_ImgCvtSequenceRows[] = {
    {.name = "Image Sequences",
     .type = Parameter::Separator,
     .flags = Parameter::JobParameter,
     .help = "Set the input and output image file sequences"},
    {.name = p_InSequence,
     .niceName = "In Sequence",
     .type = Parameter::File,
     .flags = Parameter::Required | Parameter::JobParameter,
     .help = "The input sequence. Selecting one of its files selects the whole sequence."},
    {.name = p_OutSequence,
     .niceName = "Out Sequence",
     .type = Parameter::File,
     .flags = Parameter::Required | Parameter::JobParameter,
     .help = "The output sequence. Selecting one of its files selects the whole sequence."},
};

constexpr ChoiceRows k_ImgCvtFormats = {
    {"als", "Alias"},
    {"bmp", "BMP (Microsoft Windows Bitmap)"},
    {"dds", "DDS"},
    {"gif", "GIF"},
    {"jpg", "JPEG"},
    {"cin", "Kodak Cineon"},
    {"maya", "Maya Image"},
    {"png", "PNG"},
    {"eps", "PostScript (Encapsulated)"},
    {"yuv", "Quantel"},
    {"sgi", "Silicon Graphics"},
    {"si", "Softimage"},
    {"sony", "Sony Playstation"},
    {"tga", "Targa"},
    {"tif", "TIFF"},
    {"rla", "Wavefront RLA"},
    {"xpm", "XPM"},
};

constexpr ParameterRow k_ImgCvtSwitches[] = {
    {.name = "-f",
     .niceName = "Input Format",
     .type = Parameter::Choice,
     .flags = Parameter::Required,
     .help = "The input file format. You only need to add this if imgcvt cannot determine the "
             "format from the extension or file data.",
     .choices = k_ImgCvtFormats},
    {.name = "-t",
     .niceName = "Output Format",
     .type = Parameter::Choice,
     .flags = Parameter::Required,
     .help = "The output file format. You only need to add this if imgcvt cannot determine the "
             "format from the extension or file data.",
     .choices = k_ImgCvtFormats},
    {.name = "-R",
     .niceName = "Output Range",
     .flags = Parameter::Required,
     .help = "The output range specification. You can use this to change or reverse the sequence."},
    {.name = "-V",
     .niceName = "YUV Video Mode",
     .type = Parameter::Choice,
     .flags = Parameter::Required,
     .help = "The Video mode for Quantel YUV format",
     .choices = {{"ntsc", "NTSC"}, {"pal", "PAL"}}},
    {.name = "-C",
     .niceName = "TIFF Compression",
     .type = Parameter::Choice,
     .flags = Parameter::Required,
     .help = "The compression type for TIFF files (default is lzw)",
     .choices = {{"LZW"}, {"NONE"}}},
    {.name = "-q",
     .niceName = "JPEG Quality",
     .type = Parameter::Int,
     .flags = Parameter::Required,
     .help = "The JPEG quality level (0 .. 100; 75 default)",
     .settings = {{Setting::Range, "0|100"}}},
    {.name = "-m",
     .niceName = "Explore Map Format",
     .type = Parameter::None,
     .help = "Explore map format"},
};

constexpr ParameterRow k_ImgCvtOptionsRow = {
    .name = "Options",
    .type = Parameter::Parameters,
    .subParameters = k_ImgCvtSwitches,
};

constexpr int k_HiddenRow = Parameter::NoInputDisplay | Parameter::NoOutputDisplay;

constexpr ParameterChange k_ImgCvtChanges[] = {
    {.name = p_Scene, .addFlags = k_HiddenRow, .removeFlags = ~k_HiddenRow},
    {.name = p_Executable, .defaultValue = "imgcvt"},
    {.name = p_FindExecutableWindowsBinary, .defaultValue = "bin\\imgcvt.exe"},
    {.name = p_FindExecutableMacBinary, .defaultValue = "Maya.app/Contents/bin/imgcvt"},
    {.name = p_FindExecutableLinuxBinary, .defaultValue = "bin/imgcvt"},
};

class ImgCvtJob : public MayaJob {
    /// Quotes paths with spaces. The product's own "CommandString" does not, and existing farms keep
    /// their products.
    String CreateArguments() const override
    {
        const String command = GetParameterOrOption(p_CommandString, /*expand=*/false);
        String arguments;
        bool isQuoted = false;
        for (String part :
             StringTokenizer(command, '"', /*include=*/true, /*quote=*/'\0').GetAll()) {
            for (const String name : {p_InSequence, p_OutSequence}) {
                if (!isQuoted)
                    part.Replace("$(" + name + ")", "$(" + name + ".Enquote)", /*exact=*/false);
            }
            arguments += part;
            isQuoted = !isQuoted;
        }
        return FormatCommand(arguments);
    }
};

/// Returns '#' for four digits, '@' for a number without leading zeros, or else one '@' for each digit.
String ImgCvtPlaceholder(int width, int firstFrame)
{
    const bool isPadded = SFormat("%d", firstFrame).Length() < width;
    return width == 4 ? String("#") : String('@', isPadded ? width : 1);
}

}

std::shared_ptr<Job> CreateImgCvtJob(const UID&)
{
    return std::make_shared<ImgCvtJob>();
}

void AddImgCvtSequenceRows(Product& product)
{
    AddRows(product, k_ImgCvtSequenceRows);
}

void AddImgCvtOptionRows(Product& product)
{
    ChangeRows(product, k_ImgCvtChanges);
    MutableParameterInfo inputFormat = AddRow(product, k_ImgCvtOptionsRow).GetMutableSubParam(0);
    inputFormat.AddChoice("hdr", "Radiance Picture File HDR");
}

void DetectImgCvtSequence(const String& changed, OptionMap& values)
{
    const bool isInput = changed %= p_InSequence;
    if (!isInput && !(changed %= p_OutSequence))
        return;

    const Path image = Path(values[changed]).Dequote();
    if (image.Empty() || image.Leaf().ContainsOneOf("%#@"))
        return;

    const auto sequence = SceneSequence::Find(image, {.needsNeighbour = false});
    if (sequence) {
        values[changed] = sequence->ReplaceFrame(
            [&](int width) { return ImgCvtPlaceholder(width, sequence->frames.first); });
    }
    if (isInput)
        values[p_Range] = sequence ? sequence->frames.ToString() : "1";
}

}
