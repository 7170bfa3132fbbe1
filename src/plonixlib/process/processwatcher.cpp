#include "process/processwatcher.h"

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/process.h>

#include "process/functionthread.h"

namespace plonix {

namespace {

constexpr std::chrono::milliseconds k_LimitCheckInterval(500);

/// Returns null if the server cannot listen.
std::unique_ptr<OutputServer> StartOutputServer(Job& unit, const String& title)
{
    std::unique_ptr<OutputServer> server;
    try {
        server = std::make_unique<OutputServer>(title);
    } catch (const Exception& e) {
        LogWarning("Job '" + unit.Name() + "' runs without live output: " + e.Message());
        return nullptr;
    }
    unit.Set(p_OutputPeer, server->Peer()); // for a master that restarts while the unit runs
    unit.DoWorkParameterChange(p_OutputPeer, server->Peer());
    LogInfo("ProcessJob listening for output on: " + server->Peer());
    return server;
}

}

ProcessWatcher::ProcessWatcher(ProcessJob& unit, Process& process, const String& title)
    : m_Unit(unit),
      m_Process(process),
      m_Server(StartOutputServer(unit, title)),
      m_File(unit, title),
      m_Thread(StartFunctionThread("ProcessWatcher", [this] { Run(); }))
{
    if (WouldLog(LogLevel::Debug))
        LogDebug(SFormat("... Started support threads: ProcessWatcher: %08lx", m_Thread->ThreadID())
                 + (m_Server ? SFormat("  OutputServer: %08lx", m_Server->ThreadID())
                             : String(" No OutputServer")));
}

ProcessWatcher::~ProcessWatcher()
{
    WaitFor();
}

void ProcessWatcher::WaitFor()
{
    m_Begin.Signal(); // in case the process was never started
    m_Thread->WaitFor();
}

bool ProcessWatcher::SuccessSatisfied() const
{
    return m_SuccessSeen || m_Unit.GetParameterOrOption(p_SuccessMessage).Empty();
}

void ProcessWatcher::Run()
{
    _CallEntry here;

    LogDebug("ProcessWatcher Starting up");
    m_Begin.Wait();
    if (m_Process.ProcessID() == 0)
        return;

    try {
        LineReader reader(*m_Process.OutputPipe(), *m_Process.ErrorPipe());
        ProcessLimits limits(m_Unit, Clock::now());
        WatchUntilExit(reader, limits);
        LogDebug("ProcessWatcher: process no longer running: checking for pending output");
        HandleLines(reader.ReadRest(), limits);
        m_SuccessSeen = limits.SuccessSeen();
    } catch (const std::exception& e) {
        // Unwatched, the program would block on a full pipe with no limit to end it.
        StopWork("Job '" + m_Unit.Name() + "' could not watch its process: " + e.what(),
                 JobStatus::Unsuccessful);
    }
    m_Server.reset();
    LogDebug("ProcessWatcher shut down");
}

void ProcessWatcher::WatchUntilExit(LineReader& reader, ProcessLimits& limits)
{
    Clock::time_point nextCheck = Clock::now();
    for (;;) {
        const Clock::time_point wake = std::min(nextCheck, reader.Deadline().value_or(nextCheck));
        if (m_Process.WaitForActivity(wake - Clock::now()).exited)
            return;
        HandleLines(reader.Read(Clock::now()), limits);

        if (const Clock::time_point now = Clock::now(); now >= nextCheck) {
            EnforceLimits(limits, now);
            m_File.CloseIfIdle(now);
            nextCheck = now + k_LimitCheckInterval;
        }
    }
}

void ProcessWatcher::EnforceLimits(ProcessLimits& limits, Clock::time_point now)
{
    _CallEntry here;

    // An error line may have ended the program; a limit must not replace that status.
    if (m_StopStatus != 0 || !m_Process.IsRunning())
        return;
    const ProcessLimits::Usage usage{m_Process.ProcessorUsage(), m_Process.PeakMemoryUsage()};
    if (const auto violation = limits.Check(usage, now))
        StopWork(violation->reason, violation->status);
}

void ProcessWatcher::StopWork(const String& reason, int status)
{
    m_StopStatus = status;
    LogError(reason);
    m_Unit.DoWorkParameterChange(p_LastError, reason);
    m_Unit.Interrupt(status);
}

void ProcessWatcher::HandleLines(const vector<OutputLine>& lines, ProcessLimits& limits)
{
    if (lines.empty())
        return;

    String text;
    for (const OutputLine& line : lines) {
        if (!line.text.Empty() || line.allParts.Empty())
            (text += line.text) += '\n';
    }
    const Clock::time_point now = Clock::now();
    m_File.Append(text, now);
    SendToViewers(text);

    for (const OutputLine& line : lines) {
        limits.OnLine(line.text, now);
        if (!line.allParts.Empty())
            limits.OnLine(line.allParts, now);
        // Half a line could be taken for the name of an image.
        if (m_SendToJob && line.endsLine)
            SendToJob(line.WholeLine());
    }
}

void ProcessWatcher::SendToViewers(std::string_view lines)
{
    try {
        if (m_Server)
            m_Server->Send(lines);
    } catch (const std::exception&) {
        m_Server.reset();
        LogError("Job '" + m_Unit.Name()
                 + "' stopped serving captured output to client machines due to exception");
    }
}

void ProcessWatcher::SendToJob(const String& line)
{
    try {
        m_Unit.ProcessLine(line);
    } catch (const std::exception&) {
        m_SendToJob = false;
        LogError("Job '" + m_Unit.Name()
                 + "' caused exception while processing output line. No more output will be "
                   "processed from this work.\n\t"
                 + line);
    }
}

}
