#pragma once

#include <zelk/path.h>

namespace zelk {

/// The file that a log writes to. Only Begin reports what fails: a program must not die of its log,
/// and can't log that it can't log.
class LogFile {
public:
    LogFile() = default;
    ~LogFile() { End(); }
    LogFile(const LogFile&) = delete;
    LogFile& operator=(const LogFile&) = delete;

    /// Empty when there is no file.
    const Path& Name() const { return m_Name; }

    /// Goes on in a new file. One of that name becomes its "_old" copy, in place of an earlier copy.
    /// Throws a FileException, and stays with the file before, when there can't be a new one.
    void Begin(const Path& name, std::string_view beginning);
    void Append(std::string_view lines);
    void End();

    /// Makes the folder for a file, which all users may share. Throws a FileException.
    static void MakeFolder(const Path& file);
    /// "History_old.log" for "History.log".
    static Path OldCopy(const Path& name);
    /// Writes a whole file in place of an earlier one; false when it can't be.
    static bool Replace(const Path& name, std::string_view contents);

private:
    /// Whether the name still leads to the file that is open.
    bool IsInPlace() const;
    void Reopen();
    void Use(int descriptor);

    Path m_Name;
    String m_SystemName;
    int m_Descriptor = -1;
};

}
