#pragma once

#include <zelk/autohandle.h>
#include <zelk/path.h>

namespace zelk {

/// The file behind a Log. Write errors are not thrown, because throwing would log. Not thread-safe.
///
/// All users can write to new files, so that programs of several users can share a log.
class LogFile {
public:
    /// Empty when there is no file.
    const Path& Name() const { return m_Name; }

    /// Switches to the file `name` and writes `beginning`. An existing file is renamed to its
    /// "_old" copy, unless it is not the current file and another LogFile, in any process, has it
    /// open. A file that cannot be renamed is continued, or copied and emptied if it is the current
    /// one. Returns false, with errno set, and keeps the current file on failure.
    bool Begin(const Path& name, std::string_view beginning);
    void Append(std::string_view lines);
    void End();

    /// Creates the file's directory, writable by all users. Throws a FileException.
    static void MakeFolder(const Path& file);
    /// Returns false, with errno set, if the file still exists.
    static bool Remove(const Path& name);
    /// Returns "History_old.log" for "History.log".
    static Path OldCopy(const Path& name);

    // These open, write and close a file. They return false, with errno set, on failure.

    /// Overwrites the file, converting line endings to CR LF.
    static bool Replace(const Path& name, String text);
    static bool Add(const Path& name, std::string_view text);

private:
    /// Returns false if the open file has been renamed or deleted.
    bool IsInPlace() const;
    void Reopen();

    Path m_Name;
    String m_SystemName;
    _AutoHandle m_File;
};

}
