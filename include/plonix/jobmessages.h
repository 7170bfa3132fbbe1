#pragma once

#include <plonix/jobhistory.h>
#include <plonix/message.h>

/// The messages about whole jobs. On the master, a message about a unit of work has the sync ID of
/// the parent job.
namespace plonix {

class Job;

/// A new or changed job. Unpacking fails if the job's product is not installed.
class JobMsg : public MessageType<JobMsg, "5af15ded-615e-4ce0-adc4-c91feccf37c5"> {
public:
    void Fill(std::shared_ptr<Job> job) { m_Job = std::move(job); }
    String DisplayAsString() const override;
    void ExtractSyncID() override;

    /// Shared with the sender, and required for packing. If it is set before Unpack, that job is
    /// overwritten and must have the right type.
    std::shared_ptr<Job> m_Job;
    bool m_WithStatus = false; ///< Whether the distributor's progress is sent too.

protected:
    void Fields(Wire& wire) override;
};

class FinishedJobMsg
    : public MessageType<FinishedJobMsg, "1aaf9051-89d4-4a2a-820f-8b8b4af6c7a8", JobMsg> {};

/// Also the master's answer to a request that names an unknown job.
class DeleteJobMsg : public MessageType<DeleteJobMsg, "165d3dbe-f74d-44f4-a800-0a5f4013bc06"> {
public:
    void Fill(const UID& job) { m_JobID = job; }
    String DisplayAsString() const override;
    void ExtractSyncID() override { SetSyncID(m_JobID); }

    UID m_JobID;
    bool m_Immediately = false; ///< Stop the running work instead of waiting for it.

protected:
    void Fields(Wire& wire) override;
};

class JobParameterMsg
    : public MessageType<JobParameterMsg, "dc218a6e-2698-4cd8-930c-274a81b46393"> {
public:
    void Fill(const UID& job, const String& name, const String& value);
    String DisplayAsString() const override;
    void ExtractSyncID() override;

    UID m_JobID;
    String m_Name;
    String m_Value;

protected:
    void Fields(Wire& wire) override;
};

/// The times in the history stay on the master's clock.
class JobHistoryMsg : public MessageType<JobHistoryMsg, "883612b3-e47a-472e-8a92-26cd93b3f3ab"> {
public:
    String DisplayAsString() const override;
    void ExtractSyncID() override { SetSyncID(m_JobID); }

    UID m_JobID;
    JobHistory m_History;

protected:
    void Fields(Wire& wire) override;
};

}
