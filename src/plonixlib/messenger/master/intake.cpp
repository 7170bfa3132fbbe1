#include "messenger/master/intake.h"

#include <future>

#include <plonix/clientmessages.h>

#include "messenger/master/connector.h"

namespace plonix::Intake {
namespace {

constexpr const char* k_TaskName = "DeferredTranslator";

String SenderName(ClientHub& hub, const UID& id)
{
    const LinkPtr link = hub.Table().Find(id);
    return link ? link->Client()->Name() : id.ToString();
}

MessagePtr UnpackOrWarn(ClientHub& hub, const ReceivedFrame& frame)
{
    MessagePtr message = frame.Unpack();
    if (!message) {
        const String from = frame.Sender() ? " from " + SenderName(hub, frame.Sender()) : "";
        LogWarning(SFormat("Skipped %zu byte message", frame.Size()) + from
                   + " because it failed to unpack");
    } else if (WouldLog(LogLevel::Debug)) {
        LogDebug(message->TypeName() + (" from " + SenderName(hub, frame.Sender())));
    }
    return message;
}

/// Does nothing if, when the task runs, the client has reconnected or was heard from since `cutoff`.
void QueueLoss(ClientHub& hub, const LinkPtr& link, TimePoint cutoff)
{
    const auto report = [&hub, link, cutoff] {
        if (!hub.Table().IsExpired(*link, cutoff))
            return;
        const auto message = CreateMessage<ClientDisconnectMsg>();
        message->m_ConnectionLost = true;
        hub.Deliver(link->Client(), message);
    };
    ThreadPool::Enqueue(report, k_TaskName, link->Client()->ID());
}

void Read(ClientHub& hub, const ReceivedFrame& frame)
{
    _CallEntry here;

    const MessagePtr message = UnpackOrWarn(hub, frame);
    if (!message)
        return;

    const LinkPtr from = hub.Table().Find(frame.Sender());
    if (!from)
        LogDebug("Cannot add read message for missing client: " + frame.Sender().ToString());
    else if (message->Type() == KeepAliveMsg::TYPE())
        hub.EchoKeepAlive(from, message);
    else
        hub.Deliver(from->Client(), message);
}

}

void Receive(ClientHub& hub, const FramePtr& frame, TimePoint now)
{
    // A master that is still searching has no sender ID; the body names the client.
    if (frame->Type() == ClientConnectMsg::TYPE()) {
        if (const MessagePtr message = UnpackOrWarn(hub, *frame))
            QueueConnect(hub, ClientConnectMsg::From(message), frame->PeerAddress(), now);
        return;
    }
    if (!frame->Sender()) {
        LogWarning("From client ID is Null...");
        UnpackOrWarn(hub, *frame);
        return;
    }

    hub.Table().RecordContact(frame->Sender(), now);
    if (frame->Type() == KeepAliveMsg::TYPE())
        Read(hub, *frame);
    else
        ThreadPool::Enqueue([&hub, frame] { Read(hub, *frame); }, k_TaskName, frame->Sender());
}

void ReportLostClients(ClientHub& hub, TimePoint cutoff)
{
    _CallEntry here;

    const vector<LinkPtr> expired = hub.Table().Expired(cutoff);
    LogDebug(SFormat("Found %zu clients to expire before: ", expired.size())
             + FormatTimePoint(cutoff));

    String names;
    for (const LinkPtr& link : expired) {
        if (!link->IsLocal())
            names += "\r\n\t" + link->Client()->ID().ToString() + " - " + link->Client()->Name();
    }
    if (!names.Empty())
        LogWarning("Client communication expired: " + names);

    for (const LinkPtr& link : expired)
        QueueLoss(hub, link, cutoff);
}

void ReportSlowClients(ClientHub& hub, size_t maxBacklog)
{
    for (const LinkPtr& link : hub.Table().GetAll()) {
        const ClientConnectMsg& client = *link->Client();
        if (client.ClientType() == k_EngineClient || client.ClientType() == k_MasterClient)
            continue;
        const size_t backlog = link->QueueSize();
        if (backlog < maxBacklog)
            continue;
        LogWarning(SFormat("Disconnecting a client that is too slow for its %zu waiting messages: ",
                           backlog)
                   + client.LogName());
        QueueLoss(hub, link, /*cutoff=*/TimePoint::max());
    }
}

bool WaitUntilHandled(ClientHub& hub, TimePoint deadline)
{
    _CallEntry here;

    // A task runs after all earlier ones with the same key.
    vector<std::future<void>> markers;
    for (const LinkPtr& link : hub.Table().GetAll()) {
        const auto reached = std::make_shared<std::promise<void>>();
        markers.push_back(reached->get_future());
        ThreadPool::Enqueue([reached] { reached->set_value(); }, k_TaskName, link->Client()->ID());
    }
    return std::ranges::all_of(markers, [&](const std::future<void>& marker) {
        return marker.wait_until(deadline) == std::future_status::ready;
    });
}

}
