#pragma once

#include <zelk/string.h>

namespace plonix {

using namespace zelk;

/// The option "UserLimits", a list such as `render.*=4;bob=-2`, with its patterns compiled.
///
/// Not thread-safe.
class UserLimits {
public:
    UserLimits();
    ~UserLimits();

    /// Does nothing if the option is unchanged. A malformed pattern gets a warning and is compared
    /// as a plain string.
    void Update(const String& option);
    /// Returns the nonzero limits of all patterns that match or equal the whole name.
    vector<int> Of(const String& creator) const;

private:
    struct Entry;

    String m_Option;
    vector<Entry> m_Entries;
};

}
