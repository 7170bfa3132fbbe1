#pragma once

#include <plonix/processjob.h>
#include <zelk/trigger.h>

#include "process/capturedoutput.h"
#include "process/linereader.h"
#include "process/outputserver.h"
#include "process/processlimits.h"

namespace plonix {

/// Watches one run of a unit's program on a thread of its own.
///
/// Each output line goes to the captured-output file, the viewers and the unit's ProcessLine. A
/// receiver that fails is dropped for the rest of the run. A broken limit interrupts the unit.
///
/// The members are for the thread that executes the unit.
class ProcessWatcher {
public:
    /// Prepares the file and the server, and reports both to the master. `process` has not been
    /// started yet. `title` heads the output.
    ProcessWatcher(ProcessJob& unit, Process& process, const String& title);
    /// Calls WaitFor.
    ~ProcessWatcher();

    /// Call this once the process has been started.
    void Begin() { m_Begin.Signal(); }
    /// Blocks until the process has exited and its output has been handled.
    void WaitFor();
    /// After WaitFor: true if the success message was seen or the unit has none.
    bool SuccessSatisfied() const;
    /// After WaitFor: true if the process did not exit by itself after its success message.
    bool HasKilledAfterSuccess() const { return m_StopStatus == JobStatus::Complete; }

private:
    using Clock = std::chrono::steady_clock;

    void Run();
    void WatchUntilExit(LineReader& reader, ProcessLimits& limits);
    void EnforceLimits(ProcessLimits& limits, Clock::time_point now);
    void StopWork(const String& reason, int status);

    void HandleLines(const vector<OutputLine>& lines, ProcessLimits& limits);
    void SendToViewers(std::string_view lines);
    void SendToJob(const String& line);

    ProcessJob& m_Unit;
    Process& m_Process;
    std::unique_ptr<OutputServer> m_Server; // null if it has failed
    CapturedOutput m_File;
    bool m_SendToJob = true;
    int m_StopStatus = 0; // 0 unless the watcher has interrupted the unit
    bool m_SuccessSeen = false;
    Trigger m_Begin{/*autoReset=*/false};
    std::shared_ptr<Thread> m_Thread;
};

}
