#include <plonix/firstwork.h>

#include <plonix/job.h>
#include <zelk/calltrace.h>

#include "base/idlocks.h"

namespace plonix {
namespace {

/// How often a waiting unit checks whether it was stopped.
constexpr std::chrono::milliseconds k_StopCheck(200);

IDLocks& RunningJobs()
{
    static auto& jobs = *new IDLocks;
    return jobs;
}

}

bool CompleteFirstWork(Job& unit, const std::function<bool()>& isDone,
                       const std::function<void()>& prepare)
{
    _CallEntry here;

    while (unit.IsStarted()) {
        if (const IDLocks::Hold hold{RunningJobs(), unit.Parent(), k_StopCheck}) {
            if (!isDone())
                prepare();
            return unit.IsStarted();
        }
    }
    return false;
}

}
