#include "eventcommand.h"

#include <algorithm>

#include <plonix/appqueries.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/process.h>

#include "expansion.h"

namespace plonix {

namespace {

enum class CommandWait { Never, Always, UnlessGivenUp };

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

struct ExpandedCommand {
    String text;
    bool holdsSecret;
};

ExpandedCommand ExpandCommand(const Job& job, const String& command)
{
    const Expansion expansion;
    const String text = job.FormatStringWithParameters(command);
    return {text, Expansion::Loggable(text) != text};
}

/// One event's command for one job, from choosing it to reporting its result.
class EventCommand {
public:
    EventCommand(Job& job, const EventCommandSlot& slot)
        : m_Job(job),
          m_ForMaster(!slot.onEngine || (slot.onMaster && AppQueries::Current().IsTheMaster())),
          m_Name(m_ForMaster ? slot.onMaster : slot.onEngine),
          m_Wait(slot.wait)
    {
    }

    void Run(const UID& subject)
    {
        try {
            if (const String command = FindCommand(subject); !command.Empty())
                Execute(command);
        } catch (const Exception& e) {
            ReportException(e);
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

    bool MustWait() const
    {
        if (m_Wait != CommandWait::UnlessGivenUp)
            return m_Wait == CommandWait::Always;
        const int status = m_Job.Status();
        return !m_Job.IsFinished(status) || !(m_Job.IsCanceled(status) || m_Job.IsFailed(status));
    }

    void Execute(const String& command)
    {
        const String announcement =
            SFormat("Job responding to '%s' with command: ", m_Name) + command;
        const ExpandedCommand expanded = ExpandCommand(m_Job, command);
        if (expanded.text.Empty())
            return LogInfo(announcement
                           + "\n\tNot executing: command evaluated to an empty string");
        LogInfo(announcement);

        // A map of its own, because a map that the work thread prepared may no longer be in effect.
        Platform::TempEnvMap environment;
        m_Job.PrepareEnvironment(environment);
        Process process(/*options=*/0u);
        if (expanded.holdsSecret)
            process.StartLogLevel(LogLevel::Nothing);
        process.Start(expanded.text);
        if (MustWait() && WaitForResult(process) != 0)
            ReportNonZeroResult();
    }

    int WaitForResult(Process& process)
    {
        try {
            m_Job.EventProcessStarted.Emit(process);
            process.WaitFor();
        } catch (...) {
            // The receivers must not keep a reference to the process.
            m_Job.EventProcessFinished.Emit(process);
            throw;
        }
        m_Job.EventProcessFinished.Emit(process);
        return process.Result();
    }

    void ReportNonZeroResult()
    {
        m_Job.SetStatus(JobStatus::Unsuccessful);
        const String error = SFormat(
            "Event '%s' command returned non-zero result: setting status to Unsuccessful.", m_Name);
        LogStatus(error);
        m_Job.DoWorkParameterChange(p_LastError, error);
    }

    void ReportException(const Exception& e)
    {
        LogWarning(SFormat("Process failed for event '%s' due to exception", m_Name));
        if (!MustWait())
            return;

        m_Job.DoWorkParameterChange(p_Note, e.Message());
        if (!e.DebugMessage().Empty())
            m_Job.DoWorkParameterChange(p_Note, e.DebugMessage());
        m_Job.DoWorkParameterChange(
            p_LastError,
            SFormat("Event '%s' failed due to exception: setting status to Unsuccessful", m_Name));
        m_Job.SetStatus(JobStatus::Unsuccessful);
    }

    Job& m_Job;
    const bool m_ForMaster;
    const char* const m_Name; // of the parameter
    const CommandWait m_Wait;
};

}

void RunEventCommand(Job& job, Job::EventBit event, const UID& subject)
{
    _CallEntry here;

    const auto slot = std::ranges::find(k_EventCommandSlots, event, &EventCommandSlot::event);
    EventCommand(job, *slot).Run(subject);
}

}
