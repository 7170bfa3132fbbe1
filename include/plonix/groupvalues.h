#pragma once

#include <functional>
#include <optional>

#include <plonix/parameter.h>

namespace plonix {

/// Receives one option of a group's value, with its name as it is written there. Returns its new
/// value, or nothing to remove the option.
using GroupOptionEdit = std::function<std::optional<String>(
    const Parameter& option, const String& name, const String& value)>;

/// Calls `edit` for each option that the group of sub-parameters `group` describes, the last one
/// first. Everything else in `value` stays as it is, also options that are unknown or repeated.
String EditGroupValue(const Parameter& group, const String& value, const GroupOptionEdit& edit);

}
