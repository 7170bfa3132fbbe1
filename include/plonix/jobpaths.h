#pragma once

#include <zelk/path.h>

/// The names that a job's files have on this machine.
///
/// Relative names begin in the job's "StartDirectory". Without one they stay relative, because only the
/// worker knows where they begin. These functions do not access the disk, so that a file server that does
/// not respond cannot block the windows.
namespace plonix {

using namespace zelk;

class Job;

/// Returns an empty path if the job has no scene.
Path GetLocalScene(const Job& job);

/// One entry of a job's "ImageFormat".
struct ImageFormat {
    String stored; ///< As the job has it, but without quotes.
    Path local; ///< On this machine.

    bool operator==(const ImageFormat&) const = default;
};

/// Splits a value of the job's "ImageFormat". Skips empty entries, and whole names beside the same relative
/// ones, because the renderer reports the images that a user has named. Also skips "a.%d.exr" beside
/// "a.%04d.exr", because a job that renders frame 1000 before 999 learns both.
vector<ImageFormat> SplitImageFormats(const String& value, const Job& job);

/// Returns the format with "%d" in place of a conversion such as "%04d", and without "." and "..", to
/// compare it with others.
String Unpadded(const Path& format);

}
