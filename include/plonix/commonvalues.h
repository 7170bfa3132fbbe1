#pragma once

#include <span>

namespace plonix {

class Job;

/// Returns the names of the values that all units of a job must have in common, because they render
/// parts of one image, or because the numbers of the images follow from these values.
/// They are fixed while Job::Distributor::HasBegun is true.
std::span<const char* const> CommonValues(const Job& job);

}
