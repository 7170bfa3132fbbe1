#pragma once

#include <concepts>

#include <plonix/plonixobject.h>
#include <zelk/failure.h>
#include <zelk/log.h>

namespace plonix {

/// Runs a step whose failure must not prevent the following ones, such as an event during the end
/// of a unit. Logs an exception as "Could not <action> '<subject>'", and then returns false.
bool Attempt(const char* action, const PlonixObject& subject, std::invocable auto step)
{
    const std::optional<String> failure = FailureOf(step);
    if (failure)
        LogError(String("Could not ") + action + " '" + subject.Name() + "': " + *failure);
    return !failure;
}

}
