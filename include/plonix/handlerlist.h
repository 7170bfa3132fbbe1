#pragma once

#include <atomic>
#include <concepts>
#include <functional>

#include <zelk/signal.h>

namespace plonix {

using namespace zelk;

/// The base of every object that handles messages or events.
using Receiver = HasSlots<ThreadPolicy::LocalThreaded>;

namespace detail {

/// The part of HandlerList that does not depend on the argument type, and is compiled only once.
class UntypedHandlerList {
public:
    /// Removes the receiver's first connection. Does not wait for calls in progress.
    void Disconnect(Receiver* receiver);
    bool Empty() const;

protected:
    using Callback = std::function<void(Receiver*, const void*& argument)>;

    void Add(Receiver* receiver, Callback callback);
    void Call(const void* argument) const;

private:
    std::atomic<Signal1<const void*>*> m_Signal = nullptr; // created by the first Add
};

}

/// The handlers of one message or event class, which take an `Argument&`.
///
/// Thread-safe. Meant to be static: it is constant-initialised and never destroyed, so that static
/// initialisers and threads that outlive `main` can use it.
template <class Argument>
class HandlerList : public detail::UntypedHandlerList {
public:
    /// A handler that is connected twice is called twice.
    template <class R, class Base>
    void Connect(R* receiver, void (Base::*method)(Argument&))
    {
        Add(receiver, [method](Receiver* to, const void* argument) {
            (static_cast<R*>(to)->*method)(Cast(argument));
        });
    }

    /// Connects any function for the lifetime of `receiver`.
    void Connect(Receiver* receiver, std::invocable<Argument&> auto handler)
    {
        Add(receiver, [handler](Receiver*, const void* argument) { handler(Cast(argument)); });
    }

    /// Calls the handlers that are connected now, in connection order, on this thread.
    ///
    /// Holds no shared lock meanwhile, so several threads can be in the same handler. A handler
    /// that is disconnected during the call still runs, unless its receiver was destroyed;
    /// `Receiver::DisconnectAll` waits for the call. An exception skips the remaining handlers.
    void Emit(Argument& argument) const { Call(&argument); }

private:
    static Argument& Cast(const void* argument)
    {
        return *static_cast<Argument*>(const_cast<void*>(argument));
    }
};

}
