#pragma once

#include <memory>

#include <zelk/string.h>
#include <zelk/uid.h>

// The changes in the life of units, jobs and engines. Call these without a lock.
namespace plonix {

using namespace zelk;

class ClientEngine;
struct Farm;

enum class AddHistory { No, Yes };

/// Ends a unit with the given status: releases all that it holds, informs its job's distributor and
/// finishes the job if that was its last work. Only the first call for a unit has an effect.
void EngineFinishedWork(Farm& farm, const UID& unit, int status, AddHistory history);

/// Applies a value that a running unit reported. Does nothing for an unknown unit.
void WorkParameterChanged(Farm& farm, const UID& unit, String name, String value);

/// Ends a unit everywhere at once, without waiting for its engine.
void KillZombie(Farm& farm, const UID& unit, int status);

/// Marks the engine as offline or asleep, and starts the wait for its running units.
void EngineDisconnected(Farm& farm, const std::shared_ptr<ClientEngine>& engine, bool asleep);

/// Removes an engine that is not online, and announces that.
void RemoveEngine(Farm& farm, const UID& engine);

}
