#include "commandexpansion.h"

namespace plonix {

EventProcess::Command ExpandCommand(const String& command, Job& job)
{
    return EventProcess(job, "Notification", CommandWait::Never).Expand(command);
}

}
