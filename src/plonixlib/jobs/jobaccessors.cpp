#include <plonix/job.h>

#include <plonix/appqueries.h>
#include <plonix/engine.h>
#include <plonix/jobfactory.h>
#include <plonix/parametervalues.h>
#include <plonix/product.h>
#include <plonix/stringhelpers.h>
#include <zelk/format.h>

namespace plonix {

String Job::Creator() const
{
    return GetParameterString(p_Creator);
}

void Job::SetCreator(const String& creator)
{
    SetParameter(p_Creator, creator);
}

int Job::Priority() const
{
    return GetParameterString(p_Priority).Int();
}

void Job::SetPriority(int priority)
{
    SetParameter(p_Priority, std::to_string(priority));
}

int Job::PriorityBoost() const
{
    return GetParameterString(p_PriorityBoost).Int();
}

UID Job::Pool() const
{
    return UID(GetParameterString(p_Pool), /*throwOnError=*/false);
}

void Job::SetPool(const UID& pool)
{
    SetParameter(p_Pool, pool ? pool.ToString() : String());
}

set<UID> Job::IncludeEngines() const
{
    return StringToUIDSet(GetParameterString(p_IncludeEngines));
}

set<UID> Job::ExcludeEngines() const
{
    // An ID counts wherever it occurs, for example in braces, as the logs show it.
    const String text = GetParameterString(p_ExcludeEngines);
    set<UID> ids;
    for (const char* rest = text.c_str(); *rest; ++rest) {
        if (UID id; id.FromString(rest))
            ids.insert(id);
    }
    return ids;
}

bool Job::Excludes(const Engine& engine) const
{
    return Excludes(ExcludeEngines(), engine.ID(), engine.GetAllPools());
}

bool Job::Excludes(const set<UID>& excludeEngines, const UID& engine, const vector<UID>& pools)
{
    const auto isListed = [&](const UID& id) { return excludeEngines.contains(id); };
    return isListed(engine) || std::ranges::any_of(pools, isListed);
}

void Job::SetWorkEngine(const UID& engine)
{
    SetParameter(p_WorkEngine, engine ? engine.ToString() : String());
}

Time Job::Created() const
{
    return Time(GetParameterString(p_Created).Int64());
}

void Job::SetCreated(Time time)
{
    SetParameter(p_Created, std::to_string(time.TotalMilliseconds()));
}

Time Job::StartAfter() const
{
    return Time(GetParameterString(p_StartAfter).Int64());
}

Time Job::FinishedTime() const
{
    return Time(GetParameterString(p_FinishedTime).Int64());
}

void Job::SetFinishedTime(Time time)
{
    SetParameter(p_FinishedTime, time ? std::to_string(time.TotalMilliseconds()) : std::string());
}

int Job::FinishDisposition() const
{
    return GetParameterString(p_FinishDisposition).Int();
}

void Job::SetFinishDisposition(int disposition)
{
    SetParameter(p_FinishDisposition, std::to_string(disposition));
}

int Job::CPUs() const
{
    return GetParameterString(p_CPUs).Int();
}

void Job::SetCPUs(int cores)
{
    SetParameter(p_CPUs, std::to_string(cores));
}

int Job::DispatchCPUs() const
{
    return GetParameterString(p_DispatchCPUs).Int();
}

void Job::SetDispatchCPUs(int cores)
{
    SetParameter(p_DispatchCPUs, std::to_string(cores));
}

int Job::RAM() const
{
    return GetParameterString(p_RAM).Int();
}

void Job::SetRAM(int megabytes)
{
    SetParameter(p_RAM, std::to_string(megabytes));
}

int Job::FailureLimit() const
{
    return GetParameterString(p_FailureLimit).Int();
}

void Job::SetFailureLimit(int limit)
{
    SetParameter(p_FailureLimit, std::to_string(limit));
}

int Job::UsageLimit() const
{
    return GetParameterString(p_UsageLimit).Int();
}

void Job::SetUsageLimit(int limit)
{
    SetParameter(p_UsageLimit, std::to_string(limit));
}

float Job::OvertimeKill() const
{
    return GetParameterString(p_OvertimeKill).Float32();
}

void Job::SetOvertimeKill(float ratio)
{
    SetParameter(p_OvertimeKill, SFormat("%g", ratio));
}

unsigned int Job::StaggerCount() const
{
    return GetParameterString(p_StaggerCount).Uint();
}

void Job::SetStaggerCount(unsigned int count)
{
    SetParameter(p_StaggerCount, std::to_string(count));
}

float Job::StaggerStart() const
{
    return GetParameterString(p_StaggerStart).Float32();
}

void Job::SetStaggerStart(float seconds)
{
    SetParameter(p_StaggerStart, SFormat("%g", seconds));
}

int Job::StaggerMode() const
{
    return GetParameterString(p_StaggerMode).Int();
}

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
        if (!other || other->HasEnded())
            continue;

        if (kind == k_WholeJob)
            reasons.push_back(" waiting for: " + other->Name());
        else if (GetDistributor().MustWaitForJob(*this, *other))
            reasons.push_back(" waiting for frames from: " + other->Name());
    }
    return StringsToString(reasons);
}

bool Job::HasEnded() const
{
    return IsFinished() && !AppQueries::Current().HasWorkInProgress(ID());
}

}
