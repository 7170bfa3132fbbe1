#pragma once

#include <functional>

namespace plonix {

class Job;

/// Lets one unit of a job at a time prepare this machine for all of them. Calls `prepare` unless
/// `isDone`. It has failed if the unit is no longer started afterwards.
///
/// Returns false if the unit has failed or was stopped. Thread-safe.
[[nodiscard]] bool CompleteFirstWork(Job& unit, const std::function<bool()>& isDone,
                                     const std::function<void()>& prepare);

}
