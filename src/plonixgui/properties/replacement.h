#pragma once

#include <zelk/string.h>

namespace plonix {

class Job;
class Parameter;

/// True unless the value identifies something, is a status or a time, or was measured. Replacing
/// within those would select another product, pool or job, or falsify a report.
bool IsReplaceable(const Parameter& parameter);

/// Replaces `from` with `to` in the job's replaceable values.
void ReplaceInValues(Job& job, const zelk::String& from, const zelk::String& to, bool exact);

}
