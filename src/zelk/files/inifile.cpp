#include <zelk/inifile.h>

#include <mutex>
#include <optional>

#include <zelk/calltrace.h>
#include <zelk/filestream.h>
#include <zelk/log.h>

#include "threads/threadrun.h"

namespace zelk {
namespace {

constexpr const char* k_IniWhitespace = " \t\r\n\v\f";
constexpr std::string_view k_ByteOrderMark =
    "\xEF\xBB\xBF"; // in UTF-8, as Windows editors write it

bool IsCommentMark(char c)
{
    return c == '#' || c == ';' || c == '\'';
}

std::string_view TrimWhitespace(std::string_view text)
{
    text.remove_prefix(std::min(text.find_first_not_of(k_IniWhitespace), text.size()));
    return text.substr(0, text.find_last_not_of(k_IniWhitespace) + 1);
}

// Escapes keep each name and value on one line and let it round-trip. They are used sparingly, so
// that ordinary files stay compatible with every version of Plonix.

constexpr size_t k_EscapeLength = 4;

/// Decodes the escape sequence at the start of `text`. Returns 0 if there is none.
char EscapedCharacter(std::string_view text, bool isKey)
{
    text = text.substr(0, k_EscapeLength);
    if (text == "&lf;")
        return '\n';
    if (text == "&cr;")
        return '\r';
    if (text == "&et;")
        return '&';
    return isKey && String(text).CompareNoCase("&eq;") == 0 ? '=' : 0;
}

String Escape(std::string_view text, bool isKey)
{
    std::string escaped;
    for (size_t i = 0; i < text.size(); ++i) {
        const char c = text[i];
        if (c == '\n')
            escaped += "&lf;";
        else if (c == '\r')
            escaped += "&cr;";
        else if (c == '=' && isKey)
            escaped += "&eq;";
        else if (c == '&' && EscapedCharacter(text.substr(i), isKey))
            escaped += "&et;";
        else
            escaped += c;
    }
    return escaped;
}

String Unescape(std::string_view text, bool isKey)
{
    std::string plain;
    for (size_t i = 0; i < text.size();) {
        const char c = text[i] == '&' ? EscapedCharacter(text.substr(i), isKey) : 0;
        plain += c ? c : text[i];
        i += c ? k_EscapeLength : 1;
    }
    return plain;
}

/// Returns true if parsing would trim whitespace from the name or mistake the key for a comment.
bool HasUnsafeEnds(std::string_view name, bool isKey)
{
    constexpr std::string_view blanks = " \t\v\f";
    const size_t first = name.find_first_not_of('\r');
    if (first == name.npos)
        return false;
    const char front = name[first], back = name[name.find_last_not_of('\r')];
    return blanks.find(front) != blanks.npos || blanks.find(back) != blanks.npos
        || (isKey && IsCommentMark(front));
}

/// Encloses a name with unsafe ends in carriage returns, which ReadName removes.
String WriteName(const String& name, bool isKey)
{
    return Escape(HasUnsafeEnds(name, isKey) ? '\r' + name + '\r' : name, isKey);
}

String ReadName(std::string_view text, bool isKey)
{
    const String name = Unescape(TrimWhitespace(text), isKey);
    const bool isWrapped =
        name.StartsWith("\r") && name.EndsWith("\r") && HasUnsafeEnds(name, isKey);
    return isWrapped ? name.Mid(1, name.Length() - 2) : name;
}

bool IsQuotedValue(std::string_view text)
{
    return text.starts_with('"') && text.ends_with('"');
}

/// Returns true if parsing would strip characters from the unquoted value, or take the line for the
/// header of a section.
bool NeedsQuotes(std::string_view key, std::string_view value)
{
    return IsQuotedValue(value) || value.starts_with("\\\"") || TrimWhitespace(value) != value
        || (key.starts_with('[') && value.ends_with(']'));
}

/// Returns true for a quoted value such as "/my app" -s "a b", whose first and last quotes do not
/// belong together.
bool HasSeveralQuotedParts(std::string_view value)
{
    const String text = String(value).Replace("\\\"", "");
    const int end = text.Find('"', 1) + 1;
    return text.FindOneOf(" \t;", end) == end
        && std::ranges::count(std::string_view(text), '"') % 2 == 0;
}

String ReadValue(std::string_view key, std::string_view text)
{
    if (IsQuotedValue(text)) {
        const std::string_view inner = text.size() < 2 ? "" : text.substr(1, text.size() - 2);
        if (NeedsQuotes(key, inner) || !HasSeveralQuotedParts(text))
            text = inner;
    } else if (text.starts_with("\\\"")) {
        text.remove_prefix(1);
    }
    return Unescape(text, false);
}

template <class Map>
auto FindNamed(Map& map, const std::optional<String>& name)
{
    return name ? map.find(*name) : map.end();
}

template <class Map>
auto FindNext(Map& map, const std::optional<String>& name)
{
    return name ? map.upper_bound(*name) : map.begin();
}

}

/// Each thread's current section and key. They are stored as names, because another thread could
/// invalidate an iterator.
class IniFile::Cursors {
public:
    struct Cursor {
        std::optional<String> section;
        std::optional<String> key;
    };

