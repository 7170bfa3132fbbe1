#pragma once

#include <zelk/path.h>

namespace plonix {
using namespace zelk;

/// A list of paths or addresses and its string form. Items that need quotes are quoted.
class Paths : public vector<Path> {
public:
    using vector<Path>::vector;

    /// Appends the non-empty items of `text`, trimmed. Quotes stay in the items.
    void from_string(const String& text, char separator);
    String to_string(char separator) const;
};

}
