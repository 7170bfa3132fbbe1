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

    for (bool reported = false; unit.IsStarted();) {
        if (const IDLocks::Hold hold{RunningJobs(), unit.Parent(), k_StopCheck}) {
            if (!isDone())
                prepare();
            return unit.IsStarted();
        }
        // The master takes back a unit that reports nothing for minutes.
        if (!std::exchange(reported, true))
            unit.DoWorkParameterChange(p_Note, "Waiting for the first work of another unit");
    }
    return false;
}

}
