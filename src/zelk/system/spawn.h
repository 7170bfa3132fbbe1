#pragma once

#include <sys/resource.h>

#include <memory>

#include <zelk/autohandle.h>

#include "system/lifeline.h"

namespace zelk {

/// The parameters of a new process. Everything is prepared in advance, because the child may only
/// make system calls until exec.
struct SpawnPlan {
    const char* program; // a path; PATH is not searched
    char* const* arguments;
    char* const* environment;
    const char* folder; // the working directory; null to inherit ours
    int streams[3]; // standard input, output and error; -1 for /dev/null
    const rlimit* memory; // null for no limit
    int niceness; // 0 to inherit ours
    bool idle; // use SCHED_IDLE
    bool allProcessors; // reset the CPU affinity instead of inheriting ours
    bool killWithParent;
};

/// A child that has not been reaped yet.
struct SpawnedProcess {
    int id;
    _AutoHandle handle; // a pidfd
    std::unique_ptr<Lifeline> lifeline; // null without `killWithParent`
};

/// Starts a program as the leader of a new session. The cost does not grow with the size of this
/// process. Throws a std::system_error.
SpawnedProcess Spawn(const SpawnPlan& plan);

}
