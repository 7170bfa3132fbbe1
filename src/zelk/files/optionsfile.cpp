#include <zelk/optionsfile.h>

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <optional>

#include <zelk/calltrace.h>
#include <zelk/filestream.h>
#include <zelk/log.h>

namespace zelk {
namespace {

/// The options file in one directory.
class OptionsLayer : public IniFile {
public:
    OptionsLayer(const Path& file, bool isTopLayer)
    {
        ExceptionLevel(LogLevel::Excessive); // a missing layer is normal
        try {
            Load(file);
            LogInfo("Loaded options from " + file
                    + (isTopLayer ? "(notifying)" : "(not notifying)"));
        } catch (const Exception& e) {
            m_Error = e.Error();
            LogInfo("Did not load options from " + file + ": " + e.Message());
        }
    }

    using IniFile::AllSections;

    bool IsLoaded() const { return m_Error == 0; }
    bool IsAbsent() const { return m_Error == Err::NotFound; }

private:
    int m_Error = 0;
};

/// The values in the text of an options file.
class OptionsText : public IniFile {
public:
    OptionsText() = default;
    explicit OptionsText(const String& text) { Parse(std::string_view(text)); }

    using IniFile::AllSections;
    using IniFile::FileText;

    std::optional<String> Find(const String& section, const String& key) const
    {
        const auto keys = AllSections().find(section);
        if (keys == AllSections().end())
            return std::nullopt;
        const auto entry = keys->second.find(key);
        return entry == keys->second.end() ? std::nullopt : std::optional(entry->second);
    }
};

bool IsTrulyAbsent(const Path& file)
{
    struct stat info;
    return stat(file.SystemName().c_str(), &info) != 0 && errno == ENOENT;
}

/// unlink() does not check the permissions of the file itself.
bool DeleteIfWritable(const Path& file)
{
    const String name = file.SystemName();
    return (euidaccess(name.c_str(), W_OK) == 0 && unlink(name.c_str()) == 0) || errno == ENOENT;
}

}

OptionsFile::OptionsFile(bool locked) : IniFile(locked) {}

OptionsFile::OptionsFile(const Path& path, bool locked, int permissions) : OptionsFile(locked)
{
    SetPermissions(permissions);
    SetName(path);
}

OptionsFile::OptionsFile(const OptionsFile& other)
    : IniFile(other),
      m_Layers(other.m_Layers),
      m_Pauses(other.m_Pauses.load())
{
}

OptionsFile& OptionsFile::operator=(const OptionsFile& other)
{
    IniFile::operator=(other);
    m_Layers = other.m_Layers;
    m_Pauses = other.m_Pauses.load();
    return *this;
}

OptionsFile::~OptionsFile() = default;

bool OptionsFile::SetName(const Path& path)
{
    SetFilename(path.Leaf(), k_Rewrite);
    return ReadIn();
}

bool OptionsFile::ReadIn()
{
    _CallEntry here;
    WriteLock lock(*this);
    SetNotify silent(this, false);
    const bool isWritten = TopLayerText() == m_Layers.written;

    const Path leaf = Filename().Leaf();
    const list<Path> folders = GetAltPaths();
    bool found = false;
    m_Layers.lower.clear();
    m_Layers.unread = true;
    for (auto folder = folders.rbegin(); folder != folders.rend(); ++folder) {
        const bool isTopLayer = std::next(folder) == folders.rend();
        // A file cannot inherit from itself: everything in it would seem to be inherited.
        if (!isTopLayer && *folder == folders.front())
            continue;
        SetFilename(*folder / leaf, k_Rewrite);
        const OptionsLayer layer(Filename(), isTopLayer);
        found |= layer.IsLoaded();
        m_Layers.unread = !layer.IsLoaded() && !layer.IsAbsent();

        for (const auto& [section, keys] : layer.AllSections()) {
            CopySection(layer, section);
            const String& name = AllSections().find(section)->first;
            for (const auto& [key, value] : keys) {
                if (isTopLayer)
                    m_Layers.topKeys[name].insert(key);
                else
                    m_Layers.lower[name].insert_or_assign(key, value);
            }
        }
    }
    ResetCurrentSection();
    if (isWritten)
        m_Layers.written = TopLayerText();
    return found;
}

bool OptionsFile::IsInherited(const String& section, const String& key, const String& value) const
{
    const auto keys = m_Layers.lower.find(section);
    if (keys == m_Layers.lower.end())
        return false;
    const auto inherited = keys->second.find(key);
    return inherited != keys->second.end() && inherited->second == value;
}

/// Returns the contents for the top layer's file: its values that differ from the lower layers.
String OptionsFile::TopLayerText() const
{
    String text;
    for (const auto& [name, keys] : m_Layers.topKeys) {
        const auto section = AllSections().find(name);
        if (section == AllSections().end())
            continue;
        String lines;
        for (const String& key : keys) {
            const auto entry = section->second.find(key);
            if (entry != section->second.end() && !IsInherited(name, entry->first, entry->second))
                PutKey(lines, entry->first, entry->second);
        }
        if (!lines.Empty()) {
            PutSection(text, section->first);
            text += lines + k_NL;
        }
    }
    return text;
}

/// Returns `text` with the changes that other programs have made to the file. A value that was
/// changed here as well stays as it is here.
String OptionsFile::KeepOthersChanges(const String& text) const
{
    OptionsText stored;
    stored.ExceptionLevel(LogLevel::Excessive);
    try {
        stored.Load(Filename());
    } catch (const Exception&) {
        return text; // usually there is no file yet
    }
    const OptionsText before(m_Layers.written);
    if (stored.AllSections().empty() || stored.AllSections() == before.AllSections())
        return text;

    const OptionsText own(text);
    OptionsText merged(text);
    const auto merge = [&](const String& section, const String& key) {
        const auto value = stored.Find(section, key);
        const auto shared = before.Find(section, key);
        if (value == shared || own.Find(section, key) != shared)
            return;
        if (!value)
            merged.ClearKey(section, key);
        else if (!IsInherited(section, key, *value))
            merged.SetValue(section, key, *value);
    };
    const auto mergeAll = [&merge](const Sections& sections) {
        for (const auto& [section, keys] : sections) {
            for (const auto& [key, value] : keys)
                merge(section, key);
        }
    };
    mergeAll(stored.AllSections());
    mergeAll(before.AllSections()); // what others have removed
    return merged.AllSections() == own.AllSections() ? text : merged.FileText();
}

bool OptionsFile::WriteOut()
{
    ReadLock lock(*this);
    std::lock_guard writing(m_Writing);
    return Write(TopLayerText());
}

void OptionsFile::WriteChanges()
{
    ReadLock lock(*this);
    std::lock_guard writing(m_Writing);
    const String text = TopLayerText();
    if (text != m_Layers.written)
        Write(text);
}

bool OptionsFile::Write(const String& text)
{
    _CallEntry here;

    if (Filename().Empty())
        return true;
    if (m_Layers.unread && !IsTrulyAbsent(Filename())) {
        LogWarning("Options are not saved, because this file could not be read: " + Filename());
        return false;
    }

    const String contents = KeepOthersChanges(text);
    if (contents.Empty()) {
        if (!DeleteIfWritable(Filename())) {
            LogWarning("Options could not be deleted: " + Filename());
            return false;
        }
    } else {
        try {
            ReplaceFile(
                Filename(), [&](OutFile& out) { out.Write(contents.c_str(), contents.Length()); },
                /*binaryString=*/false, m_Layers.permissions);
        } catch (const Exception&) {
            return false;
        }
        LogInfo("OptionsFile Saved: " + Filename());
    }
    m_Layers.written = text;
    m_Layers.unread = false;
    return true;
}

IniFile::Sections OptionsFile::LowerLayers() const
{
    ReadLock lock(*this);
    return m_Layers.lower;
}

void OptionsFile::SetPermissions(int mode)
{
    m_Layers.permissions = mode;
}

void OptionsFile::StopAutoWriting()
{
    ++m_Pauses;
}

void OptionsFile::StartAutoWriting()
{
    if (--m_Pauses == 0)
        WriteChanges();
}

void OptionsFile::ChangingKey(const String& section, const String& key, bool removed)
{
    if (removed)
        m_Layers.topKeys[section].erase(key);
    else
        m_Layers.topKeys[section].insert(key);
    if (m_Pauses == 0)
        WriteChanges();
}

void OptionsFile::RaiseException(const String& method, int error, const String& message,
                                 int osError) const
{
    FileException::Throw(Filename().Leaf(), "OptionsFile", method, error, message, ExceptionLevel(),
                         osError);
}

}
