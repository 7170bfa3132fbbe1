#include <plonix/infomessages.h>

#include <plonix/dispatchmessages.h>
#include <plonix/enginemessages.h>
#include <plonix/events.h>
#include <plonix/wire.h>
#include <zelk/format.h>

namespace plonix {

namespace {

constexpr UID k_FarmStateTypes[] = {
    ChangePoolEvt::TYPE(),
    DeletePoolEvt::TYPE(),
    DeletingJobEvt::TYPE(),
    EngineConnectedEvt::TYPE(),
    EngineDefaultChangedEvt::TYPE(),
    EngineDisconnectedEvt::TYPE(),
    EngineOptionUpdatedEvt::TYPE(),
    EngineRemovedEvt::TYPE(),
    EngineUpdatedEvt::TYPE(),
    FinishedJobEvt::TYPE(),
    FirstWorkEvt::TYPE(),
    JobArchivedEvt::TYPE(),
    JobParameterChangedEvt::TYPE(),
    JobUpdatedEvt::TYPE(),
    NewJobEvt::TYPE(),
    OptionChangedEvt::TYPE(),
    ResetEngineFailuresMsg::TYPE(),
    ResetJobFailuresMsg::TYPE(),
    RestrictionChangedEvt::TYPE(),
    TypeLimitChangedEvt::TYPE(),
    WorkAssignedEvt::TYPE(),
    WorkHistoryAddedEvt::TYPE(),
    WorkFinishedEvt::TYPE(),
    WorkFinishedParameterEvt::TYPE(),
    WorkParameterChangedEvt::TYPE(),
    WorkStartedEvt::TYPE(),
};

String DescribeFlag(const char* name, bool set)
{
    return String(set ? " +" : " -") + name;
}

}

String GetJobInfoMsg::DisplayAsString() const
{
    const bool all = !m_IDs.empty() && m_IDs.front() == UID::Full;
    return TypeName() + (all ? " ALL" : SFormat(" %zu jobs", m_IDs.size()))
        + DescribeFlag("work", m_Work) + DescribeFlag("history", m_History);
}

void GetJobInfoMsg::Fields(Wire& wire)
{
    wire(m_IDs, m_Work, m_History);
}

String GetEngineInfoMsg::DisplayAsString() const
{
    return GetJobInfoMsg::DisplayAsString() + DescribeFlag("options", m_Options);
}

void GetEngineInfoMsg::Fields(Wire& wire)
{
    GetJobInfoMsg::Fields(wire);
    wire(m_Options);
}

void QueryJobsMsg::Fields(Wire& wire)
{
    wire(m_Query);
}

void FollowJobMsg::Fields(Wire& wire)
{
    wire(m_IDs, m_Follow);
}

void NotifyOnEventMsg::AddAll()
{
    m_IDs.insert(m_IDs.end(), std::begin(k_FarmStateTypes), std::end(k_FarmStateTypes));
}

}
