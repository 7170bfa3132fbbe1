#pragma once

#include <plonix/appqueries.h>

#include "farm/farm.h"

namespace plonix {

/// Answers the library's questions from a farm. `Base` is AppQueries or an application class.
///
/// Thread-safe. Takes only leaf locks and that of Work, so distributors may ask under a job's entry
/// lock.
template <class Base>
class FarmQueries : public Base {
public:
    bool IsMasterComponentProcess() const override { return true; }
    bool IsTheMaster() const override { return !this->IsAMirror(); }
    bool IsAMirror() const override { return m_Farm && m_Farm->IsMirror(); }

    std::shared_ptr<Job> GetJobByID(const UID& id) const override
    {
        return m_Farm ? m_Farm->jobs.Find(id) : nullptr;
    }

    vector<UID> GetAllJobs() const override
    {
        return m_Farm ? m_Farm->jobs.GetAllJobs() : vector<UID>();
    }

    UID GetWorkParentID(const UID& id) const override
    {
        const UID job = m_Farm ? m_Farm->jobs.GetWorkParentID(id) : UID::Null;
        return job ? job : id;
    }

    bool HasWorkInProgress(const UID& job) const override
    {
        return m_Farm && m_Farm->work.OutstandingOfJob(job) > 0;
    }

    Engine GetEngineByID(const UID& id) const override
    {
        const auto engine = m_Farm ? m_Farm->engines.Find(id) : nullptr;
        return engine ? Engine(*engine) : Base::GetEngineByID(id);
    }

    vector<Engine> GetAllEngines() const override
    {
        vector<Engine> copies;
        if (m_Farm) {
            for (const auto& engine : m_Farm->engines.GetAllEngines())
                copies.push_back(*engine);
        }
        return copies;
    }

protected:
    std::unique_ptr<Farm> m_Farm; // created at startup, before any other thread asks
};

}
