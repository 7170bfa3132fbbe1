#pragma once

#include <memory>

#include <zelk/path.h>
#include <zelk/stream.h>

namespace zelk {

class Time;

/// Thrown when a file operation fails. Carries the name of the file.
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

/// A transport for a file on disk, and static operations on files and directories.
///
/// A File object is not thread-safe. The static functions are, except for Startup and SetAltPaths,
/// which must be called before other threads use files.
class File : public Stream::Transport {
public:
    /// Flags for opening a file, combined with `|`.
    enum Mode {
        k_Read = 1,
        k_Write = 2,
        k_Create = 4,
        k_Exclusive = 8, // creates the file and fails if it exists
        k_Truncate = 16,
        k_Append = 32,
        k_AltFolders = 64, // if the file is missing, search GetAltPaths()
        k_InPlace = 128, // with k_Create: open the file found there instead of copying it
        k_Rewrite = k_Write | k_Create | k_Truncate
    };

    File() = default;
    explicit File(const Path& name, int mode = k_Read);
    File(int descriptor, int mode);
    /// Copies the name and the mode. The copy is not open.
    File(const File& other);
    File& operator=(const File& other);
    ~File() override;

    /// Adds k_Read if `mode` has neither k_Read nor k_Write.
    void SetMode(int mode);
    void SetFilename(const Path& name, int mode, bool open = false);
    /// Takes ownership of an open descriptor. The name is used only in messages.
    void SetToFile(int descriptor, int mode, const Path& name = Path());
    const Path& Filename() const { return m_Name; }
    bool OpenForRead() const { return m_Mode & k_Read; }
    bool OpenForWrite() const { return m_Mode & k_Write; }
    /// Returns -1 if the file is not open.
    int Descriptor() const { return m_Descriptor; }

    String GetName() const override { return m_Name; }
    void BeginUsing() override;
    void CeaseUsing() override;
    /// With FromEnd the offset is added to the size, so it is normally negative.
    int64 Seek(int64 offset, Stream::SeekMode mode) override;
    int Read(unsigned char* buffer, int count) override;
    int Write(const unsigned char* buffer, int count) override;
    bool Poll(Timeout) const override { return true; }
    bool Accept(Stream::Transport*) override { return false; }
    bool IsUsable() const override { return m_Descriptor >= 0; }
    int64 Size() const override;
    /// Blocks until the kernel has written the file to disk.
    void Sync();
    /// Cuts the open file to `size` bytes. Does not move the position.
    void Truncate(int64 size);

    // Operations on paths

    static bool Exists(const Path& path);
    static bool IsDirectory(const Path& path, bool throwOnError = false);
    /// True for the link itself, even if its target is missing.
    static bool IsSymbolicLink(const Path& path);
    /// Makes files visible that other machines have created in the directory. An NFS client remembers
    /// for up to a minute that a name was missing, unless the directory is opened.
    static void RefreshDirectory(const Path& directory);
    /// True if both paths exist and lead to one file, also through symbolic or hard links.
    static bool IsSameFile(const Path& first, const Path& second);
    static bool IsDotOrDotDot(const Path& path);
    /// Returns -1 on failure.
    static int64 Size(const Path& path);
    /// Creates a symbolic link. Returns false on failure, but not if `link` already leads to `target`.
    static bool CreateLink(const Path& link, const Path& target);
    /// Deletes a file, or a directory recursively. Removes symbolic links, not their targets.
    static bool Delete(const Path& path, bool throwOnError = false);
    /// Returns false if the directory is missing or not empty, which is decided atomically. Throws a
    /// FileException on any other failure.
    static bool RemoveEmptyDirectory(const Path& path);
    /// Throws a FileException on failure, including when `to` exists.
    static void Move(const Path& from, const Path& to);
    /// Like Move, but atomically replaces a file that exists at `to`.
    static void MoveReplacing(const Path& from, const Path& to);
    /// Copies a file and its modification time. `to` may be a directory. Throws a FileException on
    /// failure.
    static void Copy(const Path& from, const Path& to, bool failIfExists = false);
    /// Sets the modification time. 0 makes the file older than any other. Ignores failures.
    static void SetModified(const Path& path, const Time& time);
    /// `folder` defaults to GetTempDir() and `prefix` to the program's name.
    static Path CreateTempDir(const Path& folder = Path(), const String& prefix = String::Null);
    /// The new file is open for writing.
    static std::unique_ptr<File> CreateTempFile(const Path& folder = Path(),
                                                const String& prefix = String::Null);

    // The program's directories

    static Path s_AppDir;
    static Path s_MachineDir;
    static Path s_UserDir;
    /// The directories that k_AltFolders searches, in order.
    static list<Path> s_AltPaths;

    /// The first call locates and creates the program's directories. Every call stores the
    /// program's name in `appName` and must be paired with Cleanup.
    static bool Startup(const String& argv0, String& appName);
    static void Cleanup();
    static bool Initialized();

    static const Path& GetAppDir() { return s_AppDir; }
    /// These two throw an Exception before Startup.
    static const Path& GetMachineDir();
    static const Path& GetUserDir();
    /// Returns the user's private temporary directory, with a trailing separator. Creates it if
    /// necessary.
    static Path GetTempDir();
    static list<Path> GetAltPaths() { return s_AltPaths; }
    static void SetAltPaths(const list<Path>& paths) { s_AltPaths = paths; }

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

private:
    /// Returns false if the file does not exist or, with k_Exclusive, if it does.
    bool TryOpen(const Path& name, int mode);
    bool OpenAlternative();

    Path m_Name;
    int m_Descriptor = -1;
    int m_Mode = 0;
};

}
