#include "modules/mayajob.h"

#include <cmath>

#include <plonix/frameset.h>
#include <plonix/jobfactory.h>
#include <zelk/format.h>

namespace plonix {
namespace {

vector<String> DefaultItemsOf(const UID& type, const char* name)
{
    const auto list = JobFactory::GetTypeParameterInfo(type, name);
    return list ? list->List_Unpack(list->GetDefault()) : vector<String>();
}

/// Returns what the line has between the two parts of `check`.
std::optional<String> ApplyImageCheck(const String& check, const String& line)
{
    const String start = check.LeftFirst("/");
    const int found = line.Find(start);
    if (found < 0)
        return std::nullopt;

    const int begin = found + start.Length();
    const String end = check.Mid(start.Length() + 1);
    if (end.Empty())
        return line.Mid(begin);
    const int length = line.ReverseFind(end) - begin;
    return length > 0 ? std::optional(line.Mid(begin, length)) : std::nullopt;
}

/// The renderer reports the even and odd fields of an interlaced image under the image's name followed
/// by 'e' or 'o'. It can delete them after it has merged them into the image.
Path MergedImage(const Path& reported)
{
    return reported.EndsWithOneOf("eo") ? Path(reported.Left(reported.Length() - 1)) : reported;
}

}

MayaImageInfo::MayaImageInfo(const UID& type)
    : m_Checks(DefaultItemsOf(type, p_ImageCheck)),
      m_NotStarts(DefaultItemsOf(type, p_ImageNotStart)),
      m_NotEnds(DefaultItemsOf(type, p_ImageNotEnd))
{
}

Path MayaImageInfo::FindImage(const String& line) const
{
    if (std::ranges::any_of(m_NotStarts, [&](const String& text) { return line.StartsWith(text); })
        || std::ranges::any_of(m_NotEnds, [&](const String& text) { return line.EndsWith(text); }))
        return {};

    for (const String& check : m_Checks) {
        if (std::optional<String> text = ApplyImageCheck(check, line)) {
            const Path name = Path(text->Trim()).Dequote();
            const bool isScene = name.EndsWith(".ma") || name.EndsWith(".mb");
            return isScene ? Path() : name;
        }
    }
    return {};
}

String MayaJob::CreateCommandLine(Path& executable)
{
    executable = GetParameterOrOption(p_Executable);
    String commandLine = executable.Enquote();
    AppendSeparated(commandLine, " ", CreateArguments());
    return commandLine;
}

void MayaJob::PrepareEnvironment(Platform::TempEnvMap& environment)
{
    RenderJob::PrepareEnvironment(environment);

    String options = "NumThread=" + Get(p_CPUs);
    if (const String verbosity = GetParameterOrOption(p_mrVerbosity); !verbosity.Empty())
        options += ";LogVerbosity=" + verbosity;
    environment.Set("MI_MAYA_BATCH_OPTIONS", options);

    // The crash reporter waits for a user, which would keep a crashed unit running.
    if (Platform::GetEnv("REPORTERROR").Empty()
        && JobFactory::GetTypeParameterInfo(Type(), p_ReportCrash)
        && !SGetProductOption(Type(), p_ReportCrash).Bool()) {
        environment.Set("REPORTERROR", "0");
        environment.Set("MAYA_DEBUG_ENABLE_CRASH_REPORTING", "0");
    }
}

void MayaJob::ProcessLine(const String& line)
{
    if (DetectErrorLine(line))
        return;

    if (!m_ImageInfo)
        m_ImageInfo.emplace(Type());
    const Path image = m_ImageInfo->FindImage(line);
    if (!image.Empty())
        ProcessNewFilename(MergedImage(image));
}

bool MayaJob::ExcusesExitCode() const
{
    const auto* slices = dynamic_cast<const SliceDistributor*>(&GetDistributor());
    const bool isSlice = slices && !slices->IsStitch();
    return (!isSlice || !Get(p_ImageFileList).Empty()) && RenderJob::ExcusesExitCode();
}

String SubRangeHandler(const PlonixObject& object, const String&)
{
    constexpr double k_RoundingError = 1e-6;
    constexpr double k_MarginAfterLastStep = 0.005;

    const String subRange = object.Get(p_SubRange);
    if (subRange.Empty())
        return object.Get(p_Range);

    const double step = object.Get(p_SequenceBy).Float64();
    if (!(step > 0) || step == std::floor(step) || Job::AutoTransformsAreDisabled())
        return subRange;

    const double first = subRange.Int();
    const double last = FrameRange::Parse(subRange.RightLast(",").Trim()).last;
    const double steps = std::max(std::ceil((last + 1 - first) / step - k_RoundingError) - 1, 0.0);
    return SFormat("%.3f-%.3f", first, first + steps * step + k_MarginAfterLastStep);
}

}
