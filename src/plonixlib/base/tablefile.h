#pragma once

#include <atomic>

#include <plonix/saver.h>
#include <zelk/inifile.h>

namespace plonix {

/// Saves a program's table as one section of an options file. The rows stay with their owner.
///
/// Each save writes the whole file, in the background. The longer that takes, the rarer it is done,
/// so that a large table does not keep the program busy.
///
/// Thread-safe once Load has returned.
class TableFile {
public:
    /// `write` sets the rows in the current section of the given file.
    TableFile(const String& name, const char* section, std::function<void(IniFile&)> write);

    /// Reads the file from the directories of the program's options, and returns the rows.
    IniFile::Keys Load(const Path& fileName);
    /// Never blocks.
    void ScheduleSave();
    void Flush() { m_Saver.Flush(); }

private:
    void Save();

    const char* const m_Section;
    const std::function<void(IniFile&)> m_Write;
    Path m_File;
    std::atomic<Saver::Delay> m_Delay{std::chrono::seconds(1)};
    Saver m_Saver; // last, because its destructor calls Save
};

}
