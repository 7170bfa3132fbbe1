#pragma once

#include <farm/fixture/localfarm.h>

namespace bench {

using namespace test;

/// Returns the range of that many consecutive frames.
String Frames(size_t count);

/// Returns a job that runs `true` on one core for each frame, unless `values` say otherwise.
std::shared_ptr<Job> NewJob(const String& range, OptionMap values = {});
UID Submit(LocalFarm& farm, const String& range, OptionMap values = {});

/// Stores copies of a job and its history under new IDs, much faster than they could be submitted,
/// and returns the last ID. The master must be stopped. "########" becomes a random number in each.
UID StoreCopies(LocalFarm& farm, const UID& job, size_t copies);

}
