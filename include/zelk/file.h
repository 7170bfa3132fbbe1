#pragma once

#include <memory>

#include <zelk/path.h>
#include <zelk/stream.h>

namespace zelk {

/// What files throw: also tells which file.
class FileException : public TransportException {
public:
    FileException(const Path& file, const String& module, const String& method, int error,
                  const String& message, LogLevel level = LogLevel::Error, int osError = 0);
    [[noreturn]] static void Throw(const Path& file, const String& module, const String& method,
                                   int error, const String& message,
                                   LogLevel level = LogLevel::Error, int osError = 0);

    const Path& Filename() const { return m_File; }

    String DisplayAsString() const override;
    String DisplayAsHtml() const override;

private:
    Path m_File;
};

/// A file of the system as a transport, and the operations on files by name.
class File : public Stream::Transport {
public:
    /// How a file is opened: a sum of these.
    enum Mode {
        k_Read = 1,
        k_Write = 2,
        k_Create = 4,
        k_Exclusive = 8, // must not exist yet
        k_Truncate = 16,
        k_Append = 32,
        k_AltFolders = 64, // when missing, look in the alternative folders
        k_InPlace = 128, // with k_Create: use such a copy where it lies
        k_Rewrite = k_Write | k_Create | k_Truncate
    };

    File() = default;
    explicit File(const Path& name, int mode = k_Read);
    File(int descriptor, int mode);
    /// Copies name and mode; the copy is closed.
    File(const File& other);
    File& operator=(const File& other);
    ~File() override;

    /// Without k_Read and k_Write a file is read.
    void SetMode(int mode);
    void SetFilename(const Path& name, int mode, bool open = false);
    /// Takes over an open descriptor. The name is for logs.
    void SetToFile(int descriptor, int mode, const Path& name = Path());
    const Path& Filename() const { return m_Name; }
    bool OpenForRead() const { return m_Mode & k_Read; }
    bool OpenForWrite() const { return m_Mode & k_Write; }
    /// The system's descriptor, -1 while closed.
    int Descriptor() const { return m_Descriptor; }

    String GetName() const override { return m_Name; }
    void BeginUsing() override;
    void CeaseUsing() override;
    /// From the end the offset is added, so a negative one lies inside the file.
    int64 Seek(int64 offset, Stream::SeekMode mode) override;
    int Read(unsigned char* buffer, int count) override;
    int Write(const unsigned char* buffer, int count) override;
    bool Poll(Timeout) const override { return true; }
    bool Accept(Stream::Transport*) override { return false; }
    bool IsUsable() const override { return m_Descriptor >= 0; }
    int64 Size() const override;
    /// Writes what the system still holds to the disk.
    void Sync();

    // Files by name

    static bool Exists(const Path& path);
    static bool IsDirectory(const Path& path, bool throwOnError = false);
    static bool IsDotOrDotDot(const Path& path);
    /// -1 when it can't be had.
    static int64 Size(const Path& path);
    /// Deletes a file, or a folder with all that it holds; of a link only the link.
    static bool Delete(const Path& path, bool throwOnError = false);
    /// Never replaces anything. Throws a FileException.
    static void Move(const Path& from, const Path& to);
    /// Copies a file, with its time, to a file or into a folder. Throws a FileException.
    static void Copy(const Path& from, const Path& to, bool failIfExists = false);
    /// An empty folder means the program's temporary folder, an empty prefix the program's name.
    static Path CreateTempDir(const Path& folder = Path(), const String& prefix = String::Null);
    /// The new file is open for writing.
    static std::unique_ptr<File> CreateTempFile(const Path& folder = Path(),
                                                const String& prefix = String::Null);

    // The program's folders

    static Path s_AppDir;
    static Path s_MachineDir;
    static Path s_UserDir;
    /// Where files are looked for, in this order.
    static list<Path> s_AltPaths;

    /// Finds and creates the program's folders, once in a process; each call wants a Cleanup.
    /// `appName` receives the program's name.
    static bool Startup(const String& argv0, String& appName);
    static void Cleanup();
    static bool Initialized();

    static const Path& GetAppDir() { return s_AppDir; }
    /// These throw an Exception when there is no such folder.
    static const Path& GetMachineDir();
    static const Path& GetUserDir();
    /// The user's own, made when it is missing; with a separator at its end.
    static Path GetTempDir();
    static list<Path> GetAltPaths() { return s_AltPaths; }
    static void SetAltPaths(const list<Path>& paths) { s_AltPaths = paths; }

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

private:
    /// False when there is no such file, or with k_Exclusive when there is one.
    bool TryOpen(const Path& name, int mode);
    bool OpenAlternative();

    Path m_Name;
    int m_Descriptor = -1;
    int m_Mode = 0;
};

}
