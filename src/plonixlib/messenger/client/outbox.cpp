#include "messenger/client/outbox.h"

#include <plonix/clientmessages.h>

namespace plonix {
namespace {

void MoveToBack(MessageQueue& from, MessageQueue& to)
{
    std::ranges::move(from, std::back_inserter(to));
    from.clear();
}

bool BelongsToConnection(const MessagePtr& message)
{
    return message->Type() == ClientDisconnectMsg::TYPE()
        || message->Type() == KeepAliveMsg::TYPE();
}

}

MessageQueue* Outbox::State::NextQueue()
{
    if (!socket || gate == Gate::Closed)
        return nullptr;
    if (!first.empty())
        return &first;
    if (!immediate.empty())
        return &immediate;
    return gate == Gate::Open && !immediateMode && !queued.empty() ? &queued : nullptr;
}

void Outbox::State::Add(MessageQueue& queue, const MessagePtr& message)
{
    queue.push_back(message);
    pending.insert(message->MessageID());
}

void Outbox::State::RemovePending(const Message& message)
{
    if (const auto entry = pending.find(message.MessageID()); entry != pending.end())
        pending.erase(entry);
}

void Outbox::Send(const MessagePtr& message)
{
    PackForSending(*message);
    DebugMessage("Queuing outgoing message: ", *message);
    m_State.With([&](State& state) {
        const bool immediate = state.gate == Gate::Open && state.immediateMode
            && state.immediateThread == std::this_thread::get_id();
        state.Add(immediate ? state.immediate : state.queued, message);
    });
    TryFlush();
}

void Outbox::SendFirst(const MessagePtr& message)
{
    PackForSending(*message);
    DebugMessage("Queuing outgoing message: ", *message);
    m_State.With([&](State& state) { state.Add(state.first, message); });
    TryFlush();
}

void Outbox::SetImmediateMode(bool on)
{
    LogDebug(on ? "Messenger setting to send in IMMEDIATE mode"
                : "Messenger setting to send by queue");
    m_State.With([&](State& state) {
        state.immediateMode = on;
        if (on && state.immediateThread == std::thread::id())
            state.immediateThread = std::this_thread::get_id();
    });
    TryFlush();
}

bool Outbox::WaitUntilSent(const UID& messageID, TimePoint deadline)
{
    _CallEntry here;

    auto state = m_State.Lock();
    const auto sent = [&] { return !state->pending.contains(messageID); };
    state.WaitUntil(m_PendingChanged, deadline, [&] { return sent() || state->runs == 0; });
    return sent();
}

void Outbox::BeginRun()
{
    ++m_State.Lock()->runs;
}

void Outbox::EndRun()
{
    --m_State.Lock()->runs;
    m_PendingChanged.notify_all();
}

void Outbox::Attach(SendSocket& socket, const MessagePtr& hello)
{
    LogDebug(SFormat("Connected! Sending our client info. Pending to send: %zu", Size()));
    if (socket.TrySend(*hello))
        RecordSent(*hello);
    m_State.Lock()->socket = &socket;
}

void Outbox::Open()
{
    const bool held = m_State.With([](State& state) {
        state.gate = Gate::Open;
        return state.immediateMode;
    });
    if (held)
        LogDebug("Send thread still blocked by immediate mode");
    TryFlush();
}

void Outbox::Finish(const MessagePtr& last)
{
    PackForSending(*last);
    m_State.With([&](State& state) {
        state.gate = Gate::Finishing;
        MoveToBack(state.queued, state.immediate);
        state.Add(state.immediate, last);
    });
    TryFlush();
}

void Outbox::Detach()
{
    m_State.With([](State& state) {
        state.socket = nullptr;
        state.gate = Gate::Closed;
    });
}

void Outbox::EndConnection()
{
    MessageQueue discarded;
    m_State.With([&](State& state) {
        MessageQueue unsent = std::exchange(state.immediate, {});
        MoveToBack(state.queued, unsent);
        discarded.swap(state.first);
        for (MessagePtr& message : unsent)
            (BelongsToConnection(message) ? discarded : state.queued).push_back(std::move(message));
        for (const MessagePtr& message : discarded)
            state.RemovePending(*message);
    });
    m_PendingChanged.notify_all();
}

std::optional<TimePoint> Outbox::Flush()
{
    while (true) {
        const Attempt attempt = m_State.With(SendNext);
        if (attempt.newBacklog)
            m_OnBacklog();
        if (!attempt.sent)
            return attempt.retry;
        m_PendingChanged.notify_all();
        RecordSent(*attempt.sent);
    }
}

Outbox::Attempt Outbox::SendNext(State& state)
{
    MessageQueue* queue = state.NextQueue();
    if (!queue) {
        state.backlog = false;
        return {};
    }
    if (!state.socket->TrySend(*queue->front()))
        return {.retry = state.socket->NextRetry(SteadyClock::now()),
                .newBacklog = !std::exchange(state.backlog, true)};

    Attempt attempt{.sent = std::move(queue->front())};
    queue->pop_front();
    state.RemovePending(*attempt.sent);
    return attempt;
}

void Outbox::TryFlush()
{
    try {
        Flush();
    } catch (const zmq::error_t&) {
        // The messenger's thread gets the same error when it retries, and reconnects.
        m_OnBacklog();
    }
}

void Outbox::RecordSent(const Message& message)
{
    ++m_SentCount;
    m_SentLog.Write(message);
    DebugMessage("Sent message on socket: ", message);
}

size_t Outbox::Size() const
{
    return m_State.Lock()->pending.size();
}

void Outbox::Purge()
{
    PurgeQueue(m_State.With([](State& state) {
        MessageQueue all;
        for (MessageQueue* queue : {&state.first, &state.immediate, &state.queued})
            MoveToBack(*queue, all);
        state.pending.clear();
        return all;
    }));
    m_PendingChanged.notify_all();
}

String Outbox::Endpoint() const
{
    const auto state = m_State.Lock();
    return state->socket ? state->socket->Endpoint() : String();
}

}
