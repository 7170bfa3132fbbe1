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

/// A new job may write other images, and would wait for those of the original in vain.
void RemoveDetectedFormats(PlonixObject& job, const Job& original)
{
    const Parameter list = FormatListOf(original);
    const set<String> detected = GetDetectedFormats(original);
    vector<String> formats = list.List_Unpack(job.Get(p_ImageFormat));
    if (std::erase_if(formats, [&](const Path& each) { return detected.contains(each.Dequote()); }))
        job.Set(p_ImageFormat, list.List_Pack(formats));
    job.Clear(p_DetectedFormats);
}

}

set<String> GetDetectedFormats(const Job& job)
{
    set<String> detected;
    for (const Path format : FormatListOf(job).List_Unpack(job.Get(p_DetectedFormats)))
        detected.insert(format.Dequote().TranslateToLocal()); // received values are translated
    return detected;
}

void BeginAnew(PlonixObject& job, const Job& original)
{
    RemoveDetectedFormats(job, original);
    original.GetDistributor().KeepImageNumbers(original, job);
}

}
