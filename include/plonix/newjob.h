#pragma once

#include <zelk/string.h>

namespace plonix {

using namespace zelk;

class Job;
class PlonixObject;

/// The patterns that the master has added to "ImageFormat". No product describes this value. Jobs that
/// were submitted before it existed do not have it.
inline constexpr const char* p_DetectedFormats = "DetectedImageFormats";

/// Returns these patterns as "ImageFormat" has them on this machine, without quotes.
set<String> GetDetectedFormats(const Job& job);

/// Removes what the farm has added to the values of `original`, which `job` has taken over.
///
/// Call it for a copy that is submitted as a new job or stored in a file, but not for one that
/// renders images of `original` again.
void BeginAnew(PlonixObject& job, const Job& original);

}
