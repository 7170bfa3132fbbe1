#include "base/tablefile.h"

#include <zelk/calltrace.h>
#include <zelk/file.h>
#include <zelk/optionsfile.h>

namespace plonix {

TableFile::TableFile(const String& name, const char* section, std::function<void(IniFile&)> write)
    : m_Section(section),
      m_Write(std::move(write)),
      m_Saver(name, [this](const UID&) { Save(); })
{
}

IniFile::Keys TableFile::Load(const Path& fileName)
{
    _CallEntry here;

    OptionsFile options;
    options.StopAutoWriting();
    options.SetName(fileName);
    m_File = options.Filename();
    return options.GetSection(m_Section);
}

void TableFile::ScheduleSave()
{
    m_Saver.MarkDirty(UID::Null, m_Delay);
}

void TableFile::Save()
{
    _CallEntry here;
    constexpr int k_IdleShare = 50; // at most 2% of the time is spent on saves

    if (File::Exists(m_File) && File::Size(m_File) < 0)
        FileException::Throw(m_File, "TableFile", "Save", Err::ReadFailed,
                             "Not replacing a file that could not be read");

    const auto start = std::chrono::steady_clock::now();
    IniFile file;
    file.InsertSection(m_Section);
    m_Write(file);
    file.Save(m_File);
    const auto duration = std::chrono::steady_clock::now() - start;
    m_Delay = std::max<Saver::Delay>(
        std::chrono::seconds(1), std::chrono::duration_cast<Saver::Delay>(duration * k_IdleShare));
}

}
