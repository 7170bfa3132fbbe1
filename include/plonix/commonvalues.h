#pragma once

#include <initializer_list>
#include <span>

#include <plonix/distributornames.h>
#include <plonix/plonixobject.h>

namespace plonix {

class Job;

/// Returns the names of the values that all units of a job must have in common, because they render
/// parts of one image, or because the numbers of the images follow from these values. For a file
/// transfer, these are the values that its only unit has read.
/// They are fixed while a unit runs, and while Job::Distributor::HasBegun is true.
std::span<const char* const> CommonValues(const Job& job);

/// Stores the defaults of these values in the job. Otherwise the units that remain would follow a new
/// default of the product.
void StoreCommonValues(Job& job);

/// The values that the client detects from a scene. An update with another scene than the fixed one
/// changes none of them, because the job would have the frames of the other scene.
inline constexpr std::initializer_list<const char*> k_ValuesOfScene = {p_Name, p_Range};

/// Gives the slices of a new job names of their own, unless the user has named them. The products'
/// defaults cannot do so, because jobs that an earlier version has begun must keep their names.
void NameSlices(Job& job);

}
