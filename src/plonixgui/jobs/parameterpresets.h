#pragma once

#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

/// The values that the user has stored under names for one parameter of a product. They are kept in
/// the options file.
class ParameterPresets {
public:
    ParameterPresets(const UID& product, const String& parameter);

    const vector<String>& Names() const { return m_Names; }
    /// Returns an empty string if the value is missing.
    String Get(size_t index) const;
    /// False for names whose key would overwrite the list of names.
    static bool IsUsable(const String& name);
    /// Replaces the value of a preset with this name in upper or lower case. Returns its index.
    size_t Store(const String& name, const String& value);
    void Delete(size_t index);

private:
    String KeyOf(const String& name) const { return m_Parameter + " " + name; }
    vector<String> LoadNames() const;
    void SaveNames(const vector<String>& names) const;

    const String m_Section;
    const String m_Parameter;
    vector<String> m_Names; // those of other windows are only in the file
};

}
