#include "enginecommands.h"

#include <plonix/job.h>
#include <plonix/workevents.h>
#include <zelk/commandstring.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "enginerecord.h"

namespace plonix {
namespace {

/// Marks the thread that runs the command for a parameter change. Announcing that command changes
/// the unit's note, which must not run it again.
class CommandScope {
public:
    static bool IsActive() { return t_Depth > 0; }

    CommandScope() { ++t_Depth; }
    ~CommandScope() { --t_Depth; }

private:
    static inline thread_local int t_Depth = 0;
};

}

template <class... WorkEventType>
void EngineCommands::RunFor(CommandWait wait)
{
    const auto run = [this, wait](auto& event) {
        RunEventCommand(event.TypeName(), *event.work, wait);
    };
    (WorkEventType::AddHandler(this, run), ...);
}

EngineCommands::EngineCommands(const EngineRecord& engine) : m_Engine(engine)
{
    RunFor<WorkAssignedEvt, FirstWorkEvt, WorkStartedEvt>(CommandWait::Always);
    RunFor<WorkPostExecuteEvt, WorkPostExecuteSuccessfulEvt, WorkPostExecuteUnsuccessfulEvt>(
        CommandWait::UnlessGivenUp);
    RunFor<WorkFinishedEvt, WorkFinishedSuccessfulEvt, WorkFinishedUnsuccessfulEvt>(
        CommandWait::Never);

    WorkParameterChangedEvt::AddHandler(this, &EngineCommands::OnWorkParameterChanged);
    FinishedJobEvt::AddHandler(this, [this](FinishedJobEvt& event) {
        RunEventCommand(event.TypeName(), *event.job, CommandWait::Never);
    });
}

void EngineCommands::OnWorkParameterChanged(WorkParameterChangedEvt& event)
{
    if (CommandScope::IsActive())
        return;
    const CommandScope scope;
    RunEventCommand(event.TypeName(), *event.job, CommandWait::Never);
}

void EngineCommands::RunEventCommand(const char* event, Job& job, CommandWait wait) const
{
    _CallEntry here;

    const String pattern = m_Engine.Get().GetEventCommand(event);
    if (pattern.Empty())
        return;

    EventProcess process(job, event, wait);
    try {
        const EventProcess::Command command = process.Expand(pattern);
        if (command.arguments.empty())
            return;

        const String announcement = SFormat("Engine event '%s' executing: ", event)
            + (command.holdsSecret ? pattern : JoinCommand(command.arguments));
        LogInfo(announcement);
        if (job.Parent())
            job.DoWorkParameterChange(p_Note, announcement);
        process.Run(command);
    } catch (const Exception& e) {
        process.ReportException(e);
    }
}

}
