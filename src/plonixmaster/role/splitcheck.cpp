#include "role/splitcheck.h"

#include <thread>

#include <plonix/communicationoptions.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "mirror/recentlymirrored.h"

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
        // A master that was cut off has no workers. When it returns, the jobs that it accepts before
        // it resigns are lost.
        if (!HasWorkers(m_Takeover, now))
            m_NextSearch = std::min(m_NextSearch, now + k_FirstInterval);
    } catch (const std::exception&) {
        LogInfo("Unable to check for split Masters because of the last exception");
        EndSearch();
        m_Interval = k_FirstInterval;
        m_NextSearch = now + m_Interval;
    }
}

void SplitCheck::Hasten(TimePoint now, Searcher searcher, const IPAddress& sender)
{
    if (m_Answered.contains(sender.Address()) || m_AnsweredBefore.contains(sender.Address()))
        return;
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

    EndSearch();
    m_SearchEnds = now + AnswerTimeout();
    m_AnsweredBefore = std::exchange(m_Answered, {});
    // On another network, a lost primary could still seem to be the one with the workers.
    const bool canCompareWorkers = !m_Takeover || now >= *m_Takeover + k_TakeoverPeriod;
    if (m_Search.emplace(m_Port).SendLocateReqeuest() && canCompareWorkers)
        m_Elsewhere.emplace(m_Port).SendLocateRequestOnEachInterface();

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
    for (const Answer& answer : m_Answers) {
        // Its first answer comes through the farm's network, if it can. A mirror that used the one for
        // storage would not notice that the primary has lost the other.
        if (answer.hasKeys() && ResignsFor(answer, now))
            return EndSearch();
    }
    ReadAnswersTo(*m_Search, now);
    if (m_Elsewhere)
        ReadAnswersTo(*m_Elsewhere, now);

    if (now >= m_SearchEnds && !m_Configured.valid())
        EndSearch();
}

void SplitCheck::ReadAnswersTo(LocateMasterSocket& search, TimePoint now)
{
    for (size_t i = 0; i < k_MaxAnswers && search.WaitForReply(0); ++i)
        ReadAnswer(search, now);
}

void SplitCheck::EndSearch()
{
    m_Answers.clear();
    m_Search.reset();
    m_Elsewhere.reset();
}

void SplitCheck::ReadAnswer(LocateMasterSocket& search, TimePoint now)
{
    MasterAvailableMsg other;
    const bool isReadable = search.GetMasterAvailableMsg(other);

    // With "-AllowMultiple" a master does not recognise its own request, and answers it.
    const MasterAvailableMsg own = DescribeThisMaster(m_Takeover, now);
    if (other.m_MachineID == own.m_MachineID && other.m_StartTime == own.m_StartTime)
        return;

    const IPPeer& sender = search.Peer();
    if (m_Answered.size() < k_MaxAnswers)
        m_Answered.insert(sender.Address());
    if (!isReadable || other.m_Refuses)
        return;
    // A lost primary may answer only here, out of the farm's reach. Workers show that it is not.
    if (m_Takeover && &search != &*m_Search && other.m_HasWorkers != true)
        return;
    if (m_Answers.size() == k_MaxAnswers)
        m_Answers.pop_front();
    m_Answers.push_back({other, sender, CheckKeysOf(sender)});
    m_SearchEnds = now + AnswerTimeout();
}

bool SplitCheck::ResignsFor(const Answer& answer, TimePoint now)
{
    LogWarning("Detected secondary Master on this network: " + answer.master.m_MachineName);
    // If workers have just moved, both may have decided to stay.
    m_Interval = k_FirstInterval;
    m_NextSearch = std::min(m_NextSearch, now + m_Interval);
    if (!ThisMasterShouldResign(DescribeThisMaster(m_Takeover, now), answer.master))
        return false;

    LogSystem("Resigning as primary master in favor of alternate");
    AskInNextSearch(answer.sender);
    m_Host.RequestResignation();
    return true;
}

}
