#pragma once

#include <plonix/framepattern.h>

namespace plonix {

class Job;

/// The patterns in a render job's "ImageFormat".
struct ImageFormats {
    /// All patterns of a job that does not say which were learned count as learned.
    static ImageFormats Of(const Job& job);

    vector<FramePattern> typed; ///< By users.
    vector<FramePattern> learned; ///< From images that units have reported.
};

/// Returns the items of a list parameter's stored value, without their quotes.
vector<Path> ReadPathList(const Job& job, const char* name);

/// Appends a pattern to a list, in quotes if it contains the separator.
void AppendFormat(String& formats, const String& separator, const String& pattern);

}
