#pragma once

#include <atomic>
#include <mutex>

#include <zelk/inifile.h>

namespace zelk {

/// A program's options: an ini file in layers that writes itself.
///
/// The same file name is read from every alternative folder, the first folder's values winning.
/// Only the first folder's file is written, as soon as a value changes, and it holds only what
/// differs from the other layers.
class OptionsFile : public IniFile {
public:
    explicit OptionsFile(bool locked = true);
    explicit OptionsFile(const Path& path, bool locked = true, int permissions = 0);
    explicit OptionsFile(const char* path, bool locked = true, int permissions = 0)
        : OptionsFile(Path(path), locked, permissions) // a literal would rather be a bool
    {
    }
    OptionsFile(const OptionsFile& other);
    OptionsFile& operator=(const OptionsFile& other);
    ~OptionsFile() override;

    /// Keeps the file's name without its folder and reads the layers.
    bool SetName(const Path& path);
    /// True when at least one layer could be read.
    bool ReadIn();
    /// False when the file couldn't be written, or couldn't be read before: it is left alone then.
    bool WriteOut();

    /// The rights that the file gets; 0 leaves them.
    void SetPermissions(int mode);

    void StopAutoWriting();
    /// Writes what changed when the last stop ends.
    void StartAutoWriting();

    /// Holds the writing back: for setting several values.
    class PauseAutoWrite {
    public:
        [[nodiscard]] explicit PauseAutoWrite(OptionsFile& file) : PauseAutoWrite(&file) {}
        [[nodiscard]] explicit PauseAutoWrite(OptionsFile* file) : m_File(file)
        {
            m_File->StopAutoWriting();
        }
        ~PauseAutoWrite() { m_File->StartAutoWriting(); }
        PauseAutoWrite(const PauseAutoWrite&) = delete;
        PauseAutoWrite& operator=(const PauseAutoWrite&) = delete;

    private:
        OptionsFile* m_File;
    };

protected:
    void ChangingKey(const String& section, const String& key, bool removed) override;
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

private:
    struct Layers {
        Sections others; // what the folders below the first give
        map<String, set<String>> own; // the keys that were set here, in each spelling
        String written; // what the file holds
        bool unread = true; // there may be a file that we don't know
        int permissions = 0;
    };

    String OwnText() const;
    void WriteChanges();
    bool Write(const String& text);

    Layers m_Layers;
    std::atomic<int> m_Pauses = 0;
    /// Writing only reads the options: others may read them, too, but not write at the same time.
    std::mutex m_Writing;
};

}
