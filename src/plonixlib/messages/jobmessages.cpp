#include <plonix/jobmessages.h>

#include <plonix/appqueries.h>
#include <plonix/jobfactory.h>
#include <plonix/secrets.h>
#include <plonix/wire.h>
#include <zelk/format.h>

#include "jobfields.h"

namespace plonix {

namespace {

void TransferStatus(Wire& wire, Job& job)
{
    if (wire.Reading())
        job.GetDistributor().UnpackStatus(job, wire.In(), wire.Version());
    else
        job.GetDistributor().PackStatus(job, wire.Out());
}

}

String JobMsg::DisplayAsString() const
{
    if (!m_Job)
        return String(TypeName()) + " no job";

    return String(TypeName()) + " job '" + m_Job->Name() + "' (" + m_Job->TypeString() + ") "
        + (m_Job->Parent() ? "child {" : "parent {") + m_Job->ID().ToString() + "}"
        + (m_Job->IsPaused() ? " PAUSED" : "");
}

void JobMsg::ExtractSyncID()
{
    if (m_Job)
        SetSyncID(AppQueries::Current().GetWorkParentID(m_Job->ID()));
}

void JobMsg::Fields(Wire& wire)
{
    const bool providedByReader = wire.Reading() && m_Job;
    const UID type = TransferJobType(wire, m_Job);
    if (providedByReader && m_Job->Type() != type)
        Exception::Throw("JobMsg", "Unpack", Err::WrongState,
                         "User provided Job type (" + m_Job->Type().ToString()
                             + ") is incorrect for incomming job message (" + type.ToString()
                             + ")");

    TransferJob(wire, *m_Job, wire.Version());
    wire(m_WithStatus);
    if (m_WithStatus)
        TransferStatus(wire, *m_Job);
}

String DeleteJobMsg::DisplayAsString() const
{
    return String(TypeName()) + ": {" + m_JobID.ToString() + "}";
}

void DeleteJobMsg::Fields(Wire& wire)
{
    wire(m_JobID, m_Immediately);
}

void JobParameterMsg::Fill(const UID& job, const String& name, const String& value)
{
    m_JobID = job;
    m_Name = name;
    m_Value = value;
}

String JobParameterMsg::DisplayAsString() const
{
    const String value = IsSecretInAnyProduct(m_Name) ? k_SecretMask : m_Value;
    return String(TypeName()) + " " + m_Name + " = " + value + " for " + m_JobID.ToString();
}

void JobParameterMsg::ExtractSyncID()
{
    SetSyncID(AppQueries::Current().GetWorkParentID(m_JobID));
}

void JobParameterMsg::Fields(Wire& wire)
{
    wire(m_JobID, m_Name, m_Value);
}

String JobHistoryMsg::DisplayAsString() const
{
    if (m_History.Empty())
        return "JobHistoryMsg: EMPTY";
    return SFormat("JobHistoryMsg: %zu items", m_History.size());
}

void JobHistoryMsg::Fields(Wire& wire)
{
    const Wire::UnadjustedTimes unadjusted(wire);
    wire(m_JobID, m_History);
}

}
