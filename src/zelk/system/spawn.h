#pragma once

#include <sys/resource.h>

#include <memory>

#include <zelk/autohandle.h>

#include "system/lifeline.h"

namespace zelk {

/// What a new process begins with. Everything is prepared in plain memory: between the birth of a
/// process and its program nothing but the system may be called.
struct SpawnPlan {
    const char* program; // a file's name, never looked up
    char* const* arguments;
    char* const* environment;
    const char* folder; // null for this program's own
    int streams[3]; // its standard input, output and error; -1 for /dev/null
    const rlimit* memory; // null for no limit
    int niceness; // 0 leaves it
    bool idle; // runs only when nobody else wants to
    bool allProcessors; // also those that this program keeps off
    bool killWithParent;
};

/// A child that nobody has waited for yet.
struct SpawnedProcess {
    int id;
    _AutoHandle handle; // stands for this process also when its ID is used again
    std::unique_ptr<Lifeline> lifeline; // null without `killWithParent`
};

/// Starts a program as the leader of a session of its own. Takes no longer in a large process.
/// Throws a std::system_error.
SpawnedProcess Spawn(const SpawnPlan& plan);

}
