#include <plonix/commandarguments.h>

#include <algorithm>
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

/// Replaces the double quotes that group arguments by `mark`, and the escaped ones between them by
/// `escaped`. Quotes inside a reference belong to it.
String MarkQuotes(std::string_view command, const String& mark, const String& escaped)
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
            marked += quoted && token == "\\\"" ? std::string_view(escaped) : token;
        }
        command.remove_prefix(length);
    }
    return marked;
}

/// Splits a command after MarkQuotes and the replacement of its references.
vector<String> SplitMarked(std::string_view command, const String& mark)
{
    // Split the command with a mark in place of each quoted part, then insert these.
    String unquoted;
    vector<String> quotedParts;
    bool quoted = false;
    for (const auto part : std::views::split(command, std::string_view(mark))) {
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

/// No value can contain a mark that is random.
String NewMark()
{
    return UID(/*generate=*/true).ToString();
}

bool EqualWithoutQuotes(const String& a, const String& b)
{
    return String(a).Replace("\"", "") == String(b).Replace("\"", "");
}

}

String EnquoteArgument(const Path& value)
{
    const bool isPrepared = value.IsQuoted() || value.Contains("\\\"");
    const bool needsMore = value.ContainsOneOf("\"\t\r\n") || value.EndsWith("\\");
    return needsMore && !isPrepared ? QuoteArgument(value) : value.Enquote();
}

vector<String> ExpandArguments(const String& command,
                               const std::function<String(const String&)>& expand)
{
    const String mark = NewMark();
    return SplitMarked(expand(MarkQuotes(command, mark, "\"")), mark);
}

String ExpandCommand(const String& command, const std::function<String(const String&)>& expand)
{
    const String mark = NewMark();
    const String escaped = NewMark();
    const String expanded = expand(MarkQuotes(command, mark, escaped));

    const String plain = String(expanded).Replace(mark, "\"").Replace(escaped, "\\\"");
    const vector<String> arguments = SplitMarked(String(expanded).Replace(escaped, "\""), mark);
    const bool isSafe = std::ranges::equal(SplitCommand(plain), arguments, EqualWithoutQuotes);
    return isSafe ? plain : JoinCommand(arguments);
}

}
