#pragma once

#include <optional>

#include <plonix/stringhelpers.h>
#include <zelk/uid.h>

/// Helpers for programs that read or edit the master's options.
namespace plonix {

using namespace zelk;

/// New options for one product.
struct ProductOptionChanges {
    /// Returns the options to send, which the master takes as a whole; nothing if none would change.
    std::optional<OptionMap> ApplyTo(const UID& type, OptionMap current) const;

    OptionMap values; ///< A default value removes the option.
    bool keepOthers = true;
    set<String> removed{}; ///< For options that are no parameters and so have no default value.
};

/// One entry of the option "UserLimits", a list such as "alice=4;bob=2;".
struct UserLimit {
    String user; ///< The name of a creator, or a pattern for names.
    int limit; ///< Negative if it counts engines.
};

/// Returns the entries in their order. Blanks around the names are left out.
vector<UserLimit> ParseUserLimits(const String& list);
/// Returns false for a name that would corrupt the list.
bool FitsUserLimits(const String& user);

}
