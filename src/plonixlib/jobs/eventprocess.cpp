#include <plonix/eventprocess.h>

#include <plonix/commandarguments.h>
#include <plonix/job.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/process.h>

#include "expansion.h"

namespace plonix {
namespace {

constexpr std::chrono::milliseconds k_LimitCheck(200);

thread_local const CommandLimit* s_Limit = nullptr;

}

CommandLimit::CommandLimit(WhyEnd whyEnd) : m_WhyEnd(std::move(whyEnd))
{
    s_Limit = this;
}

CommandLimit::~CommandLimit()
{
    s_Limit = nullptr;
}

EventProcess::Command EventProcess::Expand(const String& command) const
{
    const Expansion expansion;
    vector<String> arguments = ExpandArguments(
        command, [this](const String& text) { return m_Job.FormatStringWithParameters(text); });
    return {std::move(arguments), Expansion::Loggable(command) != command};
}

void EventProcess::Run(const Command& command)
{
    _CallEntry here;

    // A map of its own, because a map that the work thread prepared may no longer be in effect.
    Platform::TempEnvMap environment;
    m_Job.PrepareEnvironment(environment);
    // A command that outlived this program would disturb the one that is then started again.
    Process process(MustWait() ? Process::k_KillWithParent : 0u);
    if (command.holdsSecret)
        process.StartLogLevel(LogLevel::Nothing);
    process.Start(command.arguments);
    if (MustWait() && WaitForResult(process) != 0)
        ReportNonZeroResult();
}

bool EventProcess::MustWait() const
{
    if (m_Wait != CommandWait::UnlessGivenUp)
        return m_Wait == CommandWait::Always;
    const int status = m_Job.Status();
    return !m_Job.IsFinished(status) || !(m_Job.IsCanceled(status) || m_Job.IsFailed(status));
}

int EventProcess::WaitForResult(Process& process)
{
    try {
        m_Job.EventProcessStarted.Emit(process);
        WaitForEnd(process);
    } catch (...) {
        // The receivers must not keep a reference to the process.
        m_Job.EventProcessFinished.Emit(process);
        throw;
    }
    m_Job.EventProcessFinished.Emit(process);
    return process.Result();
}

void EventProcess::WaitForEnd(Process& process)
{
    if (!s_Limit)
        return process.WaitFor();

    while (!process.WaitForActivity(k_LimitCheck).exited) {
        const String reason = s_Limit->m_WhyEnd();
        if (reason.Empty())
            continue;
        m_Job.SetNoteAndLog(SFormat("Ending the command for event '%s': ", m_Event) + reason,
                            LogLevel::Warning);
        process.Kill();
    }
}

void EventProcess::ReportNonZeroResult()
{
    m_Job.SetStatus(JobStatus::Unsuccessful);
    const String error = SFormat(
        "Event '%s' command returned non-zero result: setting status to Unsuccessful.", m_Event);
    LogStatus(error);
    m_Job.DoWorkParameterChange(p_LastError, error);
}

void EventProcess::ReportException(const Exception& e)
{
    LogWarning(SFormat("Process failed for event '%s' due to exception", m_Event));
    if (!MustWait())
        return;

    m_Job.DoWorkParameterChange(p_Note, e.Message());
    if (!e.DebugMessage().Empty())
        m_Job.DoWorkParameterChange(p_Note, e.DebugMessage());
    m_Job.DoWorkParameterChange(
        p_LastError,
        SFormat("Event '%s' failed due to exception: setting status to Unsuccessful", m_Event));
    m_Job.SetStatus(JobStatus::Unsuccessful);
}

}
