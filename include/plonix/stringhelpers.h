#pragma once

#include <span>

#include <zelk/string.h>
#include <zelk/uid.h>

namespace zelk {
class IniFile;
}

namespace plonix {

using namespace zelk;

class Values;

/// Named string values. Names compare case-insensitively.
using OptionMap = map<String, String, String::ciless>;

/// The equality of `String::ciless`, for strings that are not `String`s.
constexpr bool EqualNoCase(std::string_view a, std::string_view b)
{
    const auto at = [](std::string_view text, size_t i) {
        return i < text.size() ? LowerCase(text[i]) : '\0';
    };
    size_t i = 0;
    while (at(a, i) != '\0' && at(a, i) == at(b, i))
        ++i;
    return at(a, i) == at(b, i);
}

enum class OptionsToStringMode {
    Object = 0, // {"name":"value",...}
    Lines = 1 // one "name = value" per line, without quoting; for display only
};

/// Writes the IDs, unless they are null, and then every option.
String OptionsToString(const OptionMap& options,
                       OptionsToStringMode mode = OptionsToStringMode::Object,
                       const UID& id = UID::Null, const UID& parent = UID::Null);
String OptionsToString(const Values& options, OptionsToStringMode mode, const UID& id,
                       const UID& parent);

/// Writes the listed options in the order of `names`, a missing one as an empty string. The names
/// "ID" and "Parent" refer to `id` and `parent`.
String OptionsToString(const OptionMap& options, const vector<String>& names,
                       OptionsToStringMode mode, const UID& id = UID::Null,
                       const UID& parent = UID::Null);

/// Parses the object form; braces and quotes are optional, and '=' may replace ':'. "ID" and
/// "Parent" go to `id` and `parent` where those are given, and into the result otherwise.
OptionMap StringToOptions(const String& text, UID* id = nullptr, UID* parent = nullptr);

/// Sets one key per option in the file's current section.
void OptionsToFile(const OptionMap& options, IniFile& file);

/// The quoting of the object form. It leaves control characters as they are, so the result is not
/// always valid JSON; see QuoteJSON.
String EscapeAndQuote(const String& text);

/// Trims whitespace, removes one pair of enclosing quotes and undoes the escapes.
String DequoteAndUnescape(const String& text, char escape = '\\', char quote = '"');

/// Joins the strings, escaping the separator and the escape character. Leading empty strings are
/// dropped.
String StringsToString(const vector<String>& strings, char separator = ',', char escape = '\\');

/// The inverse of StringsToString. A separator between double quotes does not split.
vector<String> StringToStrings(const String& text, char separator = ',', char escape = '\\');

/// Joins the strings without quoting or escaping.
String JoinStrings(const vector<String>& strings, std::string_view separator);

/// Appends `item`, preceded by `separator` unless `text` is empty.
void AppendSeparated(String& text, std::string_view separator, std::string_view item);

/// Splits at `separator`, except between double quotes or after a backslash, and trims each piece.
vector<String> SplitAndTrim(const String& text, const String& separator);

/// Splits a list of strings to look for in the output of a program, and drops empty ones.
///
/// Double quotes can enclose a whole string, with its separators. Other quotes are ordinary
/// characters. So are a separator and a quote behind a backslash, which is removed.
vector<String> SplitSearchStrings(const String& list, const String& separator = ";");

/// The union of two lists that are sorted case-insensitively, in the same order.
vector<String> MergeSortedStrings(std::span<const char* const> first,
                                  std::span<const char* const> second);

}
