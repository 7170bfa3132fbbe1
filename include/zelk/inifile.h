#pragma once

#include <atomic>
#include <memory>

#include <zelk/binary.h>
#include <zelk/file.h>
#include <zelk/lock.h>
#include <zelk/time.h>
#include <zelk/uid.h>

namespace zelk {

/// The types other than String that an ini file can store.
template <class T>
concept IniValue = StoredNumber<T> || std::same_as<T, UID> || std::same_as<T, Time>;

/// A settings file with sections of key-value pairs, loaded and saved as a whole.
///
/// Section and key names are case-insensitive. Keys before the first section header belong to the
/// section with the empty name.
///
/// Thread-safe if constructed with `locked`, except for copying and for changing the file name.
/// Each thread has its own current section and key, so several threads can iterate at once.
class IniFile : public File {
public:
    using Keys = map<String, String, String::ciless>;
    using Sections = map<String, Keys, String::ciless>;

    explicit IniFile(bool locked = false);
    /// Loads the file.
    explicit IniFile(const Path& path, bool altFolders = false, bool locked = false);
    explicit IniFile(const char* path, bool altFolders = false, bool locked = false)
        : IniFile(Path(path), altFolders, locked) // a literal would otherwise convert to bool
    {
    }
    IniFile(const IniFile& other, bool locked = false);
    IniFile& operator=(const IniFile& other);
    ~IniFile() override;

    /// Merges the file's contents into this object.
    void Load(bool altFolders = false, bool notify = true);
    void Load(const Path& path, bool altFolders = false, bool notify = true);
    void Load(const char* path, bool altFolders = false, bool notify = true)
    {
        Load(Path(path), altFolders, notify); // a literal would otherwise convert to bool
    }
    /// Replaces the file atomically. See ReplaceFile for `permissions`.
    void Save(int permissions = 0);
    void Save(const Path& path, int permissions = 0);
    /// Replaces all sections with those of `other`. The caller must hold both locks.
    void CopyData(const IniFile& other);
    void CopySection(const IniFile& other, const String& name);
    /// Grows with every change to a key, so that readers can cache what they have parsed. Takes no
    /// lock.
    uint64 ChangeCount() const { return m_ChangeCount; }

    // Sections

    unsigned int SectionCount() const;
    bool HasSection(const String& name) const;
    /// Returns a copy of the section's keys; none if it does not exist.
    Keys GetSection(const String& name) const;
    /// Makes the section current, and creates it if necessary.
    void InsertSection(const String& name);
    /// If the section does not exist, returns false and leaves no section current.
    bool SetSection(const String& name);
    /// Moves to the next section, or to the first if none is current. Returns false after the last;
    /// the following call starts over.
    bool SetNextSection();
    void ResetCurrentSection();
    String GetCurrentSection() const;
    void ClearAll();
    void ClearSection(const String& name);
    void ClearSection();

    // Keys. Overloads without a section use the current one.

    unsigned int KeyCount() const;
    unsigned int KeyCount(const String& section) const;
    bool HasKey(const String& key) const;
    bool HasKey(const String& section, const String& key) const;
    void ResetCurrentKey();
    /// Returns false after the last key; the following call starts over.
    bool GetNextValue(String& key, String& value);
    bool ClearKey(const String& key);
    bool ClearKey(const String& section, const String& key);

    // Values of the current section. For a missing key, GetValue returns false and leaves `value`
    // unchanged.

    void SetValue(const String& key, const String& value);
    template <IniValue T>
    void SetValue(const String& key, const T& value)
    {
        if constexpr (std::same_as<T, bool>)
            SetValue(key, String(value ? k_Yes : k_No));
        else
            SetValue(key, ToText(value));
    }
    bool GetValue(const String& key, String& value) const;
    template <IniValue T>
    bool GetValue(const String& key, T& value) const
    {
        String text;
        if (!GetValue(key, text))
            return false;
        if (!FromText(text, value))
            value = T();
        return true;
    }
    /// Returns an empty string for a missing key. Throws an Exception if no section is current.
    String Value(const String& key) const;
    String operator[](const String& key) const { return Value(key); }
    String operator[](const char* key) const { return Value(key); }

