#pragma once

#include <zelk/path.h>

/// Edits and prints the master's table of path translations.
namespace plonix {

using namespace zelk;

using TranslationTable = vector<Path::Translation>;

struct TranslationChanges {
    bool Empty() const { return added.empty() && removedRoots.empty(); }
    /// Removes every translation that has one of the roots, then appends the new ones.
    TranslationTable ApplyTo(TranslationTable table) const;

    TranslationTable added;
    set<String> removedRoots;
};

/// Aligned columns, with the local platform marked.
String TranslationsAsText(const TranslationTable& table);
/// One array of roots per translation.
String TranslationsAsJSON(const TranslationTable& table);

}
