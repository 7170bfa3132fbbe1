#include "commandexpansion.h"

#include <plonix/commandarguments.h>
#include <plonix/eventprocess.h>

namespace plonix {

ExpandedCommand ExpandCommand(const String& command, Job& job)
{
    bool holdsSecret = false;
    vector<String> arguments = ExpandArguments(command, [&](const String& text) {
        const EventProcess::Command expanded =
            EventProcess(job, "Notification", CommandWait::Never).Expand(text);
        holdsSecret = expanded.holdsSecret;
        return expanded.text;
    });
    return {std::move(arguments), holdsSecret};
}

}
