#pragma once

#include <optional>

#include <plonix/clock.h>
#include <zelk/uid.h>

namespace plonix {

using namespace zelk;

struct Farm;

/// The housekeeping of a primary: deletes old jobs, takes back work that never started, was lost or
/// runs overtime, gives up partial images that are lost, and sends idle engines to sleep.
///
/// Used only on the main thread.
class PeriodicChecks {
public:
    enum class IdleEngines { KeepAwake, SendToSleep };

    PeriodicChecks(Farm& farm, IdleEngines idleEngines);

    /// Runs the checks that are due.
    void Run(const Moment& now);
    /// Ends the units that their engine has left without receiving, and those whose engine has been
    /// gone for longer than "LostWorkTimeout".
    void CheckLostWork(TimePoint now);

private:
    /// Limits how often a check runs.
    class Interval {
    public:
        explicit Interval(Duration length) : m_Length(length) {}

        /// Starts the next interval if it returns true.
        bool HasPassed(TimePoint now);

    private:
        Duration m_Length;
        std::optional<TimePoint> m_Start;
    };

    void DelayedDelete(const Moment& now);
    /// False for an hour after the date has been changed.
    bool IsDateReliable(const Moment& now);
    void CheckWorkNotStarted(TimePoint now);
    /// Gives up the partial images of engines that have been offline for "LostWorkTimeout".
    void CheckPartialImages(TimePoint now);
    void CheckOvertimeUnits(TimePoint now);
    void CheckForIdleEngines(TimePoint now);

    Farm& m_Farm;
    const IdleEngines m_IdleEngines;
    Interval m_DeleteInterval{std::chrono::minutes(5)};
    Interval m_OvertimeInterval{std::chrono::minutes(1)};
    Interval m_ImageInterval{std::chrono::seconds(5)};
    Interval m_IdleInterval{std::chrono::seconds(5)};
    map<UID, TimePoint> m_OfflineSince; // as the checks of partial images have seen it
    TimePoint m_LastImageCheck;
    std::optional<Moment> m_LastDateCheck;
    std::optional<TimePoint> m_DateChanged;
};

}
