#include <plonix/handlerlist.h>

#include <memory>

namespace plonix::detail {

using UntypedSignal = Signal1<const void*>;

void UntypedHandlerList::Add(Receiver* receiver, Callback callback)
{
    if (!m_Signal.load()) {
        auto created = std::make_unique<UntypedSignal>();
        UntypedSignal* none = nullptr;
        if (m_Signal.compare_exchange_strong(none, created.get()))
            static_cast<void>(created.release());
    }
    m_Signal.load()->Connect(receiver, std::move(callback));
}

void UntypedHandlerList::Disconnect(Receiver* receiver)
{
    if (UntypedSignal* signal = m_Signal.load())
        signal->Disconnect(receiver);
}

bool UntypedHandlerList::Empty() const
{
    const UntypedSignal* signal = m_Signal.load();
    return !signal || signal->Empty();
}

void UntypedHandlerList::Call(const void* argument) const
{
    if (Empty())
        return;

    // Emit holds the signal's lock, so each call uses a copy that has a lock of its own.
    const UntypedSignal snapshot(*m_Signal.load());
    snapshot.Emit(argument);
}

}
