#pragma once

#include <zelk/signal.h>

namespace plonix {
using namespace zelk;

/// The base class of objects that do periodic work. They share one timer, which runs while at least
/// one such object exists. For the GUI thread only.
///
/// The timer stands still while one of its handlers runs, so a handler must not open a dialog or a
/// menu itself. Use CallAfter for that.
class wxTimed {
public:
    /// Emitted every 100 and every 250 milliseconds while the timer runs.
    static Signal0<> s_Timer0100;
    static Signal0<> s_Timer0250;

    wxTimed();
    /// A copy is not called.
    wxTimed(const wxTimed&) {}
    wxTimed& operator=(const wxTimed&) { return *this; }
    virtual ~wxTimed();

    /// Called every 250 milliseconds.
    virtual void OnTimer() = 0;
};

}
