#include "messenger/transport/keyproblems.h"

#include <plonix/appevents.h>
#include <zelk/executable.h>
#include <zelk/log.h>

namespace plonix {

void ReportKeyProblem(const String& problem)
{
    LogError(problem);
    KeyProblemEvt event;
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
