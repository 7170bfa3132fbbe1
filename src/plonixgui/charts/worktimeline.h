#pragma once

#include <functional>

#include <zelk/time.h>
#include <zelk/uid.h>

#include "charts/chartcolors.h"

namespace plonix {
using namespace zelk;

class JobHistory;

/// Who worked on a job when: the runs of each engine in as many lanes as it had runs at once.
struct WorkTimeline {
    struct Bar {
        UID run;
        String unit;
        RunState state;
        Time start;
        Time finish;
    };
    using Lane = vector<Bar>;

    struct Engine {
        UID id;
        String name;
        vector<Lane> lanes{};
        map<RunState, Time> times{};
    };

    /// From this time on, so many runs were in progress.
    struct Step {
        Time at;
        unsigned active;
    };

    Time start;
    Time end;
    vector<Engine> engines; ///< Ordered by name.
    int laneCount = 0;
    vector<Step> activity;
    unsigned mostActive = 0;
};

/// `now` is the end of the runs that are still in progress. The result has no engines if no work has
/// started.
WorkTimeline GetWorkTimeline(const Job& job, const JobHistory& history, Time now,
                             const std::function<String(const UID&)>& engineName);

}
