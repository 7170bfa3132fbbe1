#include "messenger/master/clientlink.h"

namespace plonix {

ClientLink::ClientLink(std::shared_ptr<ClientConnectMsg> client, std::unique_ptr<SendSocket> socket)
    : m_Client(std::move(client)),
      m_Local(!socket),
      m_State({std::move(socket), {}})
{
}

bool ClientLink::State::Add(const MessagePtr& message)
{
    if (!socket || complete)
        return false;
    queue.push_back(message);
    return true;
}

bool ClientLink::Push(const MessagePtr& message)
{
    PackForSending(*message);
    return m_State.Lock()->Add(message);
}

bool ClientLink::PushLast(const MessagePtr& message)
{
    PackForSending(*message);
    const auto state = m_State.Lock();
    const bool added = state->Add(message);
    state->complete = true;
    return added;
}

MessagePtr ClientLink::SendNext()
{
    const auto state = m_State.Lock();
    if (state->queue.empty() || !state->socket->TrySend(*state->queue.front()))
        return nullptr;
    MessagePtr sent = std::move(state->queue.front());
    state->queue.pop_front();
    return sent;
}

std::optional<TimePoint> ClientLink::NextRetry(TimePoint now) const
{
    const auto state = m_State.Lock();
    return state->queue.empty() ? std::nullopt : std::optional(state->socket->NextRetry(now));
}

void ClientLink::Close(TimePoint lingerUntil)
{
    State closed = m_State.Exchange({});
    if (const TimePoint now = SteadyClock::now(); closed.socket && lingerUntil > now)
        closed.socket->Linger(lingerUntil - now);
    PurgeQueue(std::move(closed.queue));
}

}
