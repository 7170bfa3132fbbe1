#include "messenger/transport/connectionproblems.h"

#include <plonix/appevents.h>
#include <zelk/executable.h>
#include <zelk/log.h>

namespace plonix {

void ReportConnectionProblem(const String& problem)
{
    LogError(problem);
    ConnectionProblemEvt event;
    event.problem = problem;
    event.Trigger();
}

void ExitWithFailure()
{
    Executable::Fail(0);
    if (Executable* executable = Executable::GetExecutable())
        executable->Signal(0);
}

}
