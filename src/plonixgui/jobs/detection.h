#pragma once

#include <plonix/stringhelpers.h>
#include <zelk/uid.h>

namespace plonix {

/// A value of a job from which its product can fill in others, such as the frames of a scene.
struct Detection {
    unsigned id; // for JobValues
    UID type;
    String source; // the name of that value
    OptionMap values; // of the whole job
    vector<String> kept; // the names of values that stay
};

struct DetectedValue {
    String value;
    String source; // the name of the value from which it follows
};

using DetectedValues = map<String, DetectedValue, String::ciless>;

/// Returns the values that follow from the source, and from those that were filled in. The source can
/// be among them.
///
/// Thread-safe. Can take long, because it may read a large file or run a renderer.
DetectedValues Detect(const Detection& detection);

}
