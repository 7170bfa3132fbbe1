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
    /// Ends the units that their engine has left without receiving, and those whose engine has been
    /// gone for longer than "LostWorkTimeout".
    void CheckLostWork(Time now);

private:
    /// Limits how often a check runs.
    class Interval {
    public:
        explicit Interval(Time length) : m_Length(length) {}

        /// Starts the next interval if it returns true. A clock that was set back also ends one.
        bool HasPassed(Time now);

    private:
        Time m_Length;
        Time m_Start;
    };

    void DelayedDelete(Time now);
    void CheckWorkNotStarted(Time now);
    void CheckOvertimeUnits(Time now);
    void CheckForIdleEngines(Time now);

    Farm& m_Farm;
    const IdleEngines m_IdleEngines;
    Interval m_DeleteInterval{std::chrono::minutes(5)};
    Interval m_OvertimeInterval{std::chrono::minutes(1)};
    Interval m_IdleInterval{std::chrono::seconds(5)};
    Interval m_HeapInterval{std::chrono::seconds(10)};
};

}
