#pragma once

#include <plonix/distributionoptions.h>

#include "dispatch/commandthreads.h"
#include "dispatch/dispatchlog.h"
#include "dispatch/jobrows.h"
#include "dispatch/passlimits.h"
#include "farm/farm.h"

namespace plonix {

/// What all steps of one dispatch pass share. Used only on the thread that runs the pass.
struct Pass {
    Farm& farm;
    const Moment now;
    const DistributionOptions& options;
    const JobRows& rows;
    JobLastDispatchMap& lastDispatches;
    GlobalStagger& globalStagger;
    CommandThreads& commands;
    /// Most commands end soon, and their jobs then get further engines in the same pass. After this
    /// time the pass waits for none.
    const TimePoint commandDeadline;
    PassLimits limits;
    DispatchLog log;
};

/// An engine that a pass offers work to, with the values that are compared against many jobs.
struct EngineVisit {
    EngineVisit(const Pass& pass, std::shared_ptr<ClientEngine> engine);

    /// Call this after the engine's bookings have changed.
    void MeasureRoom(const Pass& pass);

    const std::shared_ptr<ClientEngine> engine;
    const UID id;
    const vector<UID> pools;
    const set<UID> disabledProducts;
    EngineRoom room;

    set<UID> failedJobs; ///< Those that could not be sent to the engine in this pass.
    int unitsSent = 0;
    bool foundJob = false; ///< In the latest sweep.
};

/// A job that has passed every test for an engine.
struct Choice {
    JobRow* row = nullptr;
    UID pool; ///< Through which the job reaches the engine.

    explicit operator bool() const { return row != nullptr; }
};

/// Visits the engines in the order of their priority, repeatedly, until none can take more work.
void RunPass(Pass& pass);

/// Takes the job's next unit, books it on the engine and sends it. Returns false if there is none,
/// or if a handler refuses it or throws; such a unit is ended.
[[nodiscard]] bool SendNextChildJob(Pass& pass, EngineVisit& visit, const Choice& choice);

}
