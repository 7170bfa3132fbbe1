// The value of a parameter that is a group: the options of a command line, in one string.

#include <plonix/groupvalues.h>

#include <plonix/commandarguments.h>
#include <zelk/tokenizer.h>

namespace plonix {
namespace {

/// An option with its value, or text that belongs to no option of the group. The strings add up to
/// what the user has typed.
struct Part {
    void Append(const String& word, const String& gap)
    {
        if (!word.Empty()) {
            (value.Empty() ? link : value) += std::exchange(end, String());
            value += word;
        }
        end += gap;
    }

    std::shared_ptr<const Parameter> option = nullptr; // null for other text
    String name = {};
    String link = {}; // between the name and the value
    String value = {};
    String end = {}; // the separators that follow
};

/// Returns the length of the word at the start of `text`. As in a command line, a backslash is
/// special only before a double quote, so "C:\out\" can end a word.
size_t WordLength(std::string_view text, std::string_view separator)
{
    bool isQuoted = false;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text.substr(i).starts_with("\\\""))
            ++i;
        else if (text[i] == '"')
            isQuoted = !isQuoted;
        else if (!isQuoted && !separator.empty() && text.substr(i).starts_with(separator))
            return i;
    }
    return text.size();
}

/// Both the name and the value can contain the internal separator, as the name "-p:low" and the
/// value of "texture:C:\a.exr" do.
String NameIn(const Parameter& group, const String& word)
{
    return group.GetSubParam(word)
        ? word
        : StringTokenizer(word, group.SubParam_GetInternalSeparator()).GetChunk(0);
}

/// Numbers such as "-5" and paths such as "S:\show" are values.
bool IsUnknownOption(const Parameter& group, const String& word, const String& name)
{
    constexpr std::string_view k_NumberStart = "0123456789.";

    if (word.StartsWith("-"))
        return word.Length() > 1 && k_NumberStart.find(word[1]) == k_NumberStart.npos;
    return group.SubParam_GetInternalSeparator() == ":" && name != word && name.Length() > 1;
}

vector<Part> SplitGroup(const Parameter& group, const String& value)
{
    const String separator = group.SubParam_GetSeparator();
    vector<Part> parts;
    for (std::string_view rest = value; !rest.empty();) {
        const String word = rest.substr(0, WordLength(rest, separator));
        const String gap = rest.substr(word.Length(), separator.Length());
        rest.remove_prefix(word.Length() + gap.Length());

        const String name = NameIn(group, word);
        if (auto option = group.GetSubParam(name)) {
            const int link = name == word ? 0 : group.SubParam_GetInternalSeparator().Length();
            parts.push_back({std::move(option), name, word.Mid(name.Length(), link),
                             word.Mid(name.Length() + link), gap});
            continue;
        }
        if (parts.empty() || (parts.back().option && IsUnknownOption(group, word, name)))
            parts.emplace_back();
        parts.back().Append(word, gap);
    }
    return parts;
}

}

String EditGroupValue(const Parameter& group, const String& value, const GroupOptionEdit& edit)
{
    vector<Part> parts = SplitGroup(group, value);
    const String end = parts.empty() ? String() : parts.back().end;
    for (size_t i = parts.size(); i-- > 0;) {
        Part& part = parts[i];
        if (!part.option)
            continue;
        const std::optional<String> edited = edit(*part.option, part.name, part.value);
        if (!edited)
            parts.erase(parts.begin() + i);
        else if (*edited != part.value)
            part = {.value = group.SubParam_MapToString({{part.name, *edited}}), .end = part.end};
    }
    if (!parts.empty())
        parts.back().end = end;

    String result;
    for (const Part& part : parts)
        result += part.name + part.link + part.value + part.end;
    return result;
}

OptionMap Parameter::SubParam_StringToMap(const String& value) const
{
    OptionMap values;
    for (const Part& part : SplitGroup(*this, value)) {
        if (part.option)
            values[part.name] = part.value;
        else if (!part.value.Empty())
            AppendSeparated(values[String()], SubParam_GetSeparator(), part.value);
    }
    return values;
}

String Parameter::SubParam_MapToString(const OptionMap& values) const
{
    const String internalSeparator = SubParam_GetInternalSeparator();
    vector<String> entries;
    for (const auto& [name, value] : values) {
        String& entry = entries.emplace_back(name);
        if (value.Empty())
            continue;
        const auto parameter = GetSubParam(name);
        const bool enquote = parameter && parameter->HasEnquote() && !value.Contains("\"");
        AppendSeparated(entry, internalSeparator, enquote ? EnquoteArgument(value) : value);
    }
    return JoinStrings(entries, SubParam_GetSeparator());
}

String Parameter::SubParam_GetValue(const String& value, const String& name) const
{
    return SubParam_StringToMap(value)[name];
}

}
