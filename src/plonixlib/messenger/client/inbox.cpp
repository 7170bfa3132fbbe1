#include "messenger/client/inbox.h"

#include <plonix/appevents.h>
#include <plonix/appqueries.h>
#include <plonix/productmessages.h>
#include <plonix/settingmessages.h>

namespace plonix {
namespace {

bool DeliversOnTaskPool()
{
    return ThreadPool::IsReady() && !AppQueries::Current().IsMasterComponentProcess();
}

/// All messages share one key, so that none overtakes another.
void EnqueueInOrder(ThreadPool::Task task)
{
    constexpr UID k_Key("b3f0c1de-52a7-4a6e-9d35-7c1e8f4a2b60");
    ThreadPool::Enqueue(std::move(task), "ClientTranslator", k_Key);
}

bool IsBarrier(const UID& type)
{
    return type == ProductMsg::TYPE() || type == PathTranslationsMsg::TYPE();
}

}

MessagePtr Inbox::Unpack(const ReceivedFrame& frame)
{
    MessagePtr message = frame.Unpack();
    if (message)
        RecordReceived(*message);
    else
        LogWarning(SFormat("Read %zu bytes without creating a message", frame.Size()));
    return message;
}

void Inbox::RecordReceived(const Message& message)
{
    ++m_ReceivedCount;
    DebugMessage("Incoming Message: ", message);
    m_ReceivedLog.Write(message);
}

void Inbox::Deliver(const FramePtr& frame)
{
    if (DeliversOnTaskPool())
        return EnqueueInOrder([this, frame] { Announce(Unpack(*frame)); });

    // Other frames are unpacked at once, because a disconnection removes the products.
    const bool behindBarrier = m_State.With(
        [](const State& state) { return state.barriers > 0 || state.handlingBarrier; });
    if (behindBarrier && !IsBarrier(frame->Type()))
        Push({nullptr, frame});
    else if (MessagePtr message = Unpack(*frame))
        Push({std::move(message), nullptr});
}

void Inbox::Deliver(const MessagePtr& message)
{
    if (DeliversOnTaskPool())
        EnqueueInOrder([this, message] { Announce(message); });
    else
        Push({message, nullptr});
}

void Inbox::DeliverHere(const MessagePtr& message)
{
    if (DeliversOnTaskPool())
        Announce(message);
    else
        Push({message, nullptr});
}

void Inbox::Announce(const MessagePtr& message)
{
    if (!message)
        return;
    m_ProcessedLog.Write(*message);
    MessageReceivedEvt event;
    event.message = message;
    event.Trigger();
}

void Inbox::Push(Entry entry)
{
    m_State.With([&](State& state) {
        state.barriers += entry.message && IsBarrier(entry.message->Type());
        state.entries.push_back(std::move(entry));
    });
    m_Changed.notify_all();
    MessageReceivedEvt().Trigger();
}

std::optional<Inbox::Entry> Inbox::Pop()
{
    const auto state = m_State.Lock();
    state->handlingBarrier = false;
    if (state->entries.empty())
        return std::nullopt;

    Entry entry = std::move(state->entries.front());
    state->entries.pop_front();
    state->handlingBarrier = entry.message && IsBarrier(entry.message->Type());
    state->barriers -= state->handlingBarrier;
    return entry;
}

MessagePtr Inbox::Take()
{
    while (const std::optional<Entry> entry = Pop()) {
        if (MessagePtr message = entry->frame ? Unpack(*entry->frame) : entry->message) {
            m_ProcessedLog.Write(*message);
            return message;
        }
    }
    return nullptr;
}

void Inbox::Wait(Duration timeout)
{
    auto state = m_State.Lock();
    state.WaitFor(m_Changed, timeout,
                  [&] { return !state->entries.empty() || state->interrupted; });
    state->interrupted = false;
}

void Inbox::InterruptWait()
{
    m_State.Lock()->interrupted = true;
    m_Changed.notify_all();
}

size_t Inbox::Size() const
{
    return m_State.Lock()->entries.size();
}

void Inbox::Purge()
{
    PurgeQueue(m_State.With([](State& state) {
        state.barriers = 0;
        return std::exchange(state.entries, {});
    }));
}

}
