#include "enginetable.h"

#include <plonix/enginemessages.h>
#include <plonix/engineoptions.h>
#include <plonix/job.h>
#include <plonix/workmessages.h>

#include "request.h"

namespace plonix {
namespace {

/// Returns null unless the message has exactly this class.
template <class Msg>
const Msg* As(const Message& message)
{
    return message.Type() == Msg::TYPE() ? static_cast<const Msg*>(&message) : nullptr;
}

}

void EngineTable::Apply(const Message& message)
{
    if (const auto* engine = As<EngineMsg>(message)) {
        m_Engines[engine->ID()].record = *engine;
    } else if (const auto* options = As<EngineOptionsMsg>(message)) {
        for (const UID& id : options->m_Engines) {
            if (Contains(id))
                m_Engines[id].options[options->m_ProductID] = options->m_Options;
        }
    } else if (const auto* removal = As<RemoveEngineMsg>(message)) {
        m_Engines.erase(removal->m_EngineID);
    } else if (const auto* start = As<StartedWorkMsg>(message); start && start->m_Job) {
        AddWork(start->m_EngineID, *start->m_Job);
    } else if (const auto* end = As<FinishedWorkMsg>(message)) {
        RemoveWork(end->m_WorkID);
    }
}

void EngineTable::ConformDefaults()
{
    for (auto& [id, engine] : m_Engines)
        engine.record.ConformDefaults();
}

void EngineTable::ConformOptions(const UID& product, const OptionMap& defaults)
{
    for (auto& [id, engine] : m_Engines)
        plonix::ConformOptions(engine.options, product, defaults);
}

void EngineTable::AddWork(const UID& engine, const PlonixObject& unit)
{
    RemoveWork(unit.ID());
    if (!Contains(engine))
        return;
    m_Engines[engine].work[unit.ID()] = unit.Name();
    m_EngineOfWork[unit.ID()] = engine;
}

void EngineTable::RemoveWork(const UID& unit)
{
    const auto entry = m_EngineOfWork.extract(unit);
    if (entry && Contains(entry.mapped()))
        m_Engines[entry.mapped()].work.erase(unit);
}

SelectedEngines EngineTable::Select(const EngineTargets& targets) const
{
    SelectedEngines selected;
    for (const auto& [id, engine] : m_Engines) {
        if (targets.Match(engine.record))
            selected.push_back(engine);
    }
    return selected;
}

set<UID> EnginesChangedBy(const Message& message)
{
    if (const auto* engine = As<EngineMsg>(message))
        return {engine->ID()};
    const auto* options = As<EngineOptionsMsg>(message);
    return options ? options->m_Engines : set<UID>();
}

}
