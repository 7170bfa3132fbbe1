#include "role/splitcheck.h"

#include <thread>

#include <plonix/communicationoptions.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "mirror/recentlymirrored.h"
#include "role/locateresponder.h"

namespace plonix {

using namespace std::chrono_literals;

namespace {

std::chrono::nanoseconds AnswerTimeout()
{
    return CommunicationTime(o_LocateMasterTimeout, o_LocateMasterTimeoutDefault);
}

}

void SplitCheck::Poll(TimePoint now)
{
    _CallEntry here;

    try {
        if (m_Search)
            ReadAnswers(now);
        // Looking up the configured masters can take longer than the interval.
        if (now >= m_NextSearch && !(m_Search && m_Configured.valid()))
            StartSearch(now);
    } catch (const Exception&) {
        LogInfo("Unable to check for split Masters because of the last exception");
        m_Search.reset();
        m_Interval = k_FirstInterval;
        m_NextSearch = now + m_Interval;
    }
}

void SplitCheck::Hasten(TimePoint now, Searcher searcher)
{
    m_Interval = k_FirstInterval;
    TimePoint& last = m_LastHastened[static_cast<size_t>(searcher)];
    const TimePoint due = std::max(now + 250ms, last + 1s);
    if (due < m_NextSearch)
        m_NextSearch = last = due;
}

void SplitCheck::StartSearch(TimePoint now)
{
    const auto longest = CommunicationTime("CheckForSplitNetwork", 60);
    m_NextSearch = now + std::min(m_Interval, longest);
    if (m_Interval < longest)
        m_Interval *= 2;

    m_SearchEnds = now + AnswerTimeout();
    m_Search.emplace(m_Port).SendLocateReqeuest();

    std::packaged_task lookUp(FindConfiguredMasters);
    m_Configured = lookUp.get_future();
    std::thread(std::move(lookUp)).detach();
}

void SplitCheck::AskConfiguredMasters(TimePoint now)
{
    if (!m_Configured.valid() || m_Configured.wait_for(0s) != std::future_status::ready)
        return;
    for (const IPPeer& master : m_Configured.get())
        m_Search->SendLocateRequestTo(master);
    m_SearchEnds = now + AnswerTimeout();
}

void SplitCheck::ReadAnswers(TimePoint now)
{
    AskConfiguredMasters(now);
    while (m_Search->WaitForReply(0)) {
        MasterAvailableMsg other;
        if (!m_Search->GetMasterAvailableMsg(other) || other.m_Refuses)
            continue;

        // With "-AllowMultiple" a master does not recognise its own request, and answers it.
        const MasterAvailableMsg own = DescribeThisMaster();
        if (other.m_MachineID == own.m_MachineID && other.m_StartTime == own.m_StartTime)
            continue;

        LogWarning("Detected secondary Master on this network: " + other.m_MachineName);
        if (ThisMasterShouldResign(own, other)) {
            LogSystem("Resigning as primary master in favor of alternate");
            m_Host.RequestResignation();
        }
        return m_Search.reset();
    }
    if (now >= m_SearchEnds && !m_Configured.valid())
        m_Search.reset();
}

}
