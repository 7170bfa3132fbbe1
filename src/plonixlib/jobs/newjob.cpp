#include <plonix/newjob.h>

#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/parameter.h>
#include <plonix/rendernames.h>

namespace plonix {
namespace {

/// A new job may write other images, and would wait for those of the original in vain.
void RemoveDetectedFormats(PlonixObject& job, const Job& original)
{
    // The product is unknown while there is no master.
    const auto described = JobFactory::GetTypeParameterInfo(original.Type(), p_ImageFormat);
    const Parameter list = described ? *described : Parameter(Parameter::FileList);

    set<String> detected;
    for (const Path format : list.List_Unpack(original.Get(p_DetectedFormats)))
        detected.insert(format.Dequote().TranslateToLocal()); // as in the received "ImageFormat"

    vector<String> formats = list.List_Unpack(job.Get(p_ImageFormat));
    if (std::erase_if(formats, [&](const Path& each) { return detected.contains(each.Dequote()); }))
        job.Set(p_ImageFormat, list.List_Pack(formats));
    job.Clear(p_DetectedFormats);
}

}

void BeginAnew(PlonixObject& job, const Job& original)
{
    RemoveDetectedFormats(job, original);
    original.GetDistributor().KeepImageNumbers(original, job);
}

}
