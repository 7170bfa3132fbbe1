#include "role/locateresponder.h"

#include <plonix/clienttype.h>
#include <plonix/distributionoptions.h>
#include <plonix/mastermessenger.h>
#include <zelk/application.h>
#include <zelk/log.h>
#include <zelk/platform.h>

#include "base/host.h"
#include "mirror/recentlymirrored.h"

namespace plonix {
namespace {

bool IsUnwantedMirror(const LocateMasterMsg& request)
{
    return request.m_ClientType == k_MasterClient
        && !Distribution()->AllowsMirror(request.m_MachineName);
}

}

bool HasWorkers(Takeover takeover, std::chrono::steady_clock::time_point now)
{
    // When a network returns, the first workers connect to any master. Within two seconds, a master that
    // has taken over then finds the one that it had lost. After a power failure, that may start later.
    return MasterMessenger::HasWorkers(now - std::chrono::seconds(takeover ? 2 : 10));
}

MasterAvailableMsg DescribeThisMaster(Takeover takeover, std::chrono::steady_clock::time_point now)
{
    return {.m_Host = MasterMessenger::ConnectString(),
            .m_MachineName = Application::GetMachineName(),
            .m_MachineID = Platform::GetUniqueSystemID(),
            .m_Mirrored = RecentlyMirrored::Get(),
            .m_StartTime = ProgramStartTime(),
            .m_HasWorkers = HasWorkers(takeover, now)};
}

String LocateResponder::Answer(const LocateMasterMsg& request, const IPPeer& sender, TimePoint now)
{
    constexpr size_t k_MaxRecentAnswers = 20;

    m_Welcomed.Purge(now);
    m_Refused.Purge(now);
    if (IsUnwantedMirror(request))
        return m_Refused.Push(sender, now) ? MasterAvailableMsg::k_Shutdown : "";
    // Masters must find each other even while a large farm searches.
    if (request.m_ClientType != k_MasterClient && m_Welcomed.Size() > k_MaxRecentAnswers)
        return {};
    if (!m_Welcomed.Push(sender, now))
        return {};
    return DescribeThisMaster(m_Takeover, now).Pack();
}

bool LocateResponder::RequestList::Push(const IPPeer& sender, TimePoint now)
{
    if (std::ranges::find(m_Entries, sender, &Entry::sender) != m_Entries.end()) {
        LogDebug("    RequestList    Push aborted by found peer: " + sender.PeerAsString());
        return false;
    }
    m_Entries.push_back({sender, now});
    return true;
}

void LocateResponder::RequestList::Purge(TimePoint now)
{
    while (!m_Entries.empty() && m_Entries.front().received < now - m_Period)
        m_Entries.pop_front();
}

}