    // Values of a named section, which becomes the current one

    void SetValue(const String& section, const String& key, const String& value);
    template <IniValue T>
    void SetValue(const String& section, const String& key, const T& value)
    {
        SetValue(section, key, ToText(value));
    }
    String GetValue(const String& section, const String& key, const String& def);
    template <IniValue T>
    T GetValue(const String& section, const String& key, const T& def)
    {
        String text;
        T value;
        return FindValue(section, key, text) && FromText(text, value) ? value : def;
    }

    // Scope guards

    /// These hold the file's lock across several calls. Modifying the file while holding only a
    /// ReadLock deadlocks.
    class ReadLock : public RWLock::ReadHold {
    public:
        [[nodiscard]] explicit ReadLock(const IniFile& file) : RWLock::ReadHold(file.m_Lock.get())
        {
        }
        [[nodiscard]] explicit ReadLock(const IniFile* file)
            : RWLock::ReadHold(file ? file->m_Lock.get() : nullptr)
        {
        }
    };
    class WriteLock : public RWLock::WriteHold {
    public:
        [[nodiscard]] explicit WriteLock(const IniFile& file) : RWLock::WriteHold(file.m_Lock.get())
        {
        }
        [[nodiscard]] explicit WriteLock(const IniFile* file)
            : RWLock::WriteHold(file ? file->m_Lock.get() : nullptr)
        {
        }
    };

    /// Enables or disables calls of ChangingKey, for all threads, until the end of the scope.
    class SetNotify {
    public:
        [[nodiscard]] SetNotify(IniFile* file, bool notify);
        ~SetNotify();
        SetNotify(const SetNotify&) = delete;
        SetNotify& operator=(const SetNotify&) = delete;

    private:
        IniFile* m_File;
        bool m_Before;
    };

protected:
    /// Called after a key was set or removed, with the write lock held.
    virtual void ChangingKey(const String& section, const String& key, bool removed);
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

    const Sections& AllSections() const { return m_Sections; }
    /// Merges the contents of a file into this object.
    void Parse(std::string_view text);
    /// Returns the contents that Save writes.
    String FileText() const;
    // These append a section header or a key in file syntax.
    static void PutSection(String& out, const String& name);
    static void PutKey(String& out, const String& key, const String& value);

private:
    class Cursors;

    Keys::value_type& Store(Sections::value_type& section, const String& key, String value);
    bool FindValue(const String& section, const String& key, String& value);

    // Conversions for each value type. FromText returns false if the string is malformed.

    template <StoredNumber T>
    static String ToText(T value);
    static String ToText(const UID& value);
    static String ToText(const Time& value);
    template <StoredNumber T>
    static bool FromText(const String& text, T& value);
    static bool FromText(const String& text, UID& value);
    static bool FromText(const String& text, Time& value);

    Sections m_Sections;
    std::atomic<uint64> m_ChangeCount = 0;
    bool m_Notify = true;
    std::unique_ptr<RWLock> m_Lock;
    std::unique_ptr<Cursors> m_Cursors;
};

template <StoredNumber T>
String IniFile::ToText(T value)
{
    String text;
    if constexpr (std::floating_point<T>)
        text = value;
    else if constexpr (std::unsigned_integral<T>)
        text.AppendUnsigned(value);
    else
        text.AppendSigned(value);
    return text;
}

template <StoredNumber T>
bool IniFile::FromText(const String& text, T& value)
{
    if constexpr (std::same_as<T, bool>)
        value = text.Bool();
    else if constexpr (std::floating_point<T>)
        value = static_cast<T>(text.Float64());
    else if constexpr (std::same_as<T, int64>)
        value = text.Int64();
    else if constexpr (std::same_as<T, uint64>)
        value = text.Uint64();
    else if constexpr (std::unsigned_integral<T>)
        value = static_cast<T>(text.Uint());
    else
        value = static_cast<T>(text.Int());
    return true;
}

}
