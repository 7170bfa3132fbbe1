#pragma once

#include <zelk/string.h>

namespace plonix {

using namespace zelk;

class Job;
class PlonixObject;

/// Returns the patterns in "DetectedImageFormats" as "ImageFormat" has them on this machine, without
/// quotes.
set<String> GetDetectedFormats(const Job& job);
/// Does the same for "ReportedImageFormats".
set<String> GetReportedFormats(const Job& job);

/// Removes what the farm has added to the values of `original`, which `job` has taken over.
///
/// Call it for a copy that is submitted as a new job or stored in a file, but not for one that
/// renders images of `original` again.
void BeginAnew(PlonixObject& job, const Job& original);

}
