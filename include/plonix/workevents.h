#pragma once

#include <plonix/engine.h>
#include <plonix/jobevents.h>
#include <plonix/workhistory.h>

/// Events about the stages of a unit of work.
///
/// Their destructors trigger follow-up events, so an event must not end under an object lock. An
/// exception from a handler of a follow-up event is logged, and the next one is still triggered.
namespace plonix {

/// A handler that changes the job or the engine sets the matching flag. The destructor of the event
/// then triggers JobUpdatedEvt and EngineUpdatedEvt, in that order.
struct WorkEvent : JobEvent {
    std::shared_ptr<Job> work; ///< The unit; `job` is its parent.
    Engine engine;
    bool jobModified = false;
    bool engineModified = false;
};

struct WorkAssignedEvt
    : EventType<WorkAssignedEvt, "c58e7f67-627c-4bce-8148-ce57ae658b79", WorkEvent> {
    ~WorkAssignedEvt() override;
};

/// The unit is the first of its job.
struct FirstWorkEvt : EventType<FirstWorkEvt, "f34cf004-500a-40eb-ae1f-671c1c09550b", WorkEvent> {
    ~FirstWorkEvt() override;
};

struct WorkStartedEvt
    : EventType<WorkStartedEvt, "eb724cfe-d4c5-4681-b7b0-7e9aff61df22", WorkEvent> {
    ~WorkStartedEvt() override;
};

/// If `passOn` is set, the destructor also triggers the matching "Unsuccessful" event for a failed
/// or canceled unit, or the "Successful" event for any other.
struct WorkResultEvent : WorkEvent {
    /// Copies everything but `passOn`.
    void Copy(const WorkResultEvent& other) { WorkEvent::operator=(other); }

    bool passOn = true;
};

/// The unit's process has run on this worker, and the result is not reported yet.
struct WorkPostExecuteEvt
    : EventType<WorkPostExecuteEvt, "69515ec5-e489-4eb1-b689-ecc6c633810e", WorkResultEvent> {
    ~WorkPostExecuteEvt() override;
};

struct WorkPostExecuteSuccessfulEvt
    : EventType<WorkPostExecuteSuccessfulEvt, "e1088e40-898b-449c-b0e3-55e6040d5260",
                WorkPostExecuteEvt> {
    WorkPostExecuteSuccessfulEvt() { passOn = false; }
};

struct WorkPostExecuteUnsuccessfulEvt
    : EventType<WorkPostExecuteUnsuccessfulEvt, "35520077-be78-42bc-aaa4-84660d20a2c0",
                WorkPostExecuteEvt> {
    WorkPostExecuteUnsuccessfulEvt() { passOn = false; }
};

struct WorkFinishedEvt
    : EventType<WorkFinishedEvt, "443aa705-cd36-48f7-afdd-7a2316c12a1c", WorkResultEvent> {
    ~WorkFinishedEvt() override;
};

struct WorkFinishedSuccessfulEvt
    : EventType<WorkFinishedSuccessfulEvt, "678bb342-5952-4417-9221-72c2c9723e94",
                WorkFinishedEvt> {
    WorkFinishedSuccessfulEvt() { passOn = false; }
};

struct WorkFinishedUnsuccessfulEvt
    : EventType<WorkFinishedUnsuccessfulEvt, "dcde1648-688a-4a83-9c94-e5875783a225",
                WorkFinishedEvt> {
    WorkFinishedUnsuccessfulEvt() { passOn = false; }
};

/// The master has added this record to the history of a unit.
struct WorkHistoryAddedEvt : EventType<WorkHistoryAddedEvt, "b27e66b2-78d4-456b-899a-fe3abeb5a859">,
                             WorkHistoryElement {
    std::shared_ptr<Job> work;
    UID engineID;
};

}
