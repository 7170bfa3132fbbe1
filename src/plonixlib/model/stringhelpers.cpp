#include <plonix/stringhelpers.h>

#include <algorithm>

#include <plonix/values.h>
#include <zelk/inifile.h>
#include <zelk/tokenizer.h>

namespace plonix {

namespace {

constexpr const char* k_IDOption = "ID";
constexpr const char* k_ParentOption = "Parent";

bool HasEither(std::string_view text, char one, char other)
{
    return text.find(one) != text.npos || text.find(other) != text.npos;
}

void AppendEscaped(String& out, const String& text, char special, char escape)
{
    if (!HasEither(text, special, escape)) {
        out += text;
        return;
    }
    for (const char c : text) {
        if (c == special || c == escape)
            out += escape;
        out += c;
    }
}

void AppendQuoted(String& out, const String& text)
{
    out += '"';
    AppendEscaped(out, text, '"', '\\');
    out += '"';
}

String Unescape(String text, char special, char escape)
{
    if (text.Find(escape) < 0)
        return text;
    text.Replace(String(escape, 1) + special, String(special, 1));
    text.Replace(String(escape, 2), String(escape, 1));
    return text;
}

/// Builds either form of an option string, one option at a time.
class OptionWriter {
public:
    explicit OptionWriter(OptionsToStringMode mode) : m_Lines(mode == OptionsToStringMode::Lines) {}

    void Add(const String& name, const String& value)
    {
        if (m_Lines) {
            m_Text += name + " = " + value + '\n';
            return;
        }
        m_Text += m_Text.Empty() ? '{' : ',';
        AppendQuoted(m_Text, name);
        m_Text += ':';
        AppendQuoted(m_Text, value);
    }

    String Finish()
    {
        if (!m_Lines)
            m_Text += m_Text.Empty() ? "{}" : "}";
        return std::move(m_Text);
    }

private:
    bool m_Lines;
    String m_Text;
};

String WriteAllOptions(const auto& options, OptionsToStringMode mode, const UID& id,
                       const UID& parent)
{
    // The object form has both IDs or neither.
    const bool withParent = static_cast<bool>(mode == OptionsToStringMode::Lines ? parent : id);

    OptionWriter writer(mode);
    if (id)
        writer.Add("id", id.ToString());
    if (withParent)
        writer.Add("parent", parent.ToString());
    for (const auto& [name, value] : options) {
        const bool written =
            (id && (name %= k_IDOption)) || (withParent && (name %= k_ParentOption));
        if (!written)
            writer.Add(name, value);
    }
    return writer.Finish();
}

}

String OptionsToString(const OptionMap& options, OptionsToStringMode mode, const UID& id,
                       const UID& parent)
{
    return WriteAllOptions(options, mode, id, parent);
}

String OptionsToString(const Values& options, OptionsToStringMode mode, const UID& id,
                       const UID& parent)
{
    return WriteAllOptions(options, mode, id, parent);
}

String OptionsToString(const OptionMap& options, const vector<String>& names,
                       OptionsToStringMode mode, const UID& id, const UID& parent)
{
    const auto valueOf = [&](const String& name) {
        if (name %= k_IDOption)
            return id.ToString();
        if (name %= k_ParentOption)
            return parent.ToString();
        const auto found = options.find(name);
        return found == options.end() ? String() : found->second;
    };

    OptionWriter writer(mode);
    for (const String& name : names)
        writer.Add(name, valueOf(name));
    return writer.Finish();
}

OptionMap StringToOptions(const String& text, UID* id, UID* parent)
{
    OptionMap options;
    for (StringTokenizer pairs(String(text).Trim().Trim("{}"), ','); pairs.HasMore();) {
        const StringTokenizer parts(pairs.GetNext(), StringTokenizer::AnyOf{"=:"});
        const String name = DequoteAndUnescape(parts.GetChunk(0));
        String value = DequoteAndUnescape(parts.GetChunk(1));
        if (id && (name %= k_IDOption))
            id->FromString(value);
        else if (parent && (name %= k_ParentOption))
            parent->FromString(value);
        else
            options[name] = std::move(value);
    }
    return options;
}

void OptionsToFile(const OptionMap& options, IniFile& file)
{
    for (const auto& [name, value] : options)
        file.SetValue(name, value);
}

String EscapeAndQuote(const String& text)
{
    String quoted;
    AppendQuoted(quoted, text);
    return quoted;
}

String DequoteAndUnescape(const String& text, char escape, char quote)
{
    String inner = String(text).Trim();
    const String mark(quote, 1);
    if (inner.StartsWith(mark) && inner.EndsWith(mark))
        inner = inner.Mid(1, std::max(inner.Length() - 2, 0));
    return Unescape(std::move(inner), quote, escape);
}

String StringsToString(const vector<String>& strings, char separator, char escape)
{
    String text;
    for (const String& item : strings) {
        if (!text.Empty())
            text += separator;
        AppendEscaped(text, item, separator, escape);
    }
    return text;
}

vector<String> StringToStrings(const String& text, char separator, char escape)
{
    vector<String> strings = StringTokenizer(text, separator).GetAll();
    for (String& item : strings)
        item = Unescape(std::move(item), separator, escape);
    return strings;
}

String JoinStrings(const vector<String>& strings, std::string_view separator)
{
    String text;
    for (const String& item : strings) {
        if (&item != &strings.front())
            text += separator;
        text += item;
    }
    return text;
}

void AppendSeparated(String& text, std::string_view separator, std::string_view item)
{
    if (!text.Empty())
        text += separator;
    text += item;
}

vector<String> SplitAndTrim(const String& text, const String& separator)
{
    vector<String> pieces = StringTokenizer(text, separator).GetAll();
    for (String& piece : pieces)
        piece.Trim();
    return pieces;
}

vector<String> SplitSearchStrings(const String& list, const String& separator)
{
    const auto findQuote = [](String text, size_t start) { // that is not escaped
        return text.Replace("\\\"", "  ").Find('"', start);
    };
    vector<String> strings;
    const vector<String> pieces =
        StringTokenizer(list, separator, /*include=*/false, /*quote=*/0).GetAll();
    for (size_t i = 0; i < pieces.size(); ++i) {
        // A string between quotes can consist of several pieces.
        size_t last = i;
        String quoted = String(pieces[i]).TrimLeft();
        bool isOpen = quoted.StartsWith("\"") && findQuote(quoted, 1) < 0;
        for (; isOpen && last + 1 < pieces.size(); quoted += separator + pieces[last])
            isOpen = findQuote(pieces[++last], 0) < 0;

        String string = pieces[i];
        if (quoted.Trim().StartsWith("\"") && findQuote(quoted, 1) == quoted.Length() - 1) {
            string = quoted.Mid(1, quoted.Length() - 2);
            i = last;
        }
        if (!string.Empty())
            strings.push_back(string.Replace('\\' + separator, separator).Replace("\\\"", "\""));
    }
    return strings;
}

vector<String> MergeSortedStrings(std::span<const char* const> first,
                                  std::span<const char* const> second)
{
    vector<String> merged;
    std::set_union(first.begin(), first.end(), second.begin(), second.end(),
                   std::back_inserter(merged), String::ciless());
    return merged;
}

}
