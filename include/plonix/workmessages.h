#pragma once

#include <plonix/jobmessages.h>
#include <plonix/jobstatus.h>

/// The messages that follow a unit of work from its assignment to its end.
namespace plonix {

/// Asks an engine to run `m_Work`, a unit of `m_Job`.
class StartWorkMsg
    : public MessageType<StartWorkMsg, "72eeb1ac-68e1-4507-9b1f-5825668aa073", JobMsg> {
public:
    String DisplayAsString() const override;

    std::shared_ptr<Job> m_Work;
    Time m_Delay; ///< How long the engine waits first.

protected:
    void Fields(Wire& wire) override;
};

/// A unit in progress; `m_Job` is the unit.
class StartedWorkMsg
    : public MessageType<StartedWorkMsg, "9e225039-c14d-4df9-9334-0e3c31cccab0", JobMsg> {
public:
    UID m_EngineID;
    UID m_PoolID; ///< The pool through which the unit was dispatched.

protected:
    void Fields(Wire& wire) override;
};

class AssignedWorkMsg
    : public MessageType<AssignedWorkMsg, "d3414c04-5c56-45a2-8592-720fed2465c0", StartedWorkMsg> {
public:
    virtual bool MustBeSynchronous() const { return true; }
};

/// The first unit of `m_Job` has started.
class FirstWorkStartedMsg
    : public MessageType<FirstWorkStartedMsg, "33447458-af0c-47ed-98de-d3fd02d1d359", JobMsg> {
public:
    UID m_WorkID;
    UID m_EngineID;

protected:
    void Fields(Wire& wire) override;
};

/// An engine has begun to process a unit, or has failed to.
class ProcessingWorkMsg
    : public MessageType<ProcessingWorkMsg, "d5192e04-dcdc-4c72-a570-0b2a042a6619"> {
public:
    void Fill(const UID& work, int status);
    /// Takes the ID and the status of the unit.
    void FromJob(const std::shared_ptr<const Job>& work);
    String DisplayAsString() const override;
    void ExtractSyncID() override;

    UID m_WorkID;
    int m_Status = JobStatus::Pending;

protected:
    void Fields(Wire& wire) override;
};

class FinishedWorkMsg : public MessageType<FinishedWorkMsg, "2b5a2f7c-47a3-4ba4-b29c-7daca555a064",
                                           ProcessingWorkMsg> {};

/// `m_JobID` is the ID of the unit.
class WorkParameterChangedMsg
    : public MessageType<WorkParameterChangedMsg, "c37c039b-534f-4a4f-a2c3-507676291a1d",
                         JobParameterMsg> {
public:
    virtual bool MustBeSynchronous() const { return true; }
};

/// One new record of a unit's history. Its time stays on the master's clock.
class WorkHistoryElementMsg
    : public MessageType<WorkHistoryElementMsg, "93b1b119-856c-424f-8a62-0c59825123fd">,
      public WorkHistoryElement {
public:
    String DisplayAsString() const override;
    void ExtractSyncID() override;

    String m_Name; ///< Of the unit.
    UID m_WorkID;
    UID m_JobID;
    UID m_EngineID;

protected:
    void Fields(Wire& wire) override;
};

class StopWorkMsg : public MessageType<StopWorkMsg, "6eea773c-ac37-4a10-93ea-d395bade99dc"> {
public:
    void Fill(const UID& id, int status, const String& reason);
    String DisplayAsString() const override;

    UID m_ID;
    int m_Status = JobStatus::UserAborted; ///< The status that the stopped unit gets.
    String m_Reason;

protected:
    void Fields(Wire& wire) override;
};

/// Stops every unit of the job `m_ID`.
class StopAllWorkMsg
    : public MessageType<StopAllWorkMsg, "d07a7867-8b30-408f-8ae5-b4d35399c4c9", StopWorkMsg> {};

/// Stops the running work of every job whose priority is below `m_Priority`.
class UsurpWorkMsg : public MessageType<UsurpWorkMsg, "698b4b92-add8-44fa-a58c-68526c197e47"> {
public:
    signed char m_Priority = 0;

protected:
    void Fields(Wire& wire) override;
};

}
