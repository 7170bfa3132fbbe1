#pragma once

#include <atomic>
#include <mutex>

#include <zelk/inifile.h>

namespace zelk {

/// A program's options: a layered ini file that saves itself whenever a value changes.
///
/// A file of the same name is read from each directory in File::GetAltPaths(), and earlier
/// directories take precedence. Only the file in the first directory is written. It holds only the
/// values that differ from the lower layers.
///
/// Several programs can use the same file. What others have stored since it was read is not seen
/// before the next ReadIn, but writing keeps it.
///
/// Thread-safe like IniFile if `locked` is true.
class OptionsFile : public IniFile {
public:
    explicit OptionsFile(bool locked = true);
    explicit OptionsFile(const Path& path, bool locked = true, int permissions = 0);
    explicit OptionsFile(const char* path, bool locked = true, int permissions = 0)
        : OptionsFile(Path(path), locked, permissions) // a literal would otherwise convert to bool
    {
    }
    OptionsFile(const OptionsFile& other);
    OptionsFile& operator=(const OptionsFile& other);
    ~OptionsFile() override;

    /// Sets the file name, ignoring the directory part of `path`, and calls ReadIn.
    bool SetName(const Path& path);
    /// Returns true if at least one layer was read.
    bool ReadIn();
    /// Returns false if the file cannot be written. Also returns false, without overwriting it, if
    /// the file exists but could not be read.
    bool WriteOut();

    /// Returns the merged values of all layers except the one that is written.
    Sections LowerLayers() const;

    /// Sets the permission mode for later writes. 0 keeps the file's current mode.
    void SetPermissions(int mode);

    void StopAutoWriting();
    /// Writes pending changes once every StopAutoWriting call has been matched.
    void StartAutoWriting();

    /// Defers writing until the end of the scope, so that several changes are saved together.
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
        Sections lower; // the merged values of the lower layers
        map<String, set<String>> topKeys; // the top layer's keys, in every spelling used
        String written; // this program's values when the top layer's file was last read or written
        bool unread = true; // that file may exist but has not been read
        int permissions = 0;
    };

    bool IsInherited(const String& section, const String& key, const String& value) const;
    String TopLayerText() const;
    String KeepOthersChanges(const String& text) const;
    void WriteChanges();
    bool Write(const String& text);

    Layers m_Layers;
    std::atomic<int> m_Pauses = 0;
    /// Serializes writes to disk, which hold only the read lock. Acquired after that lock.
    std::mutex m_Writing;
};

}
