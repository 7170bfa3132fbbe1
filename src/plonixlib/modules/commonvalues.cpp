#include <plonix/commonvalues.h>

#include <plonix/jobfactory.h>
#include <plonix/mergenames.h>
#include <plonix/modules.h>
#include <plonix/rendernames.h>
#include <plonix/repeatmergedistributor.h>
#include <plonix/sequencedistributor.h>

#include "modules/mayajob.h"
#include "modules/modojob.h"

namespace plonix {
namespace {

/// Replaces settings of the scene, such as the size of the image.
constexpr const char* p_Overrides = "Extra";

constexpr const char* k_OfSequence[] = {p_SequenceBy, p_RenumberStart, p_RenumberBy};
/// The first one decides the number of slices. The last ones decide where they are, and the stitch
/// looks for all of them in one place.
constexpr const char* k_OfSlices[] = {p_SliceImage, p_Slices,    p_RenderRegion, p_Overlap,
                                      p_Scene,      p_PassGroup, p_Overrides,    p_StartDirectory,
                                      p_Project,    p_RenderDir, p_RegionName,   p_RenderOutputPath,
                                      p_SliceName};
constexpr const char* k_OfPasses[] = {p_Repeat, p_Scene, p_Overrides, p_IndigoOverrides};
constexpr const char* k_OfTransfer[] = {p_Source, p_Target, p_ServerID, p_Operation, p_Overwrite};

}

std::span<const char* const> CommonValues(const Job& job)
{
    if (AsSequence(job))
        return k_OfSequence;
    if (job.Type() == k_FileTransferType)
        return k_OfTransfer;

    const Job::Distributor* const distributor = &job.GetDistributor();
    if (dynamic_cast<const SliceDistributor*>(distributor))
        return k_OfSlices;
    if (!dynamic_cast<const RepeatMerge::Distributor*>(distributor))
        return {};

    const bool merges = job.GetParameterString(p_Repeat).Int() > 1;
    return std::span(k_OfPasses).first(merges ? std::size(k_OfPasses) : 1);
}

void StoreCommonValues(Job& job)
{
    for (const char* name : CommonValues(job)) {
        const auto parameter = JobFactory::GetTypeParameterInfo(job.Type(), name);
        if (parameter && !parameter->HasNoParamDefault() && !parameter->GetDefault().Empty()
            && job.Get(name).Empty())
            job.Set(name, parameter->GetDefault());
    }
}

void NameSlices(Job& job)
{
    for (const char* name : {p_RegionName, p_SliceName}) {
        const auto parameter = JobFactory::GetTypeParameterInfo(job.Type(), name);
        const String given = job.Get(name);
        // The client sends the default too.
        if (parameter && (given.Empty() || given == parameter->GetDefault())) {
            String own = parameter->GetDefault();
            job.Set(name, own.Replace("Slice_", "Slice_$(Parent.Left:8)_"));
        }
    }
}

}
