#pragma once

#include <memory>

#include <plonix/jobstatus.h>
#include <zelk/string.h>
#include <zelk/uid.h>

// The changes in the life of units, jobs and engines. Call these without a lock.
namespace plonix {

using namespace zelk;

class ClientEngine;
struct Farm;
struct WorkInfo;

enum class AddHistory {
    No,
    Yes, ///< To the job's history.
    Result, ///< To the engine's history too, with the unit's image or error as the note.
};

// Running units: workchanges.cpp

/// Applies the status with which a unit has started. Any other status ends the unit.
void WorkStartReported(Farm& farm, const WorkInfo& info,
                       const std::shared_ptr<ClientEngine>& engine, int status);

/// Applies a value that a running unit reported. Does nothing for an unknown unit.
void WorkParameterChanged(Farm& farm, const UID& unit, String name, String value);

// The end of a unit: workending.cpp

/// Ends a unit with the given status: releases all that it holds, informs its job's distributor and
/// finishes the job if that was its last work. Only the first call for a unit has an effect, and
/// returns true. Exceptions from event handlers and distributors are logged.
bool EndUnit(Farm& farm, const UID& unit, int status, AddHistory history);

/// Ends a unit that its engine no longer runs, with `status` unless the engine has reported a result.
/// Returns false unless the unit was on that engine.
bool ProcessLostWork(Farm& farm, const UID& unit, const UID& engine, int status = JobStatus::Lost);

/// Takes a unit's cores, memory and GPUs off the engine's record, if there is one.
void ReleaseBooking(Farm& farm, const UID& unit, const UID& engine);

/// Asks the unit's engine to stop it. The unit ends when the engine answers, or at once if the
/// engine is not connected.
void StopUnit(Farm& farm, const UID& unit, int status, const String& reason);

inline constexpr const char* k_ZombieReason = "Zombie worker";

/// Ends a unit everywhere at once, without waiting for its engine.
void KillZombie(Farm& farm, const UID& unit, int status);

// Engines: engineleaving.cpp

enum class Departure {
    ConnectionLost, ///< The engine may still run its units, and report them when it returns.
    Stopped,
    Asleep,
};

/// Marks the engine as offline or asleep, and starts the wait for its running units. Those that an
/// engine has left without receiving are taken back instead.
void EngineDisconnected(Farm& farm, const std::shared_ptr<ClientEngine>& engine,
                        Departure departure);

/// Removes an engine that is not online, and announces that.
void RemoveEngine(Farm& farm, const UID& engine);

}
