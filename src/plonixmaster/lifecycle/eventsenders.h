#pragma once

#include <memory>

#include <zelk/uid.h>

// Each sender triggers an event and then notifies the watching clients. Call them without a lock.
namespace plonix {

using namespace zelk;

class ClientEngine;
class Engine;
class Job;
class LockedJob;
struct Farm;

// Jobs

/// Announces a job that was loaded or revived as a new job.
void AnnounceLoadedJob(Farm& farm, const UID& job);
/// Triggers no event, and needs the lock: sends the job to the watchers of `eventType` and its own.
void NotifyJob(Farm& farm, const LockedJob& job, const UID& eventType);
void SendJobUpdatedEvent(Farm& farm, const UID& job);
void SendJobFinishedEvent(Farm& farm, const UID& job);
/// Erases the job between the event and the notification.
void SendJobDeletedEvent(Farm& farm, const UID& job);

// Units. `job` may be null if it is gone.

/// Triggers no event.
void NotifyWorkAssigned(Farm& farm, const std::shared_ptr<Job>& job,
                        const std::shared_ptr<Job>& unit, const ClientEngine& engine);
void SendFirstWorkEvent(Farm& farm, const std::shared_ptr<Job>& job,
                        const std::shared_ptr<Job>& unit, const ClientEngine& engine);
/// The event without a notification. It can take long, so clients are notified before.
void TriggerWorkAssignedEvent(const std::shared_ptr<Job>& job, const std::shared_ptr<Job>& unit,
                              const ClientEngine& engine);
void SendWorkStartedEvent(Farm& farm, const std::shared_ptr<Job>& job,
                          const std::shared_ptr<Job>& unit, const Engine& engine);
void SendWorkFinishedEvent(Farm& farm, const std::shared_ptr<Job>& job,
                           const std::shared_ptr<Job>& unit, const Engine& engine);
/// Adds the unit's current status and note to its job's history.
void PushHistoryElement(Farm& farm, const std::shared_ptr<Job>& unit, const UID& engine);

// Engines. The first two also apply the change to the jobs that run once on each engine.

void SendEngineConnectedEvent(Farm& farm, const std::shared_ptr<ClientEngine>& engine);
void SendEngineUpdatedEvent(Farm& farm, const std::shared_ptr<ClientEngine>& engine);
void SendEngineDisconnectedEvent(Farm& farm, const std::shared_ptr<ClientEngine>& engine);
/// Appends to the engine's history, saves and notifies, without an event. The caller may hold the
/// record's lock.
void SendEngineHistoryElement(Farm& farm, const std::shared_ptr<ClientEngine>& engine,
                              const String& text, const UID& job = UID::Null);

}
