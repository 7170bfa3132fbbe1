#pragma once

#include <memory>

#include <zelk/uid.h>

// Each sender triggers an event and then notifies the watching clients. Call them without a lock.
namespace plonix {

using namespace zelk;

class ClientEngine;
class Job;
struct Farm;

/// Announces a job that was loaded or revived as a new job.
void AnnounceLoadedJob(Farm& farm, const UID& job);

void SendFirstWorkEvent(Farm& farm, const std::shared_ptr<Job>& job,
                        const std::shared_ptr<Job>& unit, const ClientEngine& engine);
void SendWorkAssignedEvent(Farm& farm, const std::shared_ptr<Job>& job,
                           const std::shared_ptr<Job>& unit, const ClientEngine& engine);
/// Adds the unit's current status and note to its job's history.
void PushHistoryElement(Farm& farm, const std::shared_ptr<Job>& unit, const UID& engine);

/// Also applies the change to the jobs that run once on each engine.
void SendEngineUpdatedEvent(Farm& farm, const std::shared_ptr<ClientEngine>& engine);

}
