#pragma once

#include <plonix/jobpaths.h>

namespace plonix {

/// Returns the value that contains `paths`. A path that was not edited keeps its stored form, because
/// other machines may need it.
String JoinImageFormats(const vector<Path>& paths, const vector<ImageFormat>& before);

/// Turns the name of a frame's file into that of its sequence: "shot-0010.exr" into
/// "shot-%04d.exr". Returns a name without a number as it is.
Path GuessImageFormat(const Path& file);

}
