#pragma once

#include <plonix/clock.h>

#include "farm/farm.h"

namespace plonix {

/// A unit that is booked on an engine and still has to be sent.
///
/// It waits for its job's own commands, which can take long or hang. Everything here can therefore
/// outlast the pass, on another thread.
struct Delivery {
    Farm& farm;
    std::shared_ptr<ClientEngine> engine;
    std::shared_ptr<Job> job; ///< The held job.
    std::shared_ptr<Job> unit;
    TimePoint time; ///< Of the pass.
};

/// True if the job has a command that must run first.
bool MustWaitForCommand(const Delivery& delivery);

/// Triggers the events that precede a unit, and sends it. Returns false if it was ended instead,
/// because a handler refused it or threw, or because the engine has left.
bool Deliver(const Delivery& delivery);

/// For logs.
String ReservedResources(const Job& unit);

}
