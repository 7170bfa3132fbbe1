#include <zelk/filestream.h>

#include <zelk/calltrace.h>

namespace zelk {

InFile::InFile(const Path& file, bool useAltFolders, int bufferSize, bool binaryString)
    : InStream(bufferSize, binaryString)
{
    if (!file.Empty())
        SetFilename(file, useAltFolders);
}

InFile::~InFile()
{
    Close();
}

void InFile::SetFilename(const Path& file, bool useAltFolders, bool open)
{
    _CallEntry here;

    Close();
    m_File.SetFilename(file, useAltFolders ? File::k_Read | File::k_AltFolders : File::k_Read);
    _Transport(&m_File);
    if (open)
        Open();
}

void InFile::SetToFile(int descriptor)
{
    Close();
    Status(StatusOpening);
    m_File.SetToFile(descriptor, File::k_Read);
    _Transport(&m_File);
    m_TransportPos = 0;
    m_Active = m_File.IsUsable();
    Status(StatusOpened);
}

void InFile::RaiseException(const String& method, int error, const String& message,
                            int osError) const
{
    StreamException::Throw("InFile", method, error, message, osError, message, ExceptionLevel());
}

OutFile::OutFile(const Path& file, int mode, bool binaryString, bool flushAtEOL, int bufferSize)
    : OutStream(bufferSize, binaryString, flushAtEOL)
{
    if (!file.Empty())
        SetFilename(file, mode);
}

OutFile::~OutFile()
{
    Close();
}

void OutFile::SetFilename(const Path& file, int mode, bool open)
{
    _CallEntry here;

    Close();
    m_File.SetFilename(file, mode | File::k_Write);
    _Transport(&m_File);
    if (open)
        Open();
}

void OutFile::SetToFile(int descriptor, const Path& name)
{
    Close();
    Status(StatusOpening);
    m_File.SetToFile(descriptor, File::k_Write, name);
    _Transport(&m_File);
    m_TransportPos = 0;
    m_Active = m_File.IsUsable();
    Status(StatusOpened);
}

void OutFile::Sync()
{
    Flush();
    m_File.Sync();
}

void OutFile::RaiseException(const String& method, int error, const String& message,
                             int osError) const
{
    StreamException::Throw("OutFile", method, error, message, osError, String::Null,
                           ExceptionLevel());
}

}
