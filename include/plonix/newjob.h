#pragma once

namespace plonix {

class Job;
class PlonixObject;

/// The patterns that the master has added to "ImageFormat". No product describes this value.
inline constexpr const char* p_DetectedFormats = "DetectedImageFormats";

/// Removes what the farm has added to the values of `original`, which `job` has taken over.
///
/// Call it for a copy that is submitted as a new job or stored in a file, but not for one that
/// renders images of `original` again.
void BeginAnew(PlonixObject& job, const Job& original);

}