    Cursor& ForThisThread()
    {
        static_cast<void>(Thread::CurrentThread()); // registers a thread that Zelk did not start

        std::lock_guard hold(m_Lock);
        const auto [entry, isNew] = m_Cursors.try_emplace(ThreadRun::t_Current->destroyed);
        if (isNew)
            std::erase_if(m_Cursors, [](const auto& held) { return held.first->load(); });
        return entry->second;
    }

    /// Requires the file's write lock, if it has one.
    void ResetAll()
    {
        std::lock_guard hold(m_Lock);
        for (auto& [thread, cursor] : m_Cursors)
            cursor = Cursor();
    }

private:
    std::mutex m_Lock;
    map<std::shared_ptr<std::atomic<bool>>, Cursor> m_Cursors; // by ThreadRun::destroyed
};

IniFile::IniFile(bool locked)
    : m_Lock(locked ? std::make_unique<RWLock>() : nullptr),
      m_Cursors(std::make_unique<Cursors>())
{
}

IniFile::IniFile(const Path& path, bool altFolders, bool locked) : IniFile(locked)
{
    Load(path, altFolders);
}

IniFile::IniFile(const IniFile& other, bool locked)
    : File(other),
      m_Sections(other.m_Sections),
      m_Lock(locked ? std::make_unique<RWLock>() : nullptr),
      m_Cursors(std::make_unique<Cursors>())
{
}

IniFile& IniFile::operator=(const IniFile& other)
{
    File::operator=(other);
    m_Notify = other.m_Notify;
    CopyData(other);
    return *this;
}

IniFile::~IniFile() = default;

void IniFile::Load(bool altFolders, bool notify)
{
    _CallEntry here;
    WriteLock lock(*this);
    SetNotify notifying(this, notify);

    SetMode(altFolders ? k_Read | k_AltFolders : k_Read);
    BeginUsing();
    std::string text;
    unsigned char part[16384];
    while (const int count = Read(part, sizeof part))
        text.append(part, part + count);
    CeaseUsing();

    Parse(text);
    ResetCurrentSection();
    LogDebug("IniFile Loaded: " + Filename());
}

void IniFile::Load(const Path& path, bool altFolders, bool notify)
{
    SetFilename(path, k_Read);
    Load(altFolders, notify);
}

void IniFile::Parse(std::string_view text)
{
    if (text.starts_with(k_ByteOrderMark))
        text.remove_prefix(k_ByteOrderMark.size());

    auto section = FindNamed(m_Sections, m_Cursors->ForThisThread().section);
    Keys::value_type* last = nullptr;
    while (!text.empty()) {
        const size_t end = std::min(text.find_first_of(k_NL), text.size() - 1);
        const std::string_view line = TrimWhitespace(text.substr(0, end + 1));
        text.remove_prefix(end + 1);

        const size_t equals = line.find('=');
        if (line.empty() || IsCommentMark(line[0]))
            continue;
        if (line.starts_with('[') && line.ends_with(']')) {
            const String name = ReadName(line.substr(1, line.size() - 2), false);
            section = m_Sections.try_emplace(name).first;
            last = nullptr;
        } else if (equals != line.npos) {
            if (section == m_Sections.end())
                section = m_Sections.try_emplace(k_Empty).first;
            const std::string_view key = line.substr(0, equals);
            last = &Store(*section, ReadName(key, true),
                          ReadValue(key, TrimWhitespace(line.substr(equals + 1))));
        } else if (last) {
            // A line without '=' continues the previous value.
            (last->second += ' ') += line;
            ++m_ChangeCount;
            if (m_Notify)
                ChangingKey(section->first, last->first, false);
        } else {
            LogWarning("Malformed INI file line:\n" + String(line));
        }
    }
}

void IniFile::Save(int permissions)
{
    _CallEntry here;
    ReadLock lock(*this);

    const String text = FileText();
    ReplaceFile(
        Filename(), [&](OutFile& out) { out.Write(text.c_str(), text.Length()); },
        /*binaryString=*/false, permissions);
    LogDebug("IniFile saved: " + Filename());
}

void IniFile::Save(const Path& path, int permissions)
{
    SetFilename(path, k_Rewrite);
    Save(permissions);
}

String IniFile::FileText() const
{
    String text;
    const auto put = [&text](const String& name, const Keys& keys) {
        PutSection(text, name);
        for (const auto& [key, value] : keys)
            PutKey(text, key, value);
        text += k_NL;
    };

    // Keys without a header must come first, but names with non-ASCII bytes sort before the empty
    // one.
    const auto unnamed = m_Sections.find(k_Empty);
    if (unnamed != m_Sections.end())
        put(unnamed->first, unnamed->second);
    for (const auto& [name, keys] : m_Sections) {
        if (!name.Empty())
            put(name, keys);
    }
    return text;
}

void IniFile::PutSection(String& out, const String& name)
{
    if (!name.Empty())
        out += "\r\n    [ " + WriteName(name, false) + " ]\r\n\r\n";
}

void IniFile::PutKey(String& out, const String& key, const String& value)
{
    // Align the values in one column.
    constexpr int valueColumn = 24, tabWidth = 8;

    const String name = WriteName(key, true);
    out += name;
    for (int column = name.Length(); column < valueColumn; column += tabWidth - column % tabWidth)
        out += '\t';
    out += " = ";

    const String text = Escape(value, false);
    out += NeedsQuotes(name, text) ? '"' + text + '"' : text;
    out += k_NL;
}

void IniFile::CopyData(const IniFile& other)
{
    if (this != &other)
        m_Sections = other.m_Sections;
    ++m_ChangeCount;
    m_Cursors->ResetAll();
}

void IniFile::CopySection(const IniFile& other, const String& name)
{
    Keys keys;
    {
        ReadLock source(other);
        const auto section = other.m_Sections.find(name);
        if (section == other.m_Sections.end())
            return;
        keys = section->second;
    }

    // The source is unlocked first; otherwise two copies in opposite directions could deadlock.
    WriteLock target(*this);
    InsertSection(name);
    for (const auto& [key, value] : keys)
        SetValue(key, value);
}

// Sections

unsigned int IniFile::SectionCount() const
{
    ReadLock lock(*this);
    return m_Sections.size();
}

bool IniFile::HasSection(const String& name) const
{
    ReadLock lock(*this);
    return m_Sections.contains(name);
}

IniFile::Keys IniFile::GetSection(const String& name) const
{
    ReadLock lock(*this);
    const auto section = m_Sections.find(name);
    return section == m_Sections.end() ? Keys() : section->second;
}

void IniFile::InsertSection(const String& name)
{
    WriteLock lock(*this);
    m_Sections.try_emplace(name);
    m_Cursors->ForThisThread() = {name, std::nullopt};
}

bool IniFile::SetSection(const String& name)
{
    ReadLock lock(*this);
    Cursors::Cursor& cursor = m_Cursors->ForThisThread();
    cursor = Cursors::Cursor();
    if (m_Sections.contains(name))
        cursor.section = name;
    return cursor.section.has_value();
}

bool IniFile::SetNextSection()
{
    ReadLock lock(*this);
    Cursors::Cursor& cursor = m_Cursors->ForThisThread();
    const auto next = FindNext(m_Sections, cursor.section);
    cursor = Cursors::Cursor();
    if (next != m_Sections.end())
        cursor.section = next->first;
    return cursor.section.has_value();
}

void IniFile::ResetCurrentSection()
{
    ReadLock lock(*this);
    m_Cursors->ForThisThread() = Cursors::Cursor();
}

String IniFile::GetCurrentSection() const
{
    ReadLock lock(*this);
    const auto section = FindNamed(m_Sections, m_Cursors->ForThisThread().section);
    if (section == m_Sections.end())
        RaiseException("GetCurrentSection", Err::WrongState, "No current section to get name of",
                       0);
    return section->first;
}

void IniFile::ClearAll()
{
    WriteLock lock(*this);
    m_Sections.clear();
    ++m_ChangeCount;
    m_Cursors->ResetAll();
}

void IniFile::ClearSection(const String& name)
{
    WriteLock lock(*this);
    const auto section = m_Sections.find(name);
    if (section == m_Sections.end())
        return;

    const bool current = FindNamed(m_Sections, m_Cursors->ForThisThread().section) == section;
    m_Sections.erase(section);
    ++m_ChangeCount;
    if (current)
        SetSection(k_Empty);
}

void IniFile::ClearSection()
{
    WriteLock lock(*this);
    const auto section = FindNamed(m_Sections, m_Cursors->ForThisThread().section);
    if (section != m_Sections.end())
        m_Sections.erase(section);
    ++m_ChangeCount;
    ResetCurrentSection();
}

// Keys

unsigned int IniFile::KeyCount() const
{
    ReadLock lock(*this);
    const auto section = FindNamed(m_Sections, m_Cursors->ForThisThread().section);
    return section == m_Sections.end() ? 0 : section->second.size();
}

unsigned int IniFile::KeyCount(const String& section) const
{
    ReadLock lock(*this);
    const auto found = m_Sections.find(section);
    return found == m_Sections.end() ? 0 : found->second.size();
}

bool IniFile::HasKey(const String& key) const
{
    ReadLock lock(*this);
    const auto section = FindNamed(m_Sections, m_Cursors->ForThisThread().section);
    return section != m_Sections.end() && section->second.contains(key);
}

bool IniFile::HasKey(const String& section, const String& key) const
{
    ReadLock lock(*this);
    const auto found = m_Sections.find(section);
    return found != m_Sections.end() && found->second.contains(key);
}

void IniFile::ResetCurrentKey()
{
    ReadLock lock(*this);
    m_Cursors->ForThisThread().key.reset();
}

bool IniFile::GetNextValue(String& key, String& value)
{
    ReadLock lock(*this);
    Cursors::Cursor& cursor = m_Cursors->ForThisThread();
    const auto section = FindNamed(m_Sections, cursor.section);
    if (section == m_Sections.end())
        return false;

    const auto next = FindNext(section->second, cursor.key);
    if (next == section->second.end()) {
        cursor.key.reset();
        return false;
    }
    cursor.key = key = next->first;
    value = next->second;
    return true;
}

bool IniFile::ClearKey(const String& key)
{
    WriteLock lock(*this);
    const std::optional<String> section = m_Cursors->ForThisThread().section;
    return section && ClearKey(*section, key);
}

bool IniFile::ClearKey(const String& section, const String& key)
{
    WriteLock lock(*this);
    const auto found = m_Sections.find(section);
    if (found == m_Sections.end() || found->second.erase(key) == 0)
        return false;
    ++m_ChangeCount;
    if (m_Notify)
        ChangingKey(found->first, key, true);
    return true;
}

// Values

IniFile::Keys::value_type& IniFile::Store(Sections::value_type& section, const String& key,
                                          String value)
{
    Keys& keys = section.second;
    // Keys usually arrive in sorted order, so the end is a good hint.
    const auto entry = keys.insert_or_assign(keys.end(), key, std::move(value));
    ++m_ChangeCount;
    if (m_Notify)
        ChangingKey(section.first, key, false);
    return *entry;
}

void IniFile::SetValue(const String& key, const String& value)
{
    WriteLock lock(*this);
    auto section = FindNamed(m_Sections, m_Cursors->ForThisThread().section);
    if (section == m_Sections.end()) {
        InsertSection(k_Empty);
        section = m_Sections.find(k_Empty);
    }
    Store(*section, key, value);
}

void IniFile::SetValue(const String& section, const String& key, const String& value)
{
    WriteLock lock(*this);
    InsertSection(section);
    SetValue(key, value);
}

bool IniFile::GetValue(const String& key, String& value) const
{
    ReadLock lock(*this);
    const auto section = FindNamed(m_Sections, m_Cursors->ForThisThread().section);
    if (section == m_Sections.end())
        return false;
    const auto found = section->second.find(key);
    if (found == section->second.end())
        return false;
    value = found->second;
    return true;
}

bool IniFile::FindValue(const String& section, const String& key, String& value)
{
    ReadLock lock(*this);
    Cursors::Cursor& cursor = m_Cursors->ForThisThread();
    cursor = Cursors::Cursor();
    const auto found = m_Sections.find(section);
    if (found == m_Sections.end())
        return false;

    cursor.section = section;
    const auto entry = found->second.find(key);
    if (entry == found->second.end())
        return false;
    value = entry->second;
    return true;
}

String IniFile::GetValue(const String& section, const String& key, const String& def)
{
    String value;
    return FindValue(section, key, value) ? value : def;
}

String IniFile::Value(const String& key) const
{
    ReadLock lock(*this);
    if (FindNamed(m_Sections, m_Cursors->ForThisThread().section) == m_Sections.end())
        RaiseException("Value", Err::WrongState, "Select a section before trying to get a value",
                       0);
    String value;
    GetValue(key, value);
    return value;
}

String IniFile::ToText(const UID& value)
{
    return value.ToString();
}

String IniFile::ToText(const Time& value)
{
    return ToText(value.TotalMilliseconds());
}

bool IniFile::FromText(const String& text, UID& value)
{
    return value.FromString(text);
}

bool IniFile::FromText(const String& text, Time& value)
{
    value = Time(text.Int64());
    return true;
}

// Changes

IniFile::SetNotify::SetNotify(IniFile* file, bool notify)
    : m_File(file),
      m_Before(std::exchange(file->m_Notify, notify))
{
}

IniFile::SetNotify::~SetNotify()
{
    m_File->m_Notify = m_Before;
}

void IniFile::ChangingKey(const String&, const String&, bool) {}

void IniFile::RaiseException(const String& method, int error, const String& message,
                             int osError) const
{
    FileException::Throw(Filename().Leaf(), "IniFile", method, error, message, ExceptionLevel(),
                         osError);
}

}
