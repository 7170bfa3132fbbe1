#include <zelk/outstream.h>

#include <climits>

#include <zelk/calltrace.h>

namespace zelk {

OutStream::OutStream(int bufferSize, bool binaryString, bool flushAtEOL)
    : OutStream(nullptr, bufferSize, binaryString, flushAtEOL)
{
}

OutStream::OutStream(unsigned char* buffer, int size, bool binaryString, bool flushAtEOL)
    : Stream(buffer, size),
      m_BinaryString(binaryString),
      m_FlushAtEOL(flushAtEOL)
{
}

int OutStream::PutBytes(const void* value, int size)
{
    FailIfNotActive("Put");
    const int written = Write(value, size);
    if (size == 1 && *static_cast<const char*>(value) == '\n')
        EndLine();
    return written;
}

void OutStream::EndLine()
{
    // Inside a versioned block, a line feed is ordinary binary data.
    if (m_FlushAtEOL && !HasOpenBlock())
        Flush();
}

int OutStream::Write(const void* source, int count)
{
    FailIfNotActive("Write");

    const auto* from = static_cast<const unsigned char*>(source);
    if (m_BufSize == 0)
        return count > 0 ? DoWrite(from, count) : 0;

    for (int left = count; left > 0;) {
        if (m_BufPos >= m_BufSize)
            DumpBuffer();
        const int part = std::min(left, m_BufSize - m_BufPos);
        std::memcpy(m_Buffer + m_BufPos, from, part);
        m_BufPos += part;
        from += part;
        left -= part;
    }
    return count;
}

void OutStream::Flush()
{
    if (m_BufSize > 0)
        DumpBuffer();
}

void OutStream::DumpBuffer()
{
    const int end = GetBufEnd();
    if (end == 0)
        return;
    if (HasOpenBlock()) {
        GrowBuffer();
        return;
    }
    const int written = DoWrite(m_Buffer, end);
    ResetBuffer();
    if (written < end)
        RaiseException("Flush", Err::WriteFailed, "The Transport has no room for all bytes", 0);
}

/// An open block must stay in the buffer, because its size is filled in when it ends.
void OutStream::GrowBuffer()
{
    if (m_BufPos < m_BufSize)
        RaiseException("Flush", Err::WrongState, "Cannot Flush while a Marker is open", 0);
    if (m_BufSize > INT_MAX / 2)
        RaiseException("Write", Err::TooLarge, "A block of stream data is too large", 0);

    const int position = SetBufPos(0);
    SetBuffer(nullptr, 2 * m_BufSize);
    SetBufPos(position);
}

int OutStream::DoWrite(const unsigned char* source, int count)
{
    _CallEntry here;

    FailIfNotActive("DoWrite");
    int written = 0;
    try {
        // A signal can interrupt a write to a pipe after part of the data.
        while (written < count) {
            const int part = _Transport()->Write(source + written, count - written);
            if (part <= 0)
                break;
            written += part;
            m_TransportPos += part;
        }
    } catch (...) {
        Status(StatusEnded);
        throw;
    }
    Status(StatusWritten);
    if (written < count)
        Status(StatusEnded);
    return written;
}

void OutStream::RaiseException(const String& method, int error, const String& message,
                               int osError) const
{
    StreamException::Throw("OutStream", method, error, message, osError, String::Null,
                           ExceptionLevel());
}

}
