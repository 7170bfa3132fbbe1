#include <plonix/jobfile.h>

#include <algorithm>

#include <plonix/job.h>
#include <plonix/jobdependencies.h>
#include <plonix/jobfactory.h>
#include <plonix/newjob.h>
#include <plonix/secrets.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

namespace plonix {

namespace {

/// Before this version, a "UsageLimit" of -1 meant no limit; now it means one engine.
constexpr unsigned int k_EngineLimitVersion = 0x400f0004;

bool SectionHoldsSecret(const IniFile::Keys& keys)
{
    UID type;
    const auto typeKey = keys.find(p_Type);
    const bool known = typeKey != keys.end() && JobFactory::FindType(typeKey->second, type);
    const auto product = known ? JobFactory::GetProduct(type) : nullptr;
    // Without a connection to the master, the client has no products.
    return !product || std::ranges::any_of(keys, [&](const auto& key) {
        return !key.second.Empty() && IsSecret(key.first, product.get());
    });
}

}

JobFile::JobFile(const Path& path, bool readNow, bool keepIDs)
{
    SetFilename(path, k_Read);
    if (readNow)
        ReadJobs(keepIDs);
}

void JobFile::ReadJobs(bool keepIDs)
{
    _CallEntry here;

    Load();
    ExtractJobs(keepIDs);
}

void JobFile::ReadJobs(const Path& path, bool keepIDs)
{
    SetFilename(path, k_Read);
    ReadJobs(keepIDs);
}

void JobFile::ExtractJobs(bool keepIDs)
{
    for (ResetCurrentSection(); SetNextSection();) {
        UID id;
        if (!id.FromString(GetCurrentSection())) {
            LogWarning("Skipping JobFile section with invalid ID: " + GetCurrentSection());
            continue;
        }

        std::shared_ptr<Job> job = ExtractJob(id);
        job->SetID(id);
        const bool independent = job->Get(p_WaitForJobID).Empty();
        insert(independent ? begin() : end(), std::move(job));
    }
    if (keepIDs)
        SortByDependencies(*this);
    else
        PrepareCopies(*this);
}

std::shared_ptr<Job> JobFile::ExtractJob(const UID& id)
{
    const String section = GetCurrentSection();
    String typeName;
    if (!GetValue(p_Type, typeName))
        RaiseException("ReadJobs", Err::CallFailed, "No Type for Job section [" + section + "]", 0);

    UID type;
    if (!JobFactory::FindType(typeName, type)) {
        RaiseException("ReadJobs", Err::BadArgument,
                       "Type {" + typeName + "} unknown in Job section [" + section + "]", 0);
    }
    LogDebug("JobFile found job " + id.ToString() + ": given " + typeName + " found "
             + type.ToString());

    std::shared_ptr<Job> job = JobFactory::CreateJob(type);
    job->Load(*this);
    job->Set(p_Type, type.ToString());
    return job;
}

void JobFile::SaveJobs()
{
    _CallEntry here;

    const Job::RawValuesScope raw;
    for (const std::shared_ptr<Job>& job : *this) {
        // A key left from an earlier read would bring back a value that was reset to its default.
        const String section = job->ID().ToString();
        ClearSection(section);
        InsertSection(section);
        PlonixObject stored(*job);
        BeginAnew(stored, *job);
        stored.Save(*this);
    }
    Save(HoldsSecret() ? 0600 : 0);
}

void JobFile::SaveJobs(const Path& path)
{
    SetFilename(path, k_Rewrite);
    SaveJobs();
}

bool JobFile::HoldsSecret() const
{
    return std::ranges::any_of(AllSections(), SectionHoldsSecret, &Sections::value_type::second);
}

void JobFile::ConformFromVersion(unsigned int version)
{
    if (version >= k_EngineLimitVersion)
        return;

    for (const std::shared_ptr<Job>& job : *this) {
        if (job->UsageLimit() == -1)
            job->SetUsageLimit(0);
    }
}

void JobFile::RaiseException(const String& method, int error, const String& message,
                             int osError) const
{
    FileException::Throw(Filename(), "JobFile", method, error, message, ExceptionLevel(), osError);
}

}
