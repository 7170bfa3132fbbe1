#pragma once

#include <span>

namespace plonix {

class Job;

/// Returns the names of the values that all units of a job must have in common, because they render
/// parts of one image, or because the numbers of the images follow from these values.
std::span<const char* const> CommonValues(const Job& job);

/// True while a unit is running or has finished, so that the common values are fixed. If every unit
/// has failed, they can still be corrected.
bool AreCommonValuesFixed(const Job& job);

}
