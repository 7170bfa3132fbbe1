#include "modules/processsequencejob.h"

#include <plonix/commandarguments.h>
#include <plonix/product.h>

#include "base/startup.h"
#include "modules/scenefiles.h"

namespace plonix {
namespace {

String SubRangeOrRange(const Job& job)
{
    const String subRange = job.Get(p_SubRange);
    return subRange.Empty() ? job.GetParameterString(p_Range) : subRange;
}

bool HasSceneSequence(const Job& job)
{
    return !job.GetParameterString(p_SceneNameFormat).Empty();
}

String GetVisibleSubRange(const PlonixObject& object, const String& name)
{
    const auto* job = dynamic_cast<const Job*>(&object);
    if (!job)
        return object.Get(name);
    const bool hidden = !Job::AutoTransformsAreDisabled() && HasSceneSequence(*job)
        && job->GetParameterOrOption(p_HideSubrange).Bool();
    return hidden ? String() : SubRangeOrRange(*job);
}

vector<String> ReadMarkers(const Job& job, const char* parameter)
{
    vector<String> markers = SplitSearchStrings(job.GetParameterOrOption(parameter));
    for (String& marker : markers)
        marker.MakeLower();
    return markers;
}

}

void InstallSequenceJobHandlers()
{
    Product::InstallGetHandler(ProcessSequenceJob::k_SubRangeHandler, GetVisibleSubRange);
}

bool ProcessSequenceJob::GetParameter(const String& name, String& value) const
{
    if (name %= p_ActualScene)
        value = ActualScene();
    else if (name %= p_ActualSubRange)
        value = HasSceneSequence(*this) ? String() : GetParameterString(p_SubRange);
    else
        return RenderJob::GetParameter(name, value);
    return true;
}

String ProcessSequenceJob::ActualScene() const
{
    const bool enquote = GetParameterOrOption(p_EnquoteActual).Bool();
    const bool translate =
        !AutoTransformsAreDisabled() && GetParameterOrOption(p_TranslateSceneContents).Bool();
    const auto toArgument = [&](Path file) {
        if (translate)
            file = ProcessParameterNameCommands(file, "TranslateContents", this, nullptr);
        return enquote ? EnquoteArgument(file) : file;
    };

    const FramePattern pattern(GetParameterString(p_SceneNameFormat));
    if (pattern.Text().Empty())
        return toArgument(GetParameterString(p_Scene));
    const String frames = SubRangeOrRange(*this);
    return frames.Empty() ? pattern.Text()
                          : ListSceneFiles(pattern, ParseRanges(frames), toArgument);
}

String ProcessSequenceJob::CreateCommandLine(Path& executable)
{
    executable = GetParameterOrOption(p_Executable);
    const String arguments = FormatCommand(GetParameterOrOption(p_CommandString, /*expand=*/false));
    return executable.Empty() ? arguments : executable.Enquote() + " " + arguments;
}

const ProcessSequenceJob::Markers& ProcessSequenceJob::GetMarkers()
{
    if (!m_Markers) {
        m_Markers = {.imageStarts = ReadMarkers(*this, p_ImageStartText),
                     .imageEnds = ReadMarkers(*this, p_ImageEndText),
                     .imageNotEnds = ReadMarkers(*this, p_ImageNotEndText),
                     .successes = ReadMarkers(*this, p_SuccessTexts)};
    }
    return *m_Markers;
}

void ProcessSequenceJob::ProcessLine(const String& line)
{
    const String lowerCaseLine = line.to_lower();
    for (const String& marker : GetMarkers().imageStarts) {
        if (const int at = lowerCaseLine.Find(marker); at >= 0)
            return ReadImageName(line, lowerCaseLine, at + marker.Length());
    }

    const auto startsLine = [&](const String& marker) { return lowerCaseLine.StartsWith(marker); };
    if (!m_SuccessSeen && std::ranges::any_of(GetMarkers().successes, startsLine))
        m_SuccessSeen = true;
    else
        DetectErrorLine(line);
}

void ProcessSequenceJob::ReadImageName(const String& line, const String& lowerCaseLine, int start)
{
    const auto endsLine = [&](const String& marker) { return lowerCaseLine.EndsWith(marker); };
    if (std::ranges::any_of(GetMarkers().imageNotEnds, endsLine))
        return;
    // A marker can include one of the quotes around the name.
    const auto process = [this](String name) { ProcessNewFilename(name.Trim().Trim("\"")); };
    if (GetMarkers().imageEnds.empty())
        return process(line.Mid(start));

    for (const String& marker : GetMarkers().imageEnds) {
        if (const int end = lowerCaseLine.ReverseFind(marker); end >= 0) {
            return process(end < start ? line.Mid(start) : line.Mid(start, end - start));
        }
    }
}

int ProcessSequenceJob::CheckResult(int exitCode)
{
    if (GetMarkers().successes.empty())
        return RenderJob::CheckResult(exitCode);
    if (m_SuccessSeen)
        return JobStatus::Complete;

    const String note = "Did not see a required success line";
    Set(p_Note, note);
    DoWorkParameterChange(p_Note, note);
    return JobStatus::Unsuccessful;
}

}
