#pragma once

#include <zelk/autohandle.h>
#include <zelk/path.h>

namespace zelk {

/// The file that a log writes to. It never throws what fails: that would be logged.
class LogFile {
public:
    /// Empty when there is no file.
    const Path& Name() const { return m_Name; }

    /// Switches to the file `name` and writes `beginning`. An existing file is renamed to its
    /// "_old" copy, unless it is not the current file and another LogFile, in any process, has it
    /// open. Returns false, with errno set, and keeps the current file on failure.
    bool Begin(const Path& name, std::string_view beginning);
    void Append(std::string_view lines);
    void End();

    /// Makes the folder for a file, which all users may share. Throws a FileException.
    static void MakeFolder(const Path& file);
    /// False, with the system's error, when the file is still there.
    static bool Remove(const Path& name);
    /// "History_old.log" for "History.log".
    static Path OldCopy(const Path& name);

    // For files that aren't kept open. False, with the system's error, when they can't be written.

    /// Writes a report, with the line ends that all machines read.
    static bool Replace(const Path& name, String text);
    /// Every user's programs may add to the file.
    static bool Add(const Path& name, std::string_view text);

private:
    /// Whether the name still leads to the file that is open.
    bool IsInPlace() const;
    void Reopen();

    Path m_Name;
    String m_SystemName;
    _AutoHandle m_File;
};

}
