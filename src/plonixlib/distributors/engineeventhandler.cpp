#include "distributors/engineeventhandler.h"

#include <plonix/distributornames.h>
#include <plonix/engineevents.h>
#include <zelk/log.h>

namespace plonix {

EngineEventHandler& EngineEventHandler::Instance()
{
    static auto& handler = *new EngineEventHandler; // never destroyed
    return handler;
}

EngineEventHandler::EngineEventHandler()
{
    LogDebug("GenericScriptJob is now listening for engine changes");

    const auto updated = [this](const Engine& engine) {
        DirectlyModify(p_EngineUpdated, engine.ID());
    };
    EngineConnectedEvt::AddHandler(this, updated);
    EngineUpdatedEvt::AddHandler(this, updated);
    EngineRemovedEvt::AddHandler(this, [this](const EngineRemovedEvt& event) {
        DirectlyModify(p_EngineRemoved, event.engineID);
    });
}

void EngineEventHandler::Add(const Job::Distributor& distributor, const Job& job)
{
    m_Jobs.Lock()->emplace(&distributor, job.weak_from_this());
}

void EngineEventHandler::Del(const Job::Distributor& distributor)
{
    m_Jobs.Lock()->erase(&distributor);
}

void EngineEventHandler::DirectlyModify(const char* name, const UID& engine)
{
    for (const auto& [distributor, weak] : m_Jobs.Copy()) {
        if (const auto job = std::const_pointer_cast<Job>(weak.lock()))
            job->SetParameter(name, engine.ToString());
    }
}

}
