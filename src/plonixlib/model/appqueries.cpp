#include <plonix/appqueries.h>

#include <atomic>

#include <plonix/engine.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>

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

OptionsFile& AppQueries::GetOptions()
{
    // Never destroyed: threads may read options while the program exits.
    static OptionsFile& options = *new OptionsFile(/*locked=*/true);
    return options;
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
