#pragma once

#include <zelk/string.h>

// Users may give a time as a readable date, but jobs hold it as a number of milliseconds.
namespace plonix {

using namespace zelk;

class Job;

/// Replaces `value` with its number if it is a date for one of the job's time parameters.
void TryParsingTimeParameter(const Job& job, const String& name, String& value);
/// Does the same for all of the job's own values.
void TryParsingTimeParameters(Job& job);

}
