#pragma once

#include <functional>

#include <zelk/file.h>
#include <zelk/instream.h>
#include <zelk/outstream.h>

namespace zelk {

/// A buffered stream that reads a file.
///
/// Not thread-safe.
class InFile : public InStream {
public:
    /// Opens the file unless the path is empty. With `useAltFolders`, searches File::GetAltPaths()
    /// for a missing file.
    explicit InFile(const Path& file = Path(), bool useAltFolders = false, int bufferSize = -1,
                    bool binaryString = false);
    ~InFile() override;

    void SetFilename(const Path& file, bool useAltFolders = false, bool open = true);
    /// Takes ownership of an open descriptor.
    void SetToFile(int descriptor);

    int64 Size() const { return m_File.Size(); }
    const Path& Filename() const { return m_File.Filename(); }

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

private:
    File m_File;
};

/// A buffered stream that writes a file.
///
/// Close and the destructor flush the buffer but only log a write error. For data that matters, use
/// ReplaceFile or call Flush or Sync first.
///
/// Not thread-safe.
class OutFile : public OutStream {
public:
    /// Opens the file with `mode | File::k_Write`, unless the path is empty.
    explicit OutFile(const Path& file = Path(), int mode = File::k_Rewrite,
                     bool binaryString = true, bool flushAtEOL = false, int bufferSize = -1);
    ~OutFile() override;

    void SetFilename(const Path& file, int mode = File::k_Rewrite, bool open = true);
    /// Takes ownership of an open descriptor. The name is used only in messages.
    void SetToFile(int descriptor, const Path& name = Path());
    const Path& Filename() const { return m_File.Filename(); }

    /// Flushes the buffer and blocks until the data is on disk.
    void Sync();

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

private:
    File m_File;
};

/// Replaces a file atomically: `write` fills a temporary file in the same directory, which is then
/// synced and renamed. After a crash the file has either its old or its new contents.
///
/// If `permissions` is not 0, the temporary file has that mode from its creation. Otherwise an
/// existing file keeps its mode.
///
/// Throws, and leaves the old file in place, if `write` throws or any write to the stream fails.
/// Also throws if the directory cannot be synced after the rename.
void ReplaceFile(const Path& file, const std::function<void(OutFile&)>& write,
                 bool binaryString = false, int permissions = 0);

}
