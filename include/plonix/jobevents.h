#pragma once

#include <memory>

#include <plonix/event.h>
#include <zelk/time.h>

/// Events about jobs and their parameters.
namespace plonix {

class Job;

struct JobEvent : Event {
    std::shared_ptr<Job> job;
};

struct NewJobEvt : EventType<NewJobEvt, "1961d34e-be71-4aa4-b035-a6e79c732220", JobEvent> {};

struct JobUpdatedEvt : EventType<JobUpdatedEvt, "ffe97f57-0694-4513-b6d8-5314a5a3c878", JobEvent> {
};

/// The master also triggers it for a job that it deletes.
struct FinishedJobEvt
    : EventType<FinishedJobEvt, "df3a2fb0-4648-4a75-8e9a-d3f4cee01269", JobEvent> {};

/// Triggered before the job is erased.
struct DeletingJobEvt
    : EventType<DeletingJobEvt, "deff6ce6-9424-40da-aef0-0610b4ad5bc0", JobEvent> {};

struct JobArchivedEvt : EventType<JobArchivedEvt, "a27b13e9-e63a-4dbd-84fa-edc334166de2"> {
    UID jobID;
    String name;
    Time archiveTime;
    uint64 size = 0; ///< Of the archive file, in bytes.
};

/// The master is about to finish a job. Clearing `valid` makes the job fail.
struct ValidateJobEvt
    : EventType<ValidateJobEvt, "9eaa9745-e321-4fd7-ab64-b83ba5ae9497", JobEvent> {
    ValidateJobEvt() = default;
    explicit ValidateJobEvt(const std::shared_ptr<Job>& finished) { job = finished; }

    bool valid = true;
};

/// The dispatcher is about to start work of a job on an engine.
struct CheckJobForWorkEvt
    : EventType<CheckJobForWorkEvt, "b2bf4386-7a86-4185-b7bb-b77f626aa073", JobEvent> {
    UID engineID;
    std::shared_ptr<Job> work; ///< Null if the dispatcher has no unit yet.
    bool allow = true;
    String reason; ///< For the dispatch log, if `allow` is cleared.
};

/// Triggered before a parameter changes.
struct ParameterEvent : JobEvent {
    String name;
    String value;
    bool allow = true;
};

struct JobParameterChangedEvt
    : EventType<JobParameterChangedEvt, "25fe70f6-6067-4a0a-a057-b7c558b20c7e", ParameterEvent> {};

/// Replaces JobParameterChangedEvt for the parameter "WorkFinished".
struct WorkFinishedParameterEvt
    : EventType<WorkFinishedParameterEvt, "8b9f798a-5781-47fb-bfff-ebad7c6c5501", ParameterEvent> {
};

/// `job` is the unit of work. A worker reports the name and value that the handlers leave.
struct WorkParameterChangedEvt
    : EventType<WorkParameterChangedEvt, "9512f1ba-0919-4577-b1fe-15c1085ab579", ParameterEvent> {};

}
