#pragma once

#include <memory>

#include <zelk/exception.h>
#include <zelk/timeout.h>

namespace zelk {

/// What locks and waits throw when the system refuses. Always fatal.
class SyncException : public Exception {
public:
    SyncException(const String& module, const String& method, int error, const String& message,
                  int osError = 0, const String& debugMessage = String::Null);
    [[noreturn]] static void Throw(const String& module, const String& method, int error,
                                   const String& message, int osError = 0,
                                   const String& debugMessage = String::Null);
};

/// An event that threads wait for. Copies share it.
///
/// An automatic trigger lets one waiter through and clears itself; a manual one stays set until
/// Reset.
class Trigger {
public:
    explicit Trigger(bool autoReset = true, bool initiallySet = false);
    Trigger(const Trigger&) = default; // also in place of a move, which would leave no event
    Trigger& operator=(const Trigger&) = default;

    void Signal();
    void Reset();

    /// False after `timeout` without the event; a negative time waits without limit.
    bool Wait(Timeout timeout = Timeout::Infinite()) const;

private:
    struct Event;
    std::shared_ptr<Event> m_Event;
};

}
