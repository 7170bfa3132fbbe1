#include <plonix/appqueries.h>

#include <atomic>

#include <plonix/engine.h>
#include <plonix/job.h>
#include <zelk/log.h>

namespace plonix {
namespace {

std::atomic<const AppQueries*> s_RegisteredQueries = nullptr;

}

AppQueries::Registration::Registration(const AppQueries& queries)
    : m_Previous(s_RegisteredQueries.exchange(&queries))
{
}

AppQueries::Registration::~Registration()
{
    s_RegisteredQueries = m_Previous;
}

const AppQueries& AppQueries::Current()
{
    static const AppQueries& defaults = *new AppQueries;
    const AppQueries* registered = s_RegisteredQueries;
    return registered ? *registered : defaults;
}

std::shared_ptr<Job> AppQueries::GetJobByID(const UID&) const
{
    return nullptr;
}

vector<UID> AppQueries::GetAllJobs() const
{
    LogDebug("Default PlonixApp::GetAllJobs() returns an empty vector");
    return {};
}

String AppQueries::GetJobParameter(const UID& id, const String& name) const
{
    String value;
    if (const std::shared_ptr<Job> job = GetJobByID(id))
        job->GetParameter(name, value);
    return value;
}

PlonixObject AppQueries::GetJobParameters(const UID& id, const vector<String>& names) const
{
    PlonixObject values;
    const std::shared_ptr<Job> job = GetJobByID(id);
    if (!job)
        return values;

    for (const String& name : names) {
        if (String value; job->GetParameter(name, value))
            values.Set(name, value);
    }
    return values;
}

Engine AppQueries::GetEngineByID(const UID&) const
{
    return {};
}

vector<Engine> AppQueries::GetAllEngines() const
{
    LogDebug("Default PlonixApp::GetAllEngines() clears Engine list");
    return {};
}

String AppQueries::GetPoolName(const UID&) const
{
    return "(Missing)";
}

}
