#include "eventcommand.h"

#include <algorithm>

#include <plonix/appqueries.h>
#include <plonix/eventprocess.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {

namespace {

/// The parameters that hold an event's commands; null where the event has none.
struct EventCommandSlot {
    Job::EventBit event;
    const char* onEngine;
    const char* onMaster;
    CommandWait wait;
};

constexpr EventCommandSlot k_EventCommandSlots[] = {
    {Job::k_OnWorkAssigned, p_WorkAssignedEvt, p_JobAssignWorkEvt, CommandWait::Always},
    {Job::k_OnFirstWork, p_FirstWorkEvt, p_JobFirstStartedEvt, CommandWait::Always},
    {Job::k_OnWorkStarted, p_WorkStartedEvt, nullptr, CommandWait::Always},
    {Job::k_OnWorkParameterChanged, p_WorkParameterChangedEvt, nullptr, CommandWait::Never},
    {Job::k_OnWorkPostExecute, p_WorkPostExecuteEvt, nullptr, CommandWait::UnlessGivenUp},
    {Job::k_OnWorkPostExecuteSuccessful, p_WorkPostExecuteSuccessfulEvt, nullptr,
     CommandWait::UnlessGivenUp},
    {Job::k_OnWorkPostExecuteUnsuccessful, p_WorkPostExecuteUnsuccessfulEvt, nullptr,
     CommandWait::UnlessGivenUp},
    {Job::k_OnWorkFinished, p_WorkFinishedEvt, nullptr, CommandWait::Never},
    {Job::k_OnWorkFinishedSuccessful, p_WorkFinishedSuccessfulEvt, nullptr, CommandWait::Never},
    {Job::k_OnWorkFinishedUnsuccessful, p_WorkFinishedUnsuccessfulEvt, nullptr, CommandWait::Never},
    {Job::k_OnEngineCleanup, p_EngineCleanupEvt, nullptr, CommandWait::Never},
    {Job::k_OnJobFinished, nullptr, p_JobFinishedEvt, CommandWait::Never},
    {Job::k_OnDeletingJob, nullptr, p_DeleteJobEvt, CommandWait::Never},
};

/// One event's command for one job, from choosing it to reporting its result.
class EventCommand {
public:
    EventCommand(Job& job, const EventCommandSlot& slot)
        : m_Job(job),
          m_ForMaster(!slot.onEngine || (slot.onMaster && AppQueries::Current().IsTheMaster())),
          m_Name(m_ForMaster ? slot.onMaster : slot.onEngine),
          m_Process(job, m_Name, slot.wait)
    {
    }

    void Run(const UID& subject)
    {
        try {
            if (const String command = FindCommand(subject); !command.Empty())
                Execute(command);
        } catch (const Exception& e) {
            m_Process.ReportException(e);
        }
    }

private:
    /// Returns the unexpanded command, or an empty string if nothing is to run here.
    String FindCommand(const UID& subject) const
    {
        String command;
        if (!m_Job.GetParameter(m_Name, command))
            return Skip("has no parameter to get for event: ", m_Name);
        if (command.Empty())
            return Skip("has no command for: ", m_Name);
        if (subject != m_Job.ID())
            return Skip("has wrong ID: ",
                        m_Job.ID().ToString() + " event for: " + subject.ToString());
        if (m_ForMaster && !AppQueries::Current().IsTheMaster())
            return Skip("runs event on Master: ", m_Name);
        if (!m_ForMaster && !AppQueries::Current().IsAnEngine())
            return Skip("runs event on Engine: ", m_Name);
        return command;
    }

    String Skip(const char* reason, std::string_view detail) const
    {
        if (WouldLog(LogLevel::Debug))
            LogDebug("Job '" + m_Job.Name() + "' " + reason + detail);
        return {};
    }

    void Execute(const String& command)
    {
        const String announcement =
            SFormat("Job responding to '%s' with command: ", m_Name) + command;
        const EventProcess::Command expanded = m_Process.Expand(command);
        if (expanded.arguments.empty())
            return LogInfo(announcement
                           + "\n\tNot executing: command evaluated to an empty string");
        LogInfo(announcement);
        m_Process.Run(expanded);
    }

    Job& m_Job;
    const bool m_ForMaster;
    const char* const m_Name; // of the parameter
    EventProcess m_Process;
};

}

void RunEventCommand(Job& job, Job::EventBit event, const UID& subject)
{
    _CallEntry here;

    const auto slot = std::ranges::find(k_EventCommandSlots, event, &EventCommandSlot::event);
    EventCommand(job, *slot).Run(subject);
}

}
