#pragma once

#include <memory>

#include <zelk/exception.h>
#include <zelk/timeout.h>

namespace zelk {

/// Thrown when a synchronization primitive fails. Always logged as a fatal error.
class SyncException : public Exception {
public:
    SyncException(const String& module, const String& method, int error, const String& message,
                  int osError = 0, const String& debugMessage = String::Null);
    [[noreturn]] static void Throw(const String& module, const String& method, int error,
                                   const String& message, int osError = 0,
                                   const String& debugMessage = String::Null);
};

/// An event that threads can wait for. Copies refer to the same event.
///
/// An auto-reset trigger releases one waiter and is then cleared. A manual-reset trigger stays set
/// until Reset is called.
///
/// Thread-safe.
class Trigger {
public:
    explicit Trigger(bool autoReset = true, bool initiallySet = false);
    Trigger(const Trigger&) = default; // also used for moves, so m_Event is never null
    Trigger& operator=(const Trigger&) = default;

    void Signal();
    void Reset();

    /// Blocks until the trigger is set. Returns false on timeout.
    bool Wait(Timeout timeout = Timeout::Infinite()) const;

private:
    struct Event;
    std::shared_ptr<Event> m_Event;
};

}
