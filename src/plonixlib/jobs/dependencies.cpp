#include <plonix/appqueries.h>
#include <plonix/job.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <plonix/stringhelpers.h>

namespace plonix {

map<UID, Job::DependencyType> Job::GetDependencies() const
{
    // One snapshot, so that the two parallel lists belong together.
    const PlonixObject values(GetSnapshot());
    const String idList = values.Get(p_WaitForJobID);
    if (idList.Empty())
        return {};

    const auto idParameter = JobFactory::GetTypeParameterInfo(Type(), p_WaitForJobID);
    const auto kindParameter = JobFactory::GetTypeParameterInfo(Type(), p_WaitForWholeJob);
    if (!idParameter || !kindParameter)
        return {};

    const vector<String> ids = idParameter->List_Unpack(idList);
    const vector<String> kinds = kindParameter->List_Unpack(values.Get(p_WaitForWholeJob));

    map<UID, DependencyType> dependencies;
    DependencyType kind = k_WholeJob;
    for (size_t i = 0; i < ids.size(); ++i) {
        if (i < kinds.size())
            kind = static_cast<DependencyType>(kinds[i].Int());
        if (UID id; id.FromString(ids[i]))
            dependencies[id] = kind;
    }
    return dependencies;
}

String Job::MustWaitForJob() const
{
    vector<String> reasons;
    for (const auto& [id, kind] : GetDependencies()) {
        const auto other = AppQueries::Current().GetJobByID(id);
        if (!other || other->IsFinished())
            continue;

        if (kind == k_WholeJob)
            reasons.push_back(" waiting for: " + other->Name());
        else if (GetDistributor().MustWaitForJob(*this, *other))
            reasons.push_back(" waiting for frames from: " + other->Name());
    }
    return StringsToString(reasons);
}

void Job::UpdateTypes(Product& product)
{
    for (const char* name : {p_WaitForJobID, p_WaitForWholeJob})
        product.GetMutableParam(name).SetType(Parameter::TextList);
}

}
