#pragma once

#include <plonix/stringhelpers.h>

namespace plonix {

/// Returns the permissions for a file that holds these options of products: 0600 if there is a
/// secret among them, and otherwise 0, with which a file keeps its mode.
int PermissionsFor(const map<UID, OptionMap>& optionsByProduct);

}
