#include "role/messageintake.h"

#include <plonix/clientmessages.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/threadpool.h>

namespace plonix {

void MessageIntake::Receive(const std::shared_ptr<Message>& message, const Client& client)
{
    if (const Received received{message, client}; Admit(received))
        Handle(received);
}

bool MessageIntake::Admit(const Received& received)
{
    const auto state = m_State.Lock();
    if (state->mode == Mode::Closed)
        return false;

    const UID& client = received.client->ID();
    if (state->mode == Mode::Holding || state->kept.contains(client)) {
        LogDebug("Save message for later");
        state->kept[client].push_back(received);
        return false;
    }
    ++state->runningHandlers;
    return true;
}

std::optional<MessageIntake::Received> MessageIntake::TakeKept(const UID& client)
{
    const auto state = m_State.Lock();
    const auto kept = state->kept.find(client);
    if (state->mode != Mode::Open || kept == state->kept.end())
        return std::nullopt;
    if (kept->second.empty()) {
        state->kept.erase(kept);
        return std::nullopt;
    }

    Received oldest = std::move(kept->second.front());
    kept->second.pop_front();
    ++state->runningHandlers;
    return oldest;
}

void MessageIntake::Handle(const Received& received)
{
    m_Handler(received.message, received.client);

    const auto state = m_State.Lock();
    if (--state->runningHandlers == 0)
        m_Idle.notify_all();
}

void MessageIntake::Hold()
{
    m_State.Lock()->mode = Mode::Holding;
}

void MessageIntake::Open()
{
    vector<UID> clients;
    m_State.With([&](State& state) {
        state.mode = Mode::Open;
        for (const auto& [client, messages] : state.kept)
            clients.push_back(client);
    });

    LogInfo(SFormat("%zu pending sync IDs to process", clients.size()));
    for (const UID& client : clients) {
        const auto handleKept = [this, client] {
            while (const std::optional<Received> received = TakeKept(client))
                Handle(*received);
        };
        ThreadPool::Enqueue(handleKept, "Dispatcher", client);
    }
}

void MessageIntake::Close()
{
    _CallEntry here;

    auto state = m_State.Lock();
    state->mode = Mode::Closed;
    state->kept.clear();
    state.Wait(m_Idle, [&] { return state->runningHandlers == 0; });
}

}
