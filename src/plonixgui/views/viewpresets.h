#pragma once

#include <plonix/stringhelpers.h>

#include "views/view.h"

namespace plonix {

class SetMasterOptionsMsg;

/// The named sets of views that the master keeps for all clients.
class ViewPresets {
public:
    using Views = vector<std::unique_ptr<View>>;

    /// Ordered by name.
    vector<String> Names() const;
    /// Returns no views if the preset is unknown, damaged or empty.
    Views Find(const String& name) const;

    /// Replaces the presets by those of the master's options.
    void Read(const OptionMap& options);
    /// Returns the options that add a preset, or replace the one with the same name.
    OptionMap WithPreset(const String& name, const Views& views) const;

private:
    /// The stored settings of each view. Options do not distinguish upper and lower case either.
    map<String, vector<String>, String::ciless> m_Presets;
};

}
