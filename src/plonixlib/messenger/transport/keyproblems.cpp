#include "messenger/transport/keyproblems.h"

#include <plonix/plonixclientapp.h>
#include <zelk/executable.h>
#include <zelk/log.h>

namespace plonix {

void ReportKeyProblem(const String& problem)
{
    LogError(problem);
    if (PlonixClientApp* app = PlonixClientApp::GetPlonixClientApp())
        app->OnKeyProblem(problem);
}

void ExitWithFailure()
{
    Executable::Fail(0);
    if (Executable* executable = Executable::GetExecutable())
        executable->Signal(0);
}

}
