#include "role/engineconnectdelay.h"

#include <plonix/communicationoptions.h>
#include <plonix/distributionoptions.h>
#include <plonix/engineevents.h>
#include <plonix/messenger.h>
#include <zelk/log.h>

#include "farm/farm.h"

namespace plonix {
namespace {

constexpr std::chrono::minutes k_StillWaitingInterval{5};

/// How long an engine can take to notice that its master is gone, and to connect to this one.
std::chrono::nanoseconds TimeForEnginesToReturn(const Jobs& jobs)
{
    const auto mayHaveUnits = [&](const UID& id) {
        const auto job = jobs.FindPublished(id);
        return job && (!job->IsFinished() || job->Get(p_JobIsDeleted).Bool());
    };
    if (std::ranges::none_of(jobs.GetAllJobs(), mayHaveUnits))
        return {};

    return Messenger::LostClientTimeout()
        + CommunicationTime(o_ClientConnectTimeout, o_ClientConnectTimeoutDefault);
}

}

EngineConnectDelay::EngineConnectDelay(Farm& farm, TimePoint now)
    : m_Farm(farm),
      m_GiveUpOnEngines(now + TimeForEnginesToReturn(farm.jobs)),
      m_Created(now),
      m_NextNotice(now + k_StillWaitingInterval)
{
    EngineConnectedEvt::AddHandler(
        this, [this](Event&) { m_LastConnection = std::chrono::steady_clock::now(); });
}

bool EngineConnectDelay::MustWait(TimePoint now) const
{
    const auto delay = FromSeconds(Distribution()->delayDistribution);
    return (now < m_GiveUpOnEngines && !m_Farm.engines.AwaitedEngines().empty())
        || (now < m_LastConnection.load() + delay
            && now < std::max(m_GiveUpOnEngines, m_Created + delay));
}

bool EngineConnectDelay::IsReady(TimePoint now)
{
    if (!MustWait(now)) {
        for (const auto& engine : m_Farm.engines.AwaitedEngines())
            m_Farm.engines.Save(engine);
        return true;
    }

    if (now > m_NextNotice) {
        LogStatus("Master is still waiting for clients to dispatch work");
        m_NextNotice += k_StillWaitingInterval;
    }
    return false;
}

}
