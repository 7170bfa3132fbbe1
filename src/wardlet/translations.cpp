#include "translations.h"

#include <plonix/json.h>
#include <plonix/stringhelpers.h>
#include <zelk/platform.h>

namespace plonix {
namespace {

String HeaderCell(int platform, const String&)
{
    const String name = Platform::Name(platform);
    return platform == Platform::k_LocalPlatform ? "* " + name + " *" : name;
}

String RootCell(int platform, const String& root)
{
    return platform == Platform::k_LocalPlatform ? "(" + root + ")" : root;
}

String EmptyCell(int, const String&)
{
    return {};
}

/// The master leaves out empty roots after a restart.
TranslationTable WithEmptyRoots(TranslationTable table)
{
    for (Path::Translation& translation : table)
        translation.insert({{0, Path()}, {1, Path()}, {2, Path()}});
    return table;
}

map<int, int> ColumnWidths(const TranslationTable& table)
{
    map<int, int> widths;
    for (const Path::Translation& translation : table) {
        for (const auto& [platform, root] : translation) {
            widths[platform] = std::max({widths[platform], HeaderCell(platform, root).Length(),
                                         RootCell(platform, root).Length()});
        }
    }
    return widths;
}

/// The master stores roots without quotes and without slashes at the end.
String StoredRoot(const String& root)
{
    String stored = Path(root).Dequote();
    return stored.Length() > 1 ? stored.TrimRight("/\\") : stored;
}

}

TranslationTable TranslationChanges::ApplyTo(TranslationTable table) const
{
    set<String> roots;
    std::ranges::transform(removedRoots, std::inserter(roots, roots.end()), StoredRoot);
    table = WithEmptyRoots(std::move(table));
    std::erase_if(table, [&](const Path::Translation& translation) {
        return std::ranges::any_of(translation,
                                   [&](const auto& entry) { return roots.contains(entry.second); });
    });
    table.insert(table.end(), added.begin(), added.end());
    return table;
}

String TranslationsAsText(const TranslationTable& stored)
{
    const TranslationTable table = WithEmptyRoots(stored);
    const map<int, int> widths = ColumnWidths(table);
    const auto line = [&](const Path::Translation& translation, auto cell, char fill,
                          const char* separator) {
        vector<String> cells;
        for (const auto& [platform, root] : translation) {
            const String text = cell(platform, root);
            cells.push_back(text + String(fill, widths.at(platform) - text.Length()));
        }
        return JoinStrings(cells, separator) + "\n";
    };

    String text = "\n";
    if (!table.empty())
        text += line(table[0], HeaderCell, ' ', " | ") + line(table[0], EmptyCell, '-', "-+-");
    for (const Path::Translation& translation : table)
        text += line(translation, RootCell, ' ', " | ");
    return text + "\n";
}

String TranslationsAsJSON(const TranslationTable& table)
{
    vector<String> translations;
    for (const Path::Translation& translation : WithEmptyRoots(table)) {
        vector<String> roots;
        for (const auto& [platform, root] : translation)
            roots.push_back(QuoteJSON(root));
        translations.push_back(JSONArray(roots));
    }
    return JSONArray(translations) + "\n";
}

}
