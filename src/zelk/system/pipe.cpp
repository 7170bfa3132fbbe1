#include <zelk/pipe.h>

#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include <zelk/calltrace.h>
#include <zelk/log.h>

namespace zelk {

void Pipe::BeginUsing()
{
    _CallEntry here;

    CeaseUsing();
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0)
        RaiseException("BeginUsing", Err::NotOpened,
                       "CreatePipe failed to create Windows pipe object", k_LastOSError);
    m_Read.Set(ends[0]);
    m_Write.Set(ends[1]);
}

void Pipe::CeaseUsing()
{
    CloseRead();
    CloseWrite();
}

void Pipe::SetReadHandle(int descriptor, bool closeOld)
{
    if (!closeOld)
        m_Read.Release();
    m_Read.Set(descriptor);
}

void Pipe::SetWriteHandle(int descriptor, bool closeOld)
{
    if (!closeOld)
        m_Write.Release();
    m_Write.Set(descriptor);
}

int Pipe::Read(unsigned char* buffer, int count)
{
    _CallEntry here;

    const ssize_t done = TEMP_FAILURE_RETRY(read(ReadHandle(), buffer, count));
    if (done < 0)
        RaiseException("Read", Err::ReadFailed, "Cannot read from Pipe", k_LastOSError);
    return done;
}

int Pipe::Write(const unsigned char* buffer, int count)
{
    _CallEntry here;

    const ssize_t done = TEMP_FAILURE_RETRY(write(WriteHandle(), buffer, count));
    if (done < 0)
        RaiseException("Write", Err::WriteFailed, "Cannot write to Pipe", k_LastOSError);
    return done;
}

bool Pipe::Poll(Timeout timeout) const
{
    _CallEntry here;

    // This waits even if the read end is closed, so that a caller polling a child that has closed
    // its output does not spin.
    if (!PollDescriptor(ReadHandle(), timeout.IsInfinite() ? Timeout(0) : timeout))
        return false;

    int waiting = 0;
    const bool isPipe = ioctl(ReadHandle(), FIONREAD, &waiting) == 0;
    if (!isPipe && errno != ENOTTY)
        RaiseException("Poll", Err::PollFailed,
                       "PeekNamedPipe failed to determine readability of the read pipe handle",
                       k_LastOSError);
    if (waiting > 0)
        return true;

    LogDebug(isPipe ? "PeekNamedPipe returned Broken Pipe. Pipe has closed."
                    : "PeekNamedPipe returned Invalid Function. Pipe has closed.");
    m_Read.Close();
    return false;
}

void Pipe::RaiseException(const String& method, int error, const String& message, int osError) const
{
    Exception::Throw("Pipe", method, error, message, osError, String::Null, ExceptionLevel());
}

}
