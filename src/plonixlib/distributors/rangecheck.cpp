#include <plonix/rangecheck.h>

#include <charconv>

#include <plonix/genericdistributor.h>
#include <plonix/jobfactory.h>
#include <plonix/mergenames.h>
#include <plonix/parameter.h>
#include <plonix/product.h>
#include <plonix/rendernames.h>
#include <plonix/repeatmergedistributor.h>
#include <plonix/slicedistributor.h>
#include <zelk/tokenizer.h>

namespace plonix {
namespace {

[[noreturn]] void Refuse(const String& reason)
{
    Exception::Throw("SequenceDistributor", "CheckRange", Err::BadArgument, reason, /*osError=*/0,
                     String::Null, LogLevel::Info);
}

bool IsSplitByFrames(const Job& job)
{
    return AsSequence(job) || dynamic_cast<const RepeatMerge::Distributor*>(&job.GetDistributor());
}

/// A job that runs once on each engine needs no frames.
bool LacksFrames(const Job& job)
{
    return AsSequence(job) && !dynamic_cast<const GenericDistributor*>(&job.GetDistributor())
        && !job.WorkAvailable();
}

bool LacksSlices(const Job& job)
{
    const auto* slices = dynamic_cast<const SliceDistributor*>(&job.GetDistributor());
    return slices && slices->Slices() < 1;
}

/// Maxwell adds the number of a scene to the name of its image.
bool AddsSceneNumber(const Job& job)
{
    const auto product = JobFactory::GetProduct(job.Type());
    return product && product->Class() == "Maxwell";
}

/// What a frame's units read and write, as far as their names can depend on the frame.
struct FrameFiles {
    String scene;
    OptionMap written; // by what names them, in the words of the refusal
};

FrameFiles FilesOf(const Job& job, int frame)
{
    // References to a map have no effects. Those to a unit could copy files on this machine.
    OptionMap values = job.GetValues().ToMap();
    for (const char* differsInUnits : {p_Frame, p_ID, p_Name, p_Seed, p_RealOutput})
        values[differsInUnits] = std::to_string(frame);
    const auto expand = [&values](const char* name, const String& value) {
        return values[name] = Job::FormatStringWithParameters(value, values);
    };

    FrameFiles files = {.scene = expand(p_Scene, job.Get(p_Scene)), .written = {}};
    String& result = files.written["the name of its output, or without one that of its scene,"];
    result = expand(p_Output, job.GetParameterString(p_Output));
    const String image = expand(p_ImageOutput, job.GetParameterString(p_ImageOutput));
    if (result.Empty() && job.GetParameterString(p_Repeat).Int() <= 1)
        result = AddsSceneNumber(job) ? files.scene + image : image;
    if (result.Empty())
        result = files.scene;

    const auto overrides = JobFactory::GetTypeParameterInfo(job.Type(), p_IndigoOverrides);
    if (!overrides)
        return files;
    OptionMap paths = overrides->SubParam_StringToMap(job.GetParameterString(p_IndigoOverrides));
    for (const Parameter& each : overrides->GetSubParams()) {
        if (each.GetType() == Parameter::File) {
            files.written["its " + each.GetNiceName()] =
                Job::FormatStringWithParameters(paths[each.GetName()], values);
        }
    }
    return files;
}

/// Accepts "1.0", because some programs count frames in fractions.
bool IsWholeNumber(String text)
{
    text.Trim();
    int number = 0;
    const char* const end = text.c_str() + text.Length();
    const auto [rest, error] = std::from_chars(text.c_str(), end, number);
    const std::string_view fraction(rest, end);
    return error == std::errc()
        && (fraction.empty()
            || (fraction[0] == '.' && fraction.find_first_not_of('0', 1) == fraction.npos));
}

bool IsNumberOrPair(const String& entry)
{
    const int dash = entry.Find('-', 1); // the first character can be a sign
    if (dash < 0)
        return IsWholeNumber(entry);
    return IsWholeNumber(entry.Left(dash)) && IsWholeNumber(entry.Mid(dash + 1));
}

}

void CheckRange(const Job& job)
{
    const String range = job.GetParameterString(p_Range);
    if (!IsSplitByFrames(job) || range.Contains("$("))
        return;

    for (StringTokenizer entries(range, ','); entries.HasMore();) {
        const String entry = entries.GetNext().Trim();
        if (!IsNumberOrPair(entry)) {
            Refuse("\"" + entry + "\" in the range of the job '" + job.Name()
                   + "' is neither a whole number nor two joined by \"-\"");
        }
    }
}

void CheckFilesOfFrames(const Job& job)
{
    if (!dynamic_cast<const RepeatMerge::Distributor*>(&job.GetDistributor()))
        return;

    const FrameSet frames = FrameSet::Parse(job.GetParameterString(p_Range));
    if (frames.empty() && FilesOf(job, 1).scene != FilesOf(job, 2).scene) {
        Refuse("The scene of the job '" + job.Name()
               + "' contains the frame number, which belongs in the range. Enter it there, for "
                 "example 7 or 1-24");
    }
    if (frames.size() < 2)
        return;

    OptionMap next = FilesOf(job, *frames.item_after(1)).written;
    for (const auto& [name, file] : FilesOf(job, frames.head()).written) {
        if (!file.Empty() && file == next[name]) {
            Refuse(
                "The job '" + job.Name()
                + "' would write all its frames into the same file. For a single image, clear its "
                  "range. Otherwise "
                + name + " needs the frame number, such as $(Frame.Pad:4)");
        }
    }
}

void CheckFrames(const Job& job)
{
    CheckRange(job);
    if (LacksFrames(job)) {
        Refuse("The job '" + job.Name()
               + "' has no frames to render. Enter its range, for example 1-24");
    }
    if (LacksSlices(job)) {
        Refuse("The job '" + job.Name()
               + "' has no slices to render. Each number of slices must be at least 1");
    }
    CheckFilesOfFrames(job);
}

}
