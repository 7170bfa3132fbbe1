#include <plonix/commandarguments.h>

#include <ranges>

#include <zelk/commandstring.h>
#include <zelk/exception.h>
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

/// Returns the name in a reference such as "$(Name.Command)". The result contains no references.
std::string_view NameIn(std::string_view reference)
{
    const std::string_view text = reference.substr(std::string_view("$(").size());
    return text.substr(0, text.find_first_of(".:)$[]"));
}

String NewMark()
{
    return UID(/*generate=*/true).ToString();
}

/// Stand for parts of a command while its references are replaced. No value can contain them, because
/// they are random.
struct Marks {
    String quote = NewMark(); // groups arguments
    String escapedQuote = NewMark(); // between those
    String value = NewMark(); // before the name, before the value and after it; may be empty
};

/// Inserts the marks. Quotes inside a reference belong to it. Only references that are not quoted get
/// value marks.
String Mark(std::string_view command, const Marks& marks)
{
    String marked;
    bool quoted = false;
    while (!command.empty()) {
        size_t length = 1;
        const bool isReference = command.starts_with("$(");
        if (isReference)
            length = ReferenceLength(command);
        else if (command.starts_with("$$") || command.starts_with("\\\""))
            length = 2;

        const std::string_view token = command.substr(0, length);
        if (token == "\"") {
            marked += marks.quote;
            quoted = !quoted;
        } else if (quoted) {
            // Quoted parts are not split, which would remove the backslash.
            marked += token == "\\\"" ? std::string_view(marks.escapedQuote) : token;
        } else if (isReference && !marks.value.Empty()) {
            marked += marks.value + NameIn(token) + marks.value + token + marks.value;
        } else {
            marked += token;
        }
        command.remove_prefix(length);
    }
    return marked;
}

/// Splits a command that has quote marks after the replacement of its references.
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

/// True if the text has a double quote that is not closed.
bool TakesInWhatFollows(std::string_view text)
{
    bool quoted = false;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text.substr(i).starts_with("\\\""))
            ++i;
        else if (text[i] == '"')
            quoted = !quoted;
    }
    return quoted;
}

[[noreturn]] void ThrowOpenQuote(const String& place)
{
    Exception::Throw("Job", "ExpandCommand", Err::BadArgument,
                     place + " contains a double quote that is not closed");
}

/// Removes the value marks. Throws if a value would take in the arguments that follow it.
String CheckValues(std::string_view expanded, const String& mark,
                   const std::function<String(const String&)>& expand)
{
    String checked;
    enum { Text, Name, Value } next = Text;
    String name;
    for (const auto range : std::views::split(expanded, std::string_view(mark))) {
        const String part = std::string_view(range.begin(), range.end());
        if (next == Name) {
            name = part;
            next = Value;
            continue;
        }
        if (next == Value && TakesInWhatFollows(part)) {
            const String label = expand("$(" + name + ".NiceName)"); // as the client shows it
            ThrowOpenQuote('"' + (label.Empty() ? name : label) + '"');
        }
        checked += part;
        next = next == Text ? Name : Text;
    }
    return checked;
}

bool IsOneArgument(const String& text)
{
    return SplitCommand(text).size() == 1 && !TakesInWhatFollows(text);
}

/// Puts a part of a command back between its quotes. It stays within one argument, whatever its values
/// contain.
String QuotePart(const String& part, const String& escapedQuote)
{
    const String quoted = '"' + String(part).Replace(escapedQuote, "\\\"") + '"';
    if (IsOneArgument(quoted))
        return quoted;

    const bool isQuotedValue = Path(part).IsQuoted() && IsOneArgument(part);
    return isQuotedValue ? part : QuoteArgument(String(part).Replace(escapedQuote, "\""));
}

}

String EnquoteArgument(const Path& value)
{
    const bool isPrepared = value.IsQuoted() || value.Contains("\\\"");
    const bool needsMore = !isPrepared && value.ContainsOneOf("\"\t\r\n");
    const String enquoted = value.Enquote();
    return needsMore || TakesInWhatFollows(enquoted) ? QuoteArgument(value.Dequote()) : enquoted;
}

vector<String> ExpandArguments(const String& command,
                               const std::function<String(const String&)>& expand)
{
    const Marks marks = {.escapedQuote = "\"", .value = ""};
    return SplitMarked(expand(Mark(command, marks)), marks.quote);
}

String ExpandCommand(const String& command, const std::function<String(const String&)>& expand)
{
    const Marks marks;
    const String expanded = CheckValues(expand(Mark(command, marks)), marks.value, expand);

    String result;
    bool isOpen = false;
    for (bool quoted = false;
         const auto range : std::views::split(expanded, std::string_view(marks.quote))) {
        const String part = std::string_view(range.begin(), range.end());
        result += quoted ? QuotePart(part, marks.escapedQuote) : part;
        isOpen = std::exchange(quoted, !quoted);
    }
    result.Replace(marks.escapedQuote, "\\\""); // beside the quotes of a value
    if (isOpen || TakesInWhatFollows(result))
        ThrowOpenQuote("The command");
    return result;
}

}
