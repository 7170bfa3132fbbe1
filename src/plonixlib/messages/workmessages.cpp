#include <plonix/workmessages.h>

#include <plonix/appqueries.h>
#include <plonix/wire.h>
#include <zelk/format.h>

#include "jobfields.h"
#include "versions.h"

namespace plonix {

namespace {

String IdentifyJob(const Job& job)
{
    return "{" + job.ID().ToString() + "} " + job.Name() + " (" + job.TypeString() + ")";
}

}

String StartWorkMsg::DisplayAsString() const
{
    return String(TypeName()) + k_NL + (m_Job ? "\tJob:  " + IdentifyJob(*m_Job) : "\nNo Job")
        + k_NL + (m_Work ? "\tWork: " + IdentifyJob(*m_Work) : "\tNo Work");
}

void StartWorkMsg::Fields(Wire& wire)
{
    JobMsg::Fields(wire);
    {
        const Wire::UnadjustedTimes duration(wire);
        wire(m_Delay);
    }
    TransferJobType(wire, m_Work);
    TransferJob(wire, *m_Work, wire.Version());
}

void StartedWorkMsg::Fields(Wire& wire)
{
    JobMsg::Fields(wire);
    wire(m_EngineID);
    if (version::HasDispatchPool(wire.Version()))
        wire(m_PoolID);
    else
        m_PoolID = m_Job->Pool();
}

void FirstWorkStartedMsg::Fields(Wire& wire)
{
    JobMsg::Fields(wire);
    wire(m_WorkID, m_EngineID);
}

void ProcessingWorkMsg::Fill(const UID& work, int status)
{
    m_WorkID = work;
    m_Status = status;
}

void ProcessingWorkMsg::FromJob(const std::shared_ptr<const Job>& work)
{
    Fill(work->ID(), work->Status());
}

String ProcessingWorkMsg::DisplayAsString() const
{
    const bool named = m_Status >= JobStatus::Paused && m_Status <= JobStatus::Orphaned;
    return String(TypeName()) + ": " + m_WorkID.ToString() + " - "
        + (named ? JobStatus::Name(m_Status) : SFormat("%d", m_Status));
}

void ProcessingWorkMsg::ExtractSyncID()
{
    SetSyncID(AppQueries::Current().GetWorkParentID(m_WorkID));
}

void ProcessingWorkMsg::Fields(Wire& wire)
{
    wire(m_WorkID, m_Status);
}

String WorkHistoryElementMsg::DisplayAsString() const
{
    return "WorkHistoryElementMsg  |  WorkID: " + m_WorkID.ToString() + "  EngineID: "
        + m_EngineID.ToString() + SFormat(" ... Status: %d  Note: ", Status()) + Note();
}

void WorkHistoryElementMsg::ExtractSyncID()
{
    SetSyncID(AppQueries::Current().GetWorkParentID(m_WorkID));
}

void WorkHistoryElementMsg::Fields(Wire& wire)
{
    const Wire::UnadjustedTimes unadjusted(wire);
    wire(m_WorkID, m_EngineID, static_cast<WorkHistoryElement&>(*this));
    if (version::HasHistoryJobAndName(wire.Version()))
        wire(m_JobID, m_Name);
}

void StopWorkMsg::Fill(const UID& id, int status, const String& reason)
{
    m_ID = id;
    m_Status = status;
    m_Reason = reason;
}

String StopWorkMsg::DisplayAsString() const
{
    return String(TypeName()) + ": " + m_Reason;
}

void StopWorkMsg::Fields(Wire& wire)
{
    wire(m_ID, m_Status);
    if (version::HasStopReason(wire.Version()))
        wire(m_Reason);
}

void UsurpWorkMsg::Fields(Wire& wire)
{
    wire(m_Priority);
}

}
