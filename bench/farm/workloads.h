#pragma once

#include <farm/fixture/localfarm.h>
#include <zelk/format.h>

#include "table.h"

/// Each workload starts its own farms and prints its rows of the table. "DistributeFrequency" is
/// 0.05 unless a row says otherwise.
namespace bench {

using namespace test;

struct Options {
    size_t enduranceUnits = 1'000'000;
    bool privateNetwork = false; ///< True if broadcasts cannot leave this machine.
};

// With real workers

void MeasureOneSlot(const Options&);
void MeasureSubmission(const Options&);
void MeasureProcesses(const Options&);
void MeasureIdleFarm(const Options&);

// With simulated engines

void MeasureThroughput(const Options&);
void MeasureFollowers(const Options&);
void MeasureEndurance(const Options& options);

// Without engines

void MeasureDispatchPass(const Options&);
void MeasureLoading(const Options&);

// With the graphical client

void MeasureClient(const Options&);

}
