#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <chrono>

#include <zelk/calltrace.h>
#include <zelk/stream.h>

namespace zelk {

TransportException::TransportException(const String& module, const String& method, int error,
                                       const String& message, LogLevel level, int osError)
    : Exception(module, method, error, message, osError, String::Null, level)
{
}

void TransportException::Throw(const String& module, const String& method, int error,
                               const String& message, LogLevel level, int osError)
{
    LogAndThrow(TransportException(module, method, error, message, level, osError));
}

bool Stream::Transport::Serve(Transport* client, Timeout timeout)
{
    _CallEntry here;

    if (!IsUsable())
        BeginUsing();
    return Poll(timeout) && client->Accept(this);
}

void Stream::Transport::RaiseException(const String& method, int error, const String& message,
                                       int osError) const
{
    TransportException::Throw("Transport", method, error, message, m_ExceptionLevel, osError);
}

bool Stream::Transport::PollDescriptor(int descriptor, Timeout timeout, bool write) const
{
    _CallEntry here;
    using namespace std::chrono;

    const auto end = steady_clock::now() + timeout.Duration();
    pollfd wanted{descriptor, static_cast<short>(write ? POLLOUT : POLLIN), 0};
    for (;;) {
        const nanoseconds left = std::max<nanoseconds>(end - steady_clock::now(), 0ns);
        const timespec wait{left / 1s, (left % 1s).count()};
        const int ready = ppoll(&wanted, 1, &wait, nullptr);
        if (ready >= 0)
            return ready > 0;
        if (errno != EINTR)
            RaiseException("Poll", Err::CallFailed, "select failed", k_LastOSError);
    }
}

SetExceptionLevel::SetExceptionLevel(Stream* stream, LogLevel level)
    : m_Stream(stream),
      m_OldLevel(stream->ExceptionLevel())
{
    stream->ExceptionLevel(level);
}

SetExceptionLevel::SetExceptionLevel(Stream::Transport* transport, LogLevel level)
    : m_Transport(transport),
      m_OldLevel(transport->ExceptionLevel())
{
    transport->ExceptionLevel(level);
}

SetExceptionLevel::~SetExceptionLevel()
{
    if (m_Stream)
        m_Stream->ExceptionLevel(m_OldLevel);
    else
        m_Transport->ExceptionLevel(m_OldLevel);
}

}
