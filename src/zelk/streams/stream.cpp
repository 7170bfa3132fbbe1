#include <zelk/stream.h>

#include <cstring>
#include <utility>

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace zelk {
namespace {

constexpr int k_DefaultBufferSize = 8192;

}

StreamException::StreamException(const String& module, const String& method, int error,
                                 const String& message, int osError, const String& debugMessage,
                                 LogLevel level)
    : Exception(module, method, error, message, osError, debugMessage, level)
{
}

void StreamException::Throw(const String& module, const String& method, int error,
                            const String& message, int osError, const String& debugMessage,
                            LogLevel level)
{
    LogAndThrow(StreamException(module, method, error, message, osError, debugMessage, level));
}

Stream::Stream(int bufferSize, bool lock) : Stream(nullptr, bufferSize, lock) {}

Stream::Stream(unsigned char* buffer, int size, bool lock)
{
    if (lock)
        m_Lock = std::make_unique<std::recursive_mutex>();
    SetBuffer(buffer, size);
}

Stream::~Stream()
{
    // The subclass has been destroyed, so open blocks can no longer write or skip.
    while (m_InnermostBlock)
        m_InnermostBlock->Leave();
    if (m_Transport)
        Close(true);
}

void Stream::Flush() {}

void Stream::Open()
{
    _CallEntry here;
    Hold hold = Lock();

    Close(false);
    Status(StatusOpening);
    FailIfNoTransport("Open");

    m_TransportPos = 0;
    m_Transport->ExceptionLevel(m_ExceptionLevel);
    m_Transport->BeginUsing();

    m_Active = true;
    Status(StatusOpened);
}

void Stream::Attach(Transport* transport)
{
    _CallEntry here;
    Hold hold = Lock();

    Close(false);
    Status(StatusAttaching);
    if (!transport || !transport->IsUsable())
        RaiseException("Attach", Err::WrongState, "Attach requires an open Transport", 0);

    m_TransportPos = 0;
    m_Transport = transport;
    m_ExceptionLevel = transport->ExceptionLevel();
    m_Active = m_Attached = true;
    Status(StatusAttached);
}

void Stream::Close(bool noFlush)
{
    _CallEntry here;
    Hold hold = Lock();

    if (!m_Active)
        return;
    if (m_Attached) {
        Detach(noFlush);
        return;
    }

    Status(StatusClosing);
    EndBlocks();
    FailIfNoTransport("Close");
    try {
        if (!noFlush)
            Flush();
        m_Transport->CeaseUsing();
    } catch (const std::exception&) {
        LogDebug("Last exception caught in Stream::Close");
    }
    m_Active = false;
    ResetBuffer();
    Status(StatusClosed);
}

Stream::Transport* Stream::Detach(bool noFlush)
{
    _CallEntry here;
    Hold hold = Lock();

    if (!m_Transport)
        return nullptr;

    Status(StatusDetaching);
    EndBlocks();
    try {
        if (!noFlush)
            Flush();
    } catch (const StreamException&) {
        LogDebug("Last exception caught in Stream::Detach()");
    }
    m_Active = m_Attached = false;
    ResetBuffer();
    Transport* transport = std::exchange(m_Transport, nullptr);
    Status(StatusDetached);
    return transport;
}

int64 Stream::Seek(int64 offset, SeekMode mode)
{
    _CallEntry here;
    Hold hold = Lock();

    FailIfNotActive("Seek");
    Flush();

    if (m_BufSize > 0) {
        const int64 bufferStart = m_TransportPos - m_BufEnd;
        switch (mode) {
        case FromBegin: break;
        case FromCurrent: offset += bufferStart + m_BufPos; break;
        case FromEnd: offset = m_Transport->Size() - offset; break;
        default:
            RaiseException("Seek", Err::BadArgument, SFormat("Unknown seek mode: %d", mode), 0);
        }
        offset = std::max(offset, 0LL);
        mode = FromBegin;
        if (bufferStart <= offset && offset < m_TransportPos) {
            m_BufPos = static_cast<int>(offset - bufferStart);
            return offset;
        }
    }

    const int64 position = m_Transport->Seek(offset, mode);
    if (position < 0)
        RaiseException("Seek", Err::WrongState, "Cannot seek in Transport", k_LastOSError);
    ResetBuffer();
    return m_TransportPos = position;
}

void Stream::SetBuffer(unsigned char* buffer, int size)
{
    Hold hold = Lock();

    // Otherwise an output stream would lose its buffered bytes.
    if (m_BufPos > 0)
        Flush();

    if (size < 0)
        size = k_DefaultBufferSize;
    std::unique_ptr<unsigned char[]> own;
    if (size > 0 && !buffer) {
        own = std::make_unique_for_overwrite<unsigned char[]>(size);
        buffer = own.get();
    }

    const int unread = std::max(m_BufEnd - m_BufPos, 0);
    const int kept = std::min(unread, size);
    if (kept > 0)
        std::memmove(buffer, m_Buffer + m_BufPos, kept);

    m_Buffer = size > 0 ? buffer : nullptr;
    m_OwnBuffer = std::move(own);
    m_BufSize = size;
    m_BufPos = 0;
    m_BufEnd = kept;
    if (kept < unread)
        StreamException::Throw("Stream", "SetBuffer", Err::TooLarge,
                               "Buffer size change resulted in loss of data", 0,
                               "Buffer contents have been restored as much as possible, and buffer "
                               "positions have been clipped to the new buffer end.",
                               LogLevel::Error);
    for (OpenBlock* block = m_InnermostBlock; block; block = block->m_Outer)
        block->OnBufferChanged();
}

int Stream::SetBufPos(int pos)
{
    Hold hold = Lock();
    m_BufEnd = GetBufEnd();
    return std::exchange(m_BufPos, std::clamp(pos, 0, m_BufSize));
}

int Stream::SetBufEnd(int end)
{
    Hold hold = Lock();
    const int before = GetBufEnd();
    m_BufEnd = std::clamp(end, 0, m_BufSize);
    return before;
}

void Stream::ExceptionLevel(LogLevel level)
{
    Hold hold = Lock();
    m_ExceptionLevel = level;
    if (m_Transport)
        m_Transport->ExceptionLevel(level);
}

void Stream::FailIfNoTransport(const char* name) const
{
    if (!m_Transport)
        RaiseException(name, Err::WrongState, String(name) + " requires a Transport", 0);
}

void Stream::FailIfNotActive(const char* name) const
{
    if (!Active())
        RaiseException(name, Err::WrongState, String(name) + " requires an the Stream be active",
                       0);
    if (!m_Transport || !m_Transport->IsUsable())
        RaiseException(name, Err::WrongState, String(name) + " requires an active Transport", 0);
}

void Stream::FailIfNoBuffer(const char* name) const
{
    if (m_BufSize == 0)
        RaiseException(name, Err::WrongState, String("Cannot call ") + name + " without a buffer",
                       0);
}

String Stream::DisplayBuffer(const String& caller, int count, int group) const
{
    Hold hold = Lock();
    FailIfNoBuffer((String("DumpBuffer called by ") + caller).c_str());

    String result;
    for (int i = -count; i < count; ++i) {
        if (i == 0)
            result += group < 1 ? " <:> " : "<:> ";

        const int at = m_BufPos + i;
        const bool inside = 0 <= at && at < m_BufSize;
        const char c = inside ? static_cast<char>(m_Buffer[at]) : 'X';
        result += c < ' ' ? '.' : c;

        if (group > 0 && (i + 1) % group == 0)
            result += ' ';
    }
    return result;
}

void Stream::_Transport(Transport* transport)
{
    Hold hold = Lock();
    m_Transport = transport;
}

void Stream::RaiseException(const String& method, int error, const String& message,
                            int osError) const
{
    StreamException::Throw("Stream", method, error, message, osError, String::Null,
                           m_ExceptionLevel);
}

void Stream::EndBlocks()
{
    while (m_InnermostBlock)
        m_InnermostBlock->OnStreamClosing();
}

void Stream::OpenBlock::Enter(Stream& stream)
{
    m_Stream = &stream;
    m_Outer = std::exchange(stream.m_InnermostBlock, this);
}

void Stream::OpenBlock::Leave()
{
    if (!m_Stream)
        return;

    OpenBlock** link = &m_Stream->m_InnermostBlock;
    while (*link != this)
        link = &(*link)->m_Outer;
    *link = m_Outer;
    m_Stream = nullptr;
}

}
