#pragma once

#include <functional>

#include <zelk/file.h>
#include <zelk/instream.h>
#include <zelk/outstream.h>

namespace zelk {

/// Reads a file.
class InFile : public InStream {
public:
    /// Opens the file; an empty path leaves the stream closed. With `useAltFolders` a missing file
    /// is looked for in the program's folders.
    explicit InFile(const Path& file = Path(), bool useAltFolders = false, int bufferSize = -1,
                    bool binaryString = false);
    ~InFile() override;

    void SetFilename(const Path& file, bool useAltFolders = false, bool open = true);
    /// Reads from an open descriptor, and closes it later.
    void SetToFile(int descriptor);

    int64 Size() const { return m_File.Size(); }
    const Path& Filename() const { return m_File.Filename(); }

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

private:
    File m_File;
};

/// Writes a file. The destructor closes it, with what is still buffered.
class OutFile : public OutStream {
public:
    /// Opens the file with `mode` and File::k_Write; an empty path leaves the stream closed.
    explicit OutFile(const Path& file = Path(), int mode = File::k_Rewrite,
                     bool binaryString = true, bool flushAtEOL = false, int bufferSize = -1);
    ~OutFile() override;

    void SetFilename(const Path& file, int mode = File::k_Rewrite, bool open = true);
    /// Writes to an open descriptor, and closes it later. The name is for logs.
    void SetToFile(int descriptor, const Path& name = Path());
    const Path& Filename() const { return m_File.Filename(); }

    /// Flushes, and waits until the disk has it.
    void Sync();

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

private:
    File m_File;
};

/// Writes a whole file so that it is always either as it was or as it is to be, whatever happens:
/// what `write` puts out goes to a new file beside it, which is synced and renamed over it. The file
/// keeps its rights. What `write` or the disk throws leaves the old file as it was.
void ReplaceFile(const Path& file, const std::function<void(OutFile&)>& write,
                 bool binaryString = false, int permissions = 0);

}
