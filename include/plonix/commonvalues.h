#pragma once

#include <span>

namespace plonix {

class Job;

/// Returns the names of the values that all units of a job must have in common, because they render
/// parts of one image, or because the numbers of the images follow from these values. For a file
/// transfer, these are the values that its only unit has read.
/// They are fixed while a unit runs, and while Job::Distributor::HasBegun is true.
std::span<const char* const> CommonValues(const Job& job);

/// Gives the slices of a new job names of their own, unless the user has named them. The products'
/// defaults cannot do so, because jobs that an earlier version has begun must keep their names.
void NameSlices(Job& job);

}
