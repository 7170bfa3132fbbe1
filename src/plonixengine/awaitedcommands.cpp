#include "awaitedcommands.h"

#include <plonix/job.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/process.h>

namespace plonix {

AwaitedCommands::AwaitedCommands(Job& unit) : m_Unit(unit)
{
    unit.EventProcessStarted.Connect(this, &AwaitedCommands::OnStarted);
    unit.EventProcessFinished.Connect(this, &AwaitedCommands::OnFinished);
}

void AwaitedCommands::Cancel()
{
    m_State.Lock()->canceled = true;
    KillIfCanceled();
}

void AwaitedCommands::OnStarted(Process& process)
{
    LogDebug(SFormat("JobThread notified of event process %lu", process.ProcessID()));
    m_State.Lock()->process = &process;
    KillIfCanceled();
}

void AwaitedCommands::OnFinished(Process&)
{
    LogDebug("JobThread reset event process");
    m_State.Lock()->process = nullptr;
}

void AwaitedCommands::KillIfCanceled()
{
    _CallEntry here;

    const auto mustKill = [](const State& state) { return state.canceled && state.process; };
    if (!m_State.With(mustKill))
        return;

    m_Unit.SetNoteAndLog("... Killing work event process", LogLevel::Info);
    m_State.With([&](State& state) {
        if (!mustKill(state))
            return;
        state.killed = true;
        state.process->Kill();
    });
}

}
