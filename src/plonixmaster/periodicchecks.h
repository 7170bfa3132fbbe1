#pragma once

#include <zelk/time.h>

namespace plonix {

using namespace zelk;

struct Farm;

/// The housekeeping of a primary: deletes old jobs, takes back work that never started, was lost or
/// runs overtime, and sends idle engines to sleep.
///
/// Used only on the main thread.
class PeriodicChecks {
public:
    enum class IdleEngines { KeepAwake, SendToSleep };

    PeriodicChecks(Farm& farm, IdleEngines idleEngines);

    /// Runs the checks that are due.
    void Run(Time now);
    /// Ends the units whose engine has been gone for longer than "LostWorkTimeout".
    void CheckLostWork(Time now);
};

}
