#include <plonix/newjob.h>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/parameter.h>
#include <plonix/rendernames.h>

namespace plonix {
namespace {

/// The product is unknown while there is no master.
Parameter FormatListOf(const Job& job)
{
    const auto described = JobFactory::GetTypeParameterInfo(job.Type(), p_ImageFormat);
    return described ? *described : Parameter(Parameter::FileList);
}

set<String> GetFormats(const Job& job, const char* name)
{
    set<String> formats;
    for (const Path format : FormatListOf(job).List_Unpack(job.Get(name)))
        formats.insert(format.Dequote().TranslateToLocal()); // received values are translated
    return formats;
}

/// A new job may write other images, and would wait for those of the original in vain.
void RemoveDetectedFormats(PlonixObject& job, const Job& original)
{
    const Parameter list = FormatListOf(original);
    set<String> detected = GetDetectedFormats(original);
    for (const String& format : GetFormats(original, p_SceneFormats))
        detected.erase(format);
    vector<String> formats = list.List_Unpack(job.Get(p_ImageFormat));
    if (std::erase_if(formats, [&](const Path& each) { return detected.contains(each.Dequote()); }))
        job.Set(p_ImageFormat, list.List_Pack(formats));
    job.Clear(p_DetectedFormats);
    job.Clear(p_ReportedFormats);
    if (const String formats = original.Get(p_SceneFormats); !formats.Empty())
        job.Set(p_DetectedFormats, formats);
}

}

set<String> GetDetectedFormats(const Job& job)
{
    return GetFormats(job, p_DetectedFormats);
}

set<String> GetReportedFormats(const Job& job)
{
    return GetFormats(job, p_ReportedFormats);
}

void BeginAnew(PlonixObject& job, const Job& original)
{
    RemoveDetectedFormats(job, original);
    if (job.Get(p_Scene) == original.Get(p_Scene)) // else its images are others
        original.GetDistributor().KeepImageNumbers(original, job);
}

}
