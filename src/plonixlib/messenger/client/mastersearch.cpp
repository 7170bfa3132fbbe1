#include "messenger/client/mastersearch.h"

#include <plonix/appqueries.h>
#include <plonix/communicationoptions.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "messenger/transport/connectionproblems.h"

namespace plonix {

using namespace std::chrono_literals;

MasterSearch::MasterSearch(const Paths& addresses, const Paths& fallbacks, unsigned short port,
                           Duration questionInterval, Connect connect,
                           HandshakeFailed onHandshakeFailed)
    : m_Port(port),
      m_QuestionInterval(questionInterval),
      m_Connect(std::move(connect)),
      m_OnHandshakeFailed(std::move(onHandshakeFailed))
{
    for (const Path& address : addresses) {
        if (address.Dequote() == k_AnyAddress)
            m_Broadcasts = true;
        else
            m_Candidates.push_back({.address{address, port}});
    }
    for (const Path& address : fallbacks)
        m_Candidates.push_back({.address{address, port}, .delay = 1s});
    m_Configured = m_Candidates.size();
}

std::unique_ptr<SendSocket> MasterSearch::Poll(TimePoint now)
{
    if (m_Broadcasts)
        AskNetwork(now);
    for (Candidate& candidate : m_Candidates) {
        if (!candidate.socket)
            Open(candidate, now);
        const auto onFailure = [&] {
            candidate.hasFailed = true;
            m_OnHandshakeFailed(candidate.endpoint);
        };
        if (candidate.socket && !candidate.accepted && candidate.socket->HasAccepted(onFailure))
            candidate.accepted = now;
        if (candidate.accepted && now >= *candidate.accepted + candidate.delay)
            return Accept(candidate);
    }
    return nullptr;
}

bool MasterSearch::HasFallback() const
{
    return std::ranges::any_of(m_Candidates, [](const Candidate& candidate) {
        return candidate.accepted && candidate.delay > Duration::zero();
    });
}

bool MasterSearch::IsConnecting() const
{
    return std::ranges::any_of(m_Candidates, [](const Candidate& candidate) {
        return candidate.socket && !candidate.hasFailed;
    });
}

std::unique_ptr<SendSocket> MasterSearch::Accept(Candidate& candidate) const
{
    if (IsRefusedBy(candidate.endpoint)) {
        LogError("The Master does not admit this machine as a mirror");
        ExitWithFailure(); // it would become a second primary
        return nullptr;
    }
    // In a farm without DNS, nobody else knows the master's name.
    if (!candidate.hostName.Empty()) {
        const IPAddress address(MasterAddress(candidate.endpoint, m_Port).host);
        IPAddress::Remember(address.Address(), candidate.hostName);
    }
    return std::move(candidate.socket);
}

void MasterSearch::AskNetwork(TimePoint now)
{
    try {
        if (now >= m_NextQuestion) {
            m_NextQuestion = now + m_QuestionInterval;
            if (!m_Network)
                m_Network.emplace(m_Port);
            m_Network->SendLocateReqeuest();
        }
        // One at a time, so that a flood does not displace a master before it can accept.
        if (m_Network && m_Network->WaitForReply(0))
            ReadAnswer();
    } catch (const Exception& e) {
        m_Network.reset();
        m_NextQuestion =
            now + CommunicationTime(o_LocateMasterTimeout, o_LocateMasterTimeoutDefault);
        LogWarning("Exception while trying to find the Master:\n" + e.DisplayAsString());
    }
}

void MasterSearch::ReadAnswer()
{
    MasterAvailableMsg answer;
    if (!m_Network->GetMasterAvailableMsg(answer))
        return;
    // Only masters can be refused.
    if (answer.m_Refuses && !AppQueries::Current().IsMasterComponentProcess())
        return;

    const String host = m_Network->Peer().AddressAsString();
    const String endpoint = "tcp://" + host + SFormat(":%u", m_Port);
    auto found = std::ranges::find(m_Candidates, endpoint, &Candidate::endpoint);
    if (found == m_Candidates.end()) {
        LogInfo("Received reply from Master '" + answer.m_MachineName + "' listening on " + host);
        if (m_Candidates.size() == m_Configured + k_MaxAnswers)
            m_Candidates.erase(m_Candidates.begin() + m_Configured);
        m_Candidates.push_back(
            {.address{host, m_Port}, .endpoint = endpoint, .socket = m_Connect(endpoint)});
        found = std::prev(m_Candidates.end());
    }
    found->delay = {};
    found->hostName = answer.m_Host;
    found->refuses = answer.m_Refuses;
}

void MasterSearch::Open(Candidate& candidate, TimePoint now) const
{
    if (now < candidate.nextAttempt)
        return;

    const MasterAddress& address = candidate.address;
    std::optional<String> host = address.host;
    if (address.scheme == "tcp") {
        if (!candidate.lookup.valid())
            candidate.lookup = LookUpHost(address.host);
        if (candidate.lookup.wait_for(0s) != std::future_status::ready)
            return;
        host = candidate.lookup.get();
    }

    // After a power failure the name server may start later than the masters.
    candidate.nextAttempt = now + 1s;
    if (!host)
        return;
    candidate.endpoint = address.scheme + "://" + *host + ":" + address.port;
    candidate.socket = m_Connect(candidate.endpoint);
}

bool MasterSearch::IsRefusedBy(const String& endpoint) const
{
    // The master may be known by its name as well as by its answer.
    return std::ranges::any_of(m_Candidates, [&](const Candidate& candidate) {
        return candidate.refuses && candidate.endpoint == endpoint;
    });
}

TimePoint MasterSearch::NextPoll(TimePoint now) const
{
    const bool lookingUp = std::ranges::any_of(
        m_Candidates, [](const Candidate& candidate) { return candidate.lookup.valid(); });
    return now + (lookingUp ? 20ms : m_QuestionInterval);
}

vector<zmq::pollitem_t> MasterSearch::PollItems()
{
    vector<zmq::pollitem_t> items;
    if (m_Network)
        items.push_back({nullptr, m_Network->Descriptor(), ZMQ_POLLIN, 0});
    for (const Candidate& candidate : m_Candidates) {
        if (candidate.socket && !candidate.accepted)
            items.push_back(candidate.socket->EventPollItem());
    }
    return items;
}

}
