#include "messenger/client/clientsession.h"

#include <plonix/appevents.h>
#include <plonix/appqueries.h>
#include <plonix/clientmessages.h>
#include <plonix/communicationoptions.h>
#include <plonix/hangcheck.h>

namespace plonix {

using namespace std::chrono_literals;

namespace {

/// The messenger reads these itself. None of them carries a job.
bool IsConnectionMessage(const UID& type)
{
    return type == KeepAliveMsg::TYPE() || type == MasterInfoMsg::TYPE()
        || type == ClientDisconnectMsg::TYPE() || type == ShutdownMsg::TYPE();
}

}

ClientSession::ClientSession(ClientState& state, std::function<bool()> stopRequested)
    : m_State(state),
      m_StopRequested(std::move(stopRequested)),
      m_InMaster(AppQueries::Current().IsMasterComponentProcess()),
      m_Settings(LoadConnectionINI()),
      m_Wakeups(state.waker)
{
}

ClientSession::~ClientSession()
{
    CloseSender();
    if (m_State.listening.exchange(false))
        LogDebug("Closing the listening socket");
}

ClientSession::Outcome ClientSession::Run()
{
    _CallEntry here;

    const Outcome outcome = ConnectAndServe();
    m_State.outbox.Detach();
    if (m_State.connection.End()) {
        MessengerDisconnectedEvt event;
        event.lastContact = m_State.connection.LastContact();
        event.Trigger();
    } else {
        LogStatus("Messenger shutting down disconnected");
    }
    return outcome;
}

ClientSession::Outcome ClientSession::ConnectAndServe()
{
    try {
        if (!Listen())
            return Outcome::Failed;
        if (Connect())
            return Serve();
        return m_StopRequested() ? Outcome::Stopped : Outcome::Unreachable;
    } catch (const zmq::error_t& e) {
        LogError(SFormat("Messenger failed getting the next message: %s", e.what()));
    } catch (const std::exception& e) {
        LogWarning(SFormat("Restarting messenger because of the last exception: %s", e.what()));
    }
    return Outcome::Failed;
}

ClientSession::Outcome ClientSession::Serve()
{
    ConnectionState& connection = m_State.connection;
    const auto lostAt = [&] { return connection.LastContact() + m_Settings->lostClient; };
    HangCheck mirrorCheck(m_Settings->lostClient, m_Settings->keepAlive);

    while (!m_StopRequested()) {
        const TimePoint now = SteadyClock::now();
        if (now >= connection.NextKeepAlive()) {
            connection.ScheduleKeepAlive(now, m_Settings->keepAlive);
            m_State.outbox.SendFirst(CreateMessage<KeepAliveMsg>());
        }
        const TimePoint wake = std::min(connection.NextKeepAlive(), lostAt());
        Pump(m_InMaster ? std::min(wake, now + 1s) : wake);

        if (m_InMaster && mirrorCheck.HasHung()) {
            LogWarning(
                "This mirror has hung, and the Master may have dropped it: connecting again");
            // The Master may also have crashed, and needs the usual time to return.
            connection.RecordContact(SteadyClock::now());
            ReadRemaining();
            return Outcome::Unreachable;
        }
        if (m_LinkLost) {
            LogWarning("The connection to the Master was closed: " + m_Sender->Endpoint());
            ReadRemaining();
            if (m_LinkUp)
                m_State.givenUp = SteadyClock::now();
            return Outcome::Unreachable;
        }
        if (SteadyClock::now() >= lostAt()) {
            LogWarning("Restarting messenger because last contact was "
                       + FormatTimePoint(connection.LastContact()));
            m_State.outbox.SendFirst(CreateMessage<ClientDisconnectMsg>());
            return Outcome::Unreachable;
        }
    }
    Leave();
    return Outcome::Stopped;
}

void ClientSession::ReadRemaining()
{
    // The master's last messages use the other connection, and may still be on their way. A mirror
    // may have to take over with them, so it also reads a long backlog to its end.
    const TimePoint started = SteadyClock::now();
    const auto deadline = [&] {
        const TimePoint last = std::max(started, m_State.connection.LastContact());
        return m_InMaster ? last + 1s : std::min(last + 100ms, started + 1s);
    };
    const auto isComplete = [&] {
        return m_InMaster && m_State.connection.LastType() == ClientDisconnectMsg::TYPE();
    };
    while (!m_StopRequested() && !isComplete() && SteadyClock::now() < deadline())
        Pump(deadline());
}

void ClientSession::Leave()
{
    _CallEntry here;

    const UID lastType = m_State.connection.LastType();
    if (lastType == ClientDisconnectMsg::TYPE()) {
        LogStatus("Messenger shutting down because of Client Disconnect Message received");
        return;
    }
    LogStatus(lastType == ShutdownMsg::TYPE()
                  ? "Messenger shutting down because of Shutdown Message received"
                  : "Messenger shutting down connected");
    const auto goodbye = CreateMessage<ClientDisconnectMsg>();
    goodbye->m_Sleeping = m_State.goingToSleep;
    if (!SendRemaining(goodbye)) {
        LogWarning("Did not successfully send client disconnect message to master");
        return;
    }

    // Gives the master time to react before the network goes down.
    const TimePoint asleep = SteadyClock::now() + 5s;
    while (m_State.goingToSleep && SteadyClock::now() < asleep)
        Pump(asleep);
}

bool ClientSession::SendRemaining(const MessagePtr& last)
{
    const TimePoint deadline =
        SteadyClock::now() + CommunicationTime(o_ShutdownTimeout, o_ShutdownTimeoutDefault);

    ReadLinkEvents();
    if (!m_LinkUp)
        return false;
    m_State.outbox.Finish(last);
    while (const std::optional<TimePoint> retry = m_State.outbox.Flush()) {
        if (SteadyClock::now() >= deadline)
            return false;
        Pump(std::min(*retry, deadline));
    }
    if (!m_LinkUp)
        return false;

    m_State.outbox.Detach();
    m_Sender->Linger(deadline - SteadyClock::now());
    return true;
}

void ClientSession::Pump(TimePoint deadline, const vector<zmq::pollitem_t>& others)
{
    enum { Wakeups, Frames, PeerEvents, LinkEvents, Count };

    // ZeroMQ ignores an item without a socket, a descriptor and events.
    vector<zmq::pollitem_t> items(Count, zmq::pollitem_t{nullptr, -1, 0, 0});
    items[Wakeups] = m_Wakeups.PollItem();
    if (m_Listener) {
        items[Frames] = m_Listener->PollItem();
        items[PeerEvents] = m_Listener->EventPollItem();
    }
    if (m_Sender)
        items[LinkEvents] = m_Sender->EventPollItem();
    items.insert(items.end(), others.begin(), others.end());

    PollUntil(items, std::min(deadline, m_State.outbox.Flush().value_or(deadline)));
    if (items[Wakeups].revents)
        m_Wakeups.Reset();
    if (items[LinkEvents].revents)
        ReadLinkEvents();
    if (items[Frames].revents)
        ReadFrames();
    if (items[PeerEvents].revents)
        m_Listener->ReadPeerEvents();
    // After a network failure, a delayed goodbye can let the master give up the new session. Limited,
    // because programs with the same ID, as on cloned machines, would replace each other all the time.
    if (m_Listener && m_Listener->HasLostPeers()
        && SteadyClock::now() >= m_State.givenUp.load() + m_Settings->lostClient)
        OnLinkBroken();
}

void ClientSession::Pause(Duration duration)
{
    const TimePoint deadline = SteadyClock::now() + duration;
    while (!m_StopRequested() && SteadyClock::now() < deadline)
        Pump(deadline);
}

void ClientSession::ReadLinkEvents()
{
    while (const std::optional<int> event = m_Sender->NextEvent()) {
        m_LinkUp = event == ZMQ_EVENT_HANDSHAKE_SUCCEEDED && !m_LinkLost;
        if (event == ZMQ_EVENT_CONNECT_RETRIED)
            m_Refused = true;
        else if (event == ZMQ_EVENT_DISCONNECTED)
            OnLinkBroken();
        else if (event != ZMQ_EVENT_HANDSHAKE_SUCCEEDED)
            OnHandshakeFailed(m_Sender->Endpoint());
    }
}

void ClientSession::OnLinkBroken()
{
    // ZeroMQ would silently reconnect to a restarted master, which does not know this client.
    if (!m_State.connection.IsConnected())
        return;
    m_LinkLost = true;
    m_State.outbox.Detach();
}

void ClientSession::ReadFrames()
{
    // Limited, so that a long answer delays neither keep-alives nor a stop.
    constexpr int k_Batch = 256;

    for (int i = 0; i < k_Batch; ++i) {
        std::optional<zmq::message_t> bytes = m_Listener->Receive();
        if (!bytes)
            return;
        Handle(std::make_shared<ReceivedFrame>(std::move(*bytes)));
        m_State.connection.RecordContact(SteadyClock::now());
    }
}

void ClientSession::Handle(const FramePtr& frame)
{
    if (frame->Sender()) {
        LogError("Client {" + frame->Sender().ToString()
                 + "} sent a message directly: ignoring it");
        return;
    }
    if (frame->Type() == MasterInfoMsg::TYPE() && !CanBeConnected()) {
        LogDebug("Ignoring a Master's answer to an earlier connection attempt");
        return;
    }

    if (!IsConnectionMessage(frame->Type())) {
        if (frame->IsValid())
            m_State.connection.SetLastType(frame->Type());
        m_State.inbox.Deliver(frame);
    } else if (const MessagePtr message = m_State.inbox.Unpack(*frame)) {
        if (m_State.Observe(message))
            m_State.inbox.Deliver(message);
    }
}

bool ClientSession::CanBeConnected()
{
    if (m_Sender)
        ReadLinkEvents();
    return m_LinkUp || m_State.connection.IsConnected();
}

void ClientSession::CloseSender()
{
    m_State.outbox.Detach();
    m_State.hasFallback = false;
    m_Sender.reset();
    m_LinkUp = false;
    m_Refused = false;
}

}
