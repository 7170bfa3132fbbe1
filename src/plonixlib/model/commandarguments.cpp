#include <plonix/commandarguments.h>

#include <ranges>

#include <zelk/commandstring.h>
#include <zelk/uid.h>

namespace plonix {
namespace {

/// Returns the length of the reference at the start of `text`, with its parentheses.
size_t ReferenceLength(std::string_view text)
{
    int depth = 0;
    for (size_t i = 0; i < text.size(); ++i) {
        depth += (text[i] == '(') - (text[i] == ')');
        if (text[i] == ')' && depth == 0)
            return i + 1;
    }
    return text.size();
}

/// Replaces the double quotes that group arguments by `mark`. Those inside a reference belong to it.
String MarkQuotes(std::string_view command, const String& mark)
{
    String marked;
    bool quoted = false;
    while (!command.empty()) {
        size_t length = 1;
        if (command.starts_with("$("))
            length = ReferenceLength(command);
        else if (command.starts_with("$$") || command.starts_with("\\\""))
            length = 2;

        const std::string_view token = command.substr(0, length);
        if (token == "\"") {
            marked += mark;
            quoted = !quoted;
        } else {
            // Quoted parts are not split, which would remove the backslash.
            marked += quoted && token == "\\\"" ? "\"" : token;
        }
        command.remove_prefix(length);
    }
    return marked;
}

}

vector<String> ExpandArguments(const String& command,
                               const std::function<String(const String&)>& expand)
{
    // No value can contain a mark that is random.
    const String mark = UID(/*generate=*/true).ToString();
    const String expanded = expand(MarkQuotes(command, mark));

    // Split the command with a mark in place of each quoted part, then insert these.
    String unquoted;
    vector<String> quotedParts;
    bool quoted = false;
    for (const auto part : std::views::split(std::string_view(expanded), std::string_view(mark))) {
        const std::string_view text(part.begin(), part.end());
        if (quoted)
            quotedParts.emplace_back(text);
        unquoted += quoted ? std::string_view(mark) : text;
        quoted = !quoted;
    }

    vector<String> arguments = SplitCommand(unquoted);
    auto next = quotedParts.begin();
    for (String& argument : arguments) {
        for (int at = 0; (at = argument.Find(mark, at)) >= 0; at += (next++)->Length())
            argument.Replace(at, mark.Length(), *next);
    }
    return arguments;
}

}
