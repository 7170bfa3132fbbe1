#pragma once

#include <zelk/path.h>

namespace plonix {

using namespace zelk;

/// One entry of a job's "ImageFormat".
struct ImageFormat {
    String stored; ///< As the job has it, but without quotes.
    Path local; ///< On this machine.

    bool operator==(const ImageFormat&) const = default;
};

/// Returns the format with "%d" in place of a conversion such as "%04d".
String Unpadded(const Path& format);

/// Splits the value of "ImageFormat". Skips empty entries, and "a.%d.exr" beside "a.%04d.exr",
/// because a job that renders frame 1000 before 999 learns both.
vector<ImageFormat> SplitImageFormats(const String& value);

/// Returns the value that contains `paths`. A path that was not edited keeps its stored form, because
/// other machines may need it.
String JoinImageFormats(const vector<Path>& paths, const vector<ImageFormat>& before);

/// Turns the name of a frame's file into that of its sequence: "shot-0010.exr" into
/// "shot-%04d.exr". Returns a name without a number as it is.
Path GuessImageFormat(const Path& file);

}
