#include "servicetables.h"

#include <plonix/infomessages.h>

namespace plonix {

void ServiceTables::Receive(const Message& message)
{
    if (message.Type() == StartEngineInfoMsg::TYPE() && !m_Unconfirmed.empty())
        m_Unconfirmed.pop_front();
    else if (message.Type() == EndEngineInfoMsg::TYPE())
        m_Complete = true;
    else if (!IsOutdated(message))
        m_Engines.Apply(message);
}

bool ServiceTables::IsOutdated(const Message& report) const
{
    for (const UID& engine : EnginesChangedBy(report)) {
        if (std::ranges::any_of(m_Unconfirmed, [&](auto& ids) { return ids.contains(engine); }))
            return true;
    }
    return false;
}

std::shared_ptr<Message>
ServiceTables::ApplyOwnChanges(const vector<std::shared_ptr<Message>>& changes)
{
    set<UID> changed;
    for (const auto& change : changes) {
        m_Engines.Apply(*change);
        changed.merge(EnginesChangedBy(*change));
    }
    if (changed.empty())
        return nullptr;

    const auto question = GetEngineInfoMsg::Create();
    question->m_IDs.assign(changed.begin(), changed.end());
    question->m_Options = true;
    m_Unconfirmed.push_back(std::move(changed));
    return question;
}

}
