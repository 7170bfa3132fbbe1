#pragma once

#include <plonix/engine.h>

namespace plonix {

/// Removes the options of one product that equal its new `defaults`. Returns true if there were any.
///
/// When the default engine changes, the master removes what equals it from the records of all engines,
/// without a message for each. Every program that holds copies does the same, with this function for
/// the options and CommonEngine::ConformDefaults for the settings.
bool ConformOptions(ProductOptions& options, const UID& product, const OptionMap& defaults);

}
