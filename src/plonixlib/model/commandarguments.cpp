#include <plonix/commandarguments.h>

#include <ranges>

#include <plonix/stringhelpers.h>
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
    String quotedValue = NewMark(); // before and after a value between quotes
};

/// Inserts the marks. Quotes inside a reference belong to it.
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
        } else if (quoted && isReference) {
            marked += marks.quotedValue + token + marks.quotedValue;
        } else if (quoted && token == "\\\"") {
            marked += marks.escapedQuote;
        } else if (!quoted && isReference && !marks.value.Empty()) {
            marked += marks.value + NameIn(token) + marks.value + token + marks.value;
        } else {
            marked += token;
        }
        command.remove_prefix(length);
    }
    return marked;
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

/// Returns what the program receives for a part of a command that stands between quotes.
///
/// Quotes that enclose a whole value are removed. Only a value with blanks keeps them within a longer
/// text, which may be a script for a shell.
String ReadQuotedPart(std::string_view part, const Marks& marks)
{
    const String& quote = marks.escapedQuote;
    vector<String> pieces; // every second one is a value
    for (const auto piece : std::views::split(part, std::string_view(marks.quotedValue)))
        pieces.emplace_back(std::string_view(piece.begin(), piece.end()));

    for (size_t i = 1; i + 1 < pieces.size(); i += 2) {
        const String &before = pieces[i - 1], &after = pieces[i + 1];
        const bool isAlone = (before.Empty() || before.EndsWith(quote))
            && (after.Empty() || after.StartsWith(quote));
        if (IsEnclosed(pieces[i]) && (isAlone || !pieces[i].ContainsOneOf(" \t\r\n")))
            pieces[i] = Path(pieces[i]).Dequote();
    }

    // The values can contain escaped quotes. Beside others, backslashes are ordinary characters.
    String text = JoinStrings(pieces, "");
    const String quoted = '"' + String(text).Replace(quote, "\\\"") + '"';
    const bool isEscaped = IsEnclosed(quoted) && !TakesInWhatFollows(quoted);
    return isEscaped ? SplitCommand(quoted).front() : text.Replace(quote, "\"");
}

/// Splits a command that has quote marks after the replacement of its references.
vector<String> SplitMarked(std::string_view command, const Marks& marks)
{
    // Split the command with a mark in place of each quoted part, then insert these.
    const String& mark = marks.quote;
    String unquoted;
    vector<String> quotedParts;
    bool quoted = false;
    for (const auto part : std::views::split(command, std::string_view(mark))) {
        const std::string_view text(part.begin(), part.end());
        if (quoted)
            quotedParts.push_back(ReadQuotedPart(text, marks));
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

}

bool IsEnclosed(const Path& value)
{
    const bool hasOtherQuotes = value.Dequote().Replace("\\\"", "").Contains("\"");
    return value.Length() > 1 && value.IsQuoted() && !hasOtherQuotes;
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
    const Marks marks = {.value = ""};
    return SplitMarked(expand(Mark(command, marks)), marks);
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
        result += quoted ? QuoteArgument(ReadQuotedPart(part, marks)) : part;
        isOpen = std::exchange(quoted, !quoted);
    }
    if (isOpen || TakesInWhatFollows(result))
        ThrowOpenQuote("The command");
    return result;
}

}
