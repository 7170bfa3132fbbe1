#pragma once

#include <memory>

#include <zelk/binary.h>
#include <zelk/file.h>
#include <zelk/lock.h>
#include <zelk/time.h>
#include <zelk/uid.h>

namespace zelk {

/// What an ini file holds besides text.
template <class T>
concept IniValue = StoredNumber<T> || std::same_as<T, UID> || std::same_as<T, Time>;

/// A settings file: sections of named values, read and written as a whole.
///
/// Names compare without regard to case. Every thread has a current section and key of its own, so
/// several may walk a file at once. Keys before the first section header belong to the section with
/// the empty name.
class IniFile : public File {
public:
    using Keys = map<String, String, String::ciless>;
    using Sections = map<String, Keys, String::ciless>;

    /// With `locked` threads may share the file.
    explicit IniFile(bool locked = false);
    /// Loads the file.
    explicit IniFile(const Path& path, bool altFolders = false, bool locked = false);
    explicit IniFile(const char* path, bool altFolders = false, bool locked = false)
        : IniFile(Path(path), altFolders, locked) // a literal would rather be a bool
    {
    }
    IniFile(const IniFile& other, bool locked = false);
    IniFile& operator=(const IniFile& other);
    ~IniFile() override;

    /// Adds what the file holds to what is here.
    void Load(bool altFolders = false, bool notify = true);
    void Load(const Path& path, bool altFolders = false, bool notify = true);
    void Load(const char* path, bool altFolders = false, bool notify = true)
    {
        Load(Path(path), altFolders, notify); // a literal would rather be a bool
    }
    /// The file is always either as it was or whole.
    void Save(int permissions = 0);
    void Save(const Path& path, int permissions = 0);
    /// Takes over the other file's sections. The caller holds the locks.
    void CopyData(const IniFile& other);
    void CopySection(const IniFile& other, const String& name);

    // Sections

    unsigned int SectionCount() const;
    bool HasSection(const String& name) const;
    /// Adds the section when it is missing, and makes it the current one.
    void InsertSection(const String& name);
    /// False, and no current section, when it is missing.
    bool SetSection(const String& name);
    /// The first when there is no current one. False after the last; the next call begins anew.
    bool SetNextSection();
    void ResetCurrentSection();
    String GetCurrentSection() const;
    void ClearAll();
    void ClearSection(const String& name);
    void ClearSection();

    // Keys, of the current section where none is named

    unsigned int KeyCount() const;
    unsigned int KeyCount(const String& section) const;
    bool HasKey(const String& key) const;
    bool HasKey(const String& section, const String& key) const;
    void ResetCurrentKey();
    /// False after the last key; the next call begins anew.
    bool GetNextValue(String& key, String& value);
    bool ClearKey(const String& key);
    bool ClearKey(const String& section, const String& key);

    // Values of the current section. A missing one leaves `value` as it was and returns false.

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
    /// The empty text for a missing key; throws an Exception without a current section.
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

    // Scopes

    /// Holds the file's lock over several calls. A thread that only reads must not change anything.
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

    /// Decides for a while whether changes reach ChangingKey, whichever thread makes them.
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
    /// A key was stored or removed. The write lock is held.
    virtual void ChangingKey(const String& section, const String& key, bool removed);
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

    const Sections& AllSections() const { return m_Sections; }
    /// What Save writes.
    String FileText() const;
    // These append the lines of the file.
    static void PutSection(String& out, const String& name);
    static void PutKey(String& out, const String& key, const String& value);

private:
    class Cursors;

    void Parse(std::string_view text);
    Keys::value_type& Store(Sections::value_type& section, const String& key, String value);
    bool FindValue(const String& section, const String& key, String& value);

    // One pair for each type of value. FromText is false for a text that has no such value.

    template <StoredNumber T>
    static String ToText(T value);
    static String ToText(const UID& value);
    static String ToText(const Time& value);
    template <StoredNumber T>
    static bool FromText(const String& text, T& value);
    static bool FromText(const String& text, UID& value);
    static bool FromText(const String& text, Time& value);

    Sections m_Sections;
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
