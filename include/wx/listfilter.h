#pragma once

#include <vector>

#include <zelk/string.h>

namespace plonix {
using namespace zelk;

/// Returns true if one of the texts of a row satisfies every word of a filter. Ignores case.
///
/// A word that starts with '-' or '!' must not occur in the text; "\-" and "\!" stand for the
/// characters themselves. Without words, every row passes.
bool ListItemPassesFilter(const std::vector<String>& texts, const std::vector<String>& words);

}
