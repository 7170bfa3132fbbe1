#include "messenger/client/mastersearch.h"

#include <plonix/communicationoptions.h>
#include <plonix/errors.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "messenger/transport/keyproblems.h"

namespace plonix {

using namespace std::chrono_literals;

MasterSearch::MasterSearch(const Paths& addresses, unsigned short port, Connect connect,
                           HandshakeFailed onHandshakeFailed)
    : m_Port(port),
      m_Connect(std::move(connect)),
      m_OnHandshakeFailed(std::move(onHandshakeFailed))
{
    for (const Path& address : addresses) {
        if (address.Dequote() == k_AnyAddress)
            m_Broadcasts = true;
        else
            AddCandidate(address);
    }
}

void MasterSearch::AddCandidate(const Path& address)
{
    m_Candidates.push_back({.address{address, m_Port}});
}

std::unique_ptr<SendSocket> MasterSearch::Poll(TimePoint now)
{
    if (m_Broadcasts)
        AskNetwork(now);
    for (Candidate& candidate : m_Candidates) {
        if (!candidate.socket)
            Open(candidate, now);
        if (candidate.socket && HasAccepted(*candidate.socket))
            return std::move(candidate.socket);
    }
    return nullptr;
}

void MasterSearch::AskNetwork(TimePoint now)
{
    try {
        if (now >= m_NextQuestion) {
            m_NextQuestion = now + k_QuestionInterval;
            if (!m_Network)
                m_Network.emplace(m_Port);
            m_Network->SendLocateReqeuest();
        }
        while (m_Network && m_Network->WaitForReply(0))
            ReadAnswer();
    } catch (const Exception& e) {
        m_Network.reset();
        m_NextQuestion =
            now + CommunicationTime(o_LocateMasterTimeout, o_LocateMasterTimeoutDefault);
        LogWarning("Exception while trying to find the Master:\n" + e.DisplayAsString());
        if (e.Error() == FarmErr::ShutdownRequested) {
            LogError("The Master does not admit this machine as a mirror");
            ExitWithFailure(); // it would become a second primary
        }
    }
}

void MasterSearch::ReadAnswer()
{
    MasterAvailableMsg answer;
    m_Network->GetMasterAvailableMsg(answer);
    const MasterAddress address(answer.m_Host, m_Port);
    const auto isKnown = [&](const Candidate& known) {
        return known.address.host == address.host && known.address.port == address.port;
    };
    if (std::ranges::any_of(m_Candidates, isKnown))
        return;
    LogInfo("Received reply from Master '" + answer.m_MachineName + "' listening on "
            + answer.m_Host);
    AddCandidate(answer.m_Host);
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
    if (host)
        candidate.socket = m_Connect(address.scheme + "://" + *host + ":" + address.port);
}

bool MasterSearch::HasAccepted(SendSocket& socket) const
{
    while (const std::optional<int> event = socket.NextEvent()) {
        if (event == ZMQ_EVENT_HANDSHAKE_SUCCEEDED)
            return true;
        if (event != ZMQ_EVENT_DISCONNECTED && event != ZMQ_EVENT_CONNECT_RETRIED)
            m_OnHandshakeFailed(socket.Endpoint());
    }
    return false;
}

TimePoint MasterSearch::NextPoll(TimePoint now) const
{
    const bool lookingUp = std::ranges::any_of(
        m_Candidates, [](const Candidate& candidate) { return candidate.lookup.valid(); });
    return now + (lookingUp ? 20ms : k_QuestionInterval);
}

vector<zmq::pollitem_t> MasterSearch::PollItems()
{
    vector<zmq::pollitem_t> items;
    if (m_Network)
        items.push_back({nullptr, m_Network->Descriptor(), ZMQ_POLLIN, 0});
    for (const Candidate& candidate : m_Candidates) {
        if (candidate.socket)
            items.push_back(candidate.socket->EventPollItem());
    }
    return items;
}

}
