#include "store/archivedirectories.h"

#include <filesystem>
#include <span>

#include <plonix/job.h>
#include <zelk/calltrace.h>
#include <zelk/filefinder.h>

namespace plonix {
namespace {

/// Returns the wildcards for each form that the value can have, or nothing if it never changes.
vector<String> WildcardsFor(const String& reference)
{
    String value = Job::FormatStringWithParameters(reference, OptionMap());
    if (value.Empty())
        return {"", "*", "*/*"}; // a value of the job, such as "STUDIO\ann"
    if (!(reference.Left(9) %= "$(Current"))
        return {};
    value.RegexReplace(R"([^/\\]+)", "?*");
    return {value}; // a date or a time
}

/// `text` begins with "$(". Returns the length of this reference.
size_t ReferenceLength(std::string_view text)
{
    int depth = 0;
    for (size_t i = 1; i < text.size(); ++i) {
        depth += (text[i] == '(') - (text[i] == ')');
        if (depth == 0)
            return i + 1;
    }
    return text.size();
}

/// Replaces the whole references, because a command such as ".Left:3" would change the wildcards.
set<Path> PatternsFor(std::string_view option)
{
    vector<OptionMap> combinations(1);
    String text;
    size_t end = 0;
    for (size_t start; (start = option.find("$(", end)) != option.npos;) {
        text += option.substr(end, start - end);
        String reference = option.substr(start, ReferenceLength(option.substr(start)));
        end = start + reference.Length();
        if (const vector<String> wildcards = WildcardsFor(reference); !wildcards.empty()) {
            const String name = std::to_string(start);
            reference = "$(" + name + ")";
            for (const OptionMap& values : std::exchange(combinations, {})) {
                for (const String& wildcard : wildcards)
                    combinations.emplace_back(values)[name] = wildcard;
            }
        }
        text += reference;
    }
    text += option.substr(end);

    set<Path> patterns;
    for (const OptionMap& values : combinations)
        patterns.insert(Job::FormatStringWithParameters(text, values));
    patterns.erase(Path());
    return patterns;
}

void FindDirectories(const Path& base, std::span<const Path> nodes, set<Path>& found)
{
    if (nodes.empty()) {
        // Several patterns, or symbolic links, can lead to the same directory.
        std::error_code error;
        const auto directory = std::filesystem::canonical(base.SystemName().c_str(), error);
        if (!error)
            found.insert(directory.c_str());
        return;
    }
    FileFinder finder;
    for (bool more = finder.Find(base / nodes.front()); more; more = finder.Next()) {
        if (finder.IsDirectory())
            FindDirectories(finder.Name(), nodes.subspan(1), found);
    }
}

}

set<Path> FindArchiveDirectories(const String& option, const Path& database)
{
    _CallEntry here;

    set<Path> patterns = PatternsFor(option);
    if (std::ranges::any_of(patterns, [](const Path& p) { return p.StartsWith("*"); }))
        patterns.clear();
    patterns.insert(database);

    set<Path> found;
    for (const Path& pattern : patterns) {
        vector<Path> nodes;
        pattern.MakeAbsolute().Nodes(nodes);
        FindDirectories(Path(), nodes, found);
    }
    return found;
}

}
