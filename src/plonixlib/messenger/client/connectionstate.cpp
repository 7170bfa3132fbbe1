#include "messenger/client/connectionstate.h"

#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/platform.h>

namespace plonix {

bool ConnectionState::SetMasterInfo(std::shared_ptr<MasterInfoMsg> info)
{
    const auto state = m_State.Lock();
    state->info.swap(info);
    if (info)
        return false;
    state->connectedTime = Time::CurrentTime();
    return true;
}

void ConnectionState::ScheduleKeepAlive(TimePoint now, Duration interval)
{
    const double factor = 0.8 + 0.4 * Platform::Rand();
    const TimePoint next = now + std::chrono::duration_cast<Duration>(interval * factor);
    m_State.Lock()->nextKeepAlive = next;
    LogDebug("Next Keep Alive timeout: " + FormatTimePoint(next)
             + SFormat(" (%g * %g)", std::chrono::duration<double>(interval).count(), factor));
}

}
