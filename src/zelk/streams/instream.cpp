#include <zelk/instream.h>

#include <utility>

#include <zelk/calltrace.h>

namespace zelk {

InStream::EndOfStream::EndOfStream(const String& method, LogLevel level)
    : StreamException("InStream", method, Err::EndOfStream, "Hit the end of the stream", 0,
                      String::Null, level)
{
}

void InStream::EndOfStream::Throw(const String& method, LogLevel level)
{
    LogAndThrow(EndOfStream(method, level));
}

InStream::InStream(int bufferSize, bool binaryString) : InStream(nullptr, bufferSize, binaryString)
{
}

InStream::InStream(unsigned char* buffer, int size, bool binaryString)
    : Stream(buffer, size),
      m_BinaryString(binaryString)
{
}

Time* InStream::AdjustTime(Time* adjustment)
{
    return std::exchange(m_Adjustment, adjustment);
}

int InStream::Read(void* destination, int count)
{
    auto* to = static_cast<unsigned char*>(destination);
    int total = 0;
    while (total < count) {
        const int left = count - total;
        int part = std::min(left, static_cast<int>(DataAvailable()));
        if (part > 0) {
            std::memcpy(to + total, m_Buffer + m_BufPos, part);
            m_BufPos += part;
        } else if (left >= m_BufSize && !m_EndOfData) {
            // Large reads bypass the buffer.
            ResetBuffer();
            part = DoRead(to + total, left);
            if (part == 0)
                break;
        } else if (EndOfFile()) {
            break;
        }
        total += part;
    }
    return total;
}

unsigned char InStream::Read()
{
    unsigned char byte = 0;
    if (m_BufSize == 0) {
        DoRead(&byte, 1);
    } else {
        byte = Peek();
        if (!m_EndOfData)
            ++m_BufPos;
    }
    if (m_EndOfData && m_BinaryString)
        EndOfStream::Throw("Read");
    return byte;
}

int InStream::GetBytes(void* value, int size)
{
    const int count = Read(value, size);
    if (count < size && m_BinaryString)
        EndOfStream::Throw("Get");
    return count;
}

unsigned char InStream::Peek()
{
    FailIfNoBuffer("Peek");
    if (!m_EndOfData && m_BufPos >= m_BufEnd)
        FillBuffer();
    return m_BufPos < m_BufEnd ? m_Buffer[m_BufPos] : 0;
}

bool InStream::EndOfFile()
{
    if (m_EndOfData && m_BinaryString)
        EndOfStream::Throw("EndOfFile");
    if (!m_EndOfData && m_BufSize > 0 && m_BufPos >= m_BufEnd)
        FillBuffer();
    return m_EndOfData;
}

int InStream::Skip(int count)
{
    if (count <= 0 || EndOfFile())
        return 0;
    if (m_BufSize == 0) {
        Seek(count, FromCurrent);
        return count;
    }
    count = std::min(count, m_BufEnd - m_BufPos);
    m_BufPos += count;
    return count;
}

void InStream::PutBack(int count)
{
    if (count <= 0)
        return;
    FailIfNotActive("PutBack");
    FailIfNoBuffer("PutBack");
    if (count > m_BufPos)
        RaiseException("PutBack", Err::BadPosition, "Cannot put back any further", 0);
    m_BufPos -= count;
    m_EndOfData = false;
}

unsigned int InStream::DataAvailable() const
{
    return std::max(m_BufEnd - m_BufPos, 0);
}

bool InStream::FillBuffer()
{
    FailIfNoBuffer("FillBuffer");
    ResetBuffer();
    m_BufEnd = DoRead(m_Buffer, m_BufSize);
    return m_BufEnd > 0;
}

int InStream::DoRead(unsigned char* buffer, int count)
{
    _CallEntry here;

    FailIfNotActive("DoRead");
    try {
        const int arrived = std::max(_Transport()->Read(buffer, count), 0);
        m_TransportPos += arrived;
        m_EndOfData = arrived == 0;
        Status(arrived > 0 ? StatusRead : StatusEnded);
        return arrived;
    } catch (...) {
        m_EndOfData = true;
        Status(StatusEnded);
        throw;
    }
}

int64 InStream::Seek(int64 offset, SeekMode mode)
{
    const int64 position = Stream::Seek(offset, mode);
    if (position < _Transport()->Size())
        m_EndOfData = false;
    return position;
}

String InStream::GetName() const
{
    FailIfNoTransport("GetName");
    return _Transport()->GetName();
}

void InStream::Status(int code)
{
    Stream::Status(code);
    if (code == StatusOpening || code == StatusAttaching)
        m_EndOfData = false;
}

void InStream::RaiseException(const String& method, int error, const String& message,
                              int osError) const
{
    StreamException::Throw("InStream", method, error, message, osError, String::Null,
                           ExceptionLevel());
}

}
