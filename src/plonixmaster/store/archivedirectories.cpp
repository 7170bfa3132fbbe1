#include "store/archivedirectories.h"

#include <span>

#include <plonix/job.h>
#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/filefinder.h>

namespace plonix {
namespace {

/// A directory name that is missing if a value of the job is empty.
constexpr const char* k_AnyOrNone = "*";

/// Returns an empty string for a reference that always has the same value.
String WildcardsFor(const String& reference)
{
    String value = Job::FormatStringWithParameters(reference, OptionMap());
    if (value.Empty())
        return "*/*"; // a value of the job, which can have a separator, such as "STUDIO\ann"
    if (!(reference.Left(9) %= "$(Current"))
        return {};
    value.RegexReplace(R"([^/\\]+)", "?*"); // a date or a time, never empty
    return value;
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

/// Replaces the whole references, because a command such as ".Left(3)" would change the wildcards.
Path PatternFor(std::string_view option)
{
    OptionMap wildcards;
    String text;
    size_t end = 0;
    for (size_t start; (start = option.find("$(", end)) != option.npos;) {
        text += option.substr(end, start - end);
        String reference = option.substr(start, ReferenceLength(option.substr(start)));
        end = start + reference.Length();
        if (const String value = WildcardsFor(reference); !value.Empty()) {
            const String name = std::to_string(wildcards.size());
            wildcards[name] = value;
            reference = "$(" + name + ")";
        }
        text += reference;
    }
    text += option.substr(end);
    return Job::FormatStringWithParameters(text, wildcards);
}

void FindDirectories(const Path& base, std::span<const Path> nodes, set<Path>& found)
{
    if (!File::IsDirectory(base))
        return;
    if (nodes.empty()) {
        found.insert(base);
        return;
    }
    if (!nodes.front().Contains("*"))
        return FindDirectories(base / nodes.front(), nodes.subspan(1), found);

    // Adjacent names are left out from the end, so that each directory is visited only once.
    if (nodes.front() == k_AnyOrNone) {
        const auto next = std::ranges::find_if(nodes, [](auto& n) { return n != k_AnyOrNone; });
        FindDirectories(base, {next, nodes.end()}, found);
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

    set<Path> found = {database.MakeAbsolute()};
    const Path pattern = PatternFor(option);
    if (pattern.Empty() || pattern.StartsWith(k_AnyOrNone))
        return found;

    vector<Path> nodes;
    const Path absolute = pattern.MakeAbsolute();
    absolute.CutRoot().Nodes(nodes);
    FindDirectories(absolute.Root(/*withSlash=*/true), nodes, found);
    return found;
}

}
