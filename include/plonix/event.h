#pragma once

#include <plonix/handlerlist.h>
#include <plonix/typeid.h>
#include <zelk/calltrace.h>

namespace plonix {

/// An in-process notification.
///
/// The code that announces something creates the event on its stack, fills its fields and calls
/// Trigger. Handlers may change the fields; a field named `allow` lets them veto the change.
class Event {
public:
    virtual ~Event() = default;

    /// Calls the handlers of this class, not those of its base class. See HandlerList::Emit.
    virtual void Trigger() = 0;
};

/// Gives the event class `Self` its type ID, its name and its own handlers:
///
///     struct PoolEmptiedEvt : EventType<PoolEmptiedEvt, "84cf2dbc-..."> {
///         UID poolID;
///     };
///
/// Clients subscribe to the master's notifications by type ID, so an ID never changes.
template <class Self, TypeID id, class Base = Event>
class EventType : public Base {
public:
    static constexpr UID TYPE() { return UID(id.bytes); }
    static constexpr const char* TypeName() { return ClassName<Self>(); }

    template <class R, class Owner>
    static void AddHandler(R* receiver, void (Owner::*method)(Self&))
    {
        s_Handlers.Connect(receiver, method);
    }
    static void AddHandler(Receiver* receiver, std::invocable<Self&> auto handler)
    {
        s_Handlers.Connect(receiver, handler);
    }
    /// Removes the receiver's first handler. A trigger in progress still calls it.
    static void DelHandler(Receiver* receiver) { s_Handlers.Disconnect(receiver); }

    void Trigger() override
    {
        _CallEntry here;
        s_Handlers.Emit(static_cast<Self&>(*this));
    }

private:
    static inline constinit HandlerList<Self> s_Handlers;
};

}
