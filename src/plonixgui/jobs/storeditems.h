#pragma once

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

// Lists of strings that the user has typed, as one value of the options file. Unlike
// StringsToString, they keep empty strings and double quotes. SplitItems also reads what
// StringsToString has written.

String JoinItems(const vector<String>& items);
vector<String> SplitItems(const String& text);

/// Puts an item at the top of such a list, and drops the oldest items beyond the limit.
void RememberItem(vector<String>& items, const String& latest, size_t limit);

}
