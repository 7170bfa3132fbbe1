#include <zelk/namedpipe.h>

#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <cstring>

#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace zelk {
namespace {

constexpr int k_MaxPipeNameLength = 90;

/// An address in the abstract namespace: it has no file and disappears with its socket.
struct PipeAddress {
    explicit PipeAddress(const String& name)
    {
        address.sun_family = AF_UNIX;
        const size_t size = std::min<size_t>(name.Length(), sizeof address.sun_path - 1);
        std::memcpy(address.sun_path + 1, name.c_str(), size);
        length = offsetof(sockaddr_un, sun_path) + 1 + size;
    }
    const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(&address); }

    sockaddr_un address{};
    socklen_t length;
};

/// Returns the user at the other end, or -1, which is no valid user, on failure.
uid_t PeerUser(const _AutoHandle& connection)
{
    ucred peer{};
    socklen_t size = sizeof peer;
    const bool known = getsockopt(connection.Get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0;
    return known ? peer.uid : static_cast<uid_t>(-1);
}

/// Both ends apply this rule. The client does so because any user can bind a free name, and because
/// a server that refuses it sends no reply.
bool MayConnect(uid_t client, uid_t server)
{
    return client == 0 || client == server;
}

/// Returns whether the peer has closed the connection, as opposed to shutting down one direction.
bool HasHungUp(const _AutoHandle& connection)
{
    pollfd state{connection.Get(), 0, 0};
    return poll(&state, 1, 0) > 0 && state.revents & POLLHUP;
}

/// Sets the timeout for connecting and writing; 0 means none.
void SetSendLimit(const _AutoHandle& connection, int microseconds)
{
    const timeval limit{0, microseconds};
    setsockopt(connection.Get(), SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
}

}

NamedPipe::NamedPipe(const Path& name, bool open)
{
    SetName(name, open);
}

NamedPipe::~NamedPipe()
{
    NamedPipe::CeaseUsing();
}

void NamedPipe::SetName(const Path& name, bool open)
{
    if (name.Empty())
        RaiseException("SetName", Err::BadArgument, "Named pipes cannot have an empty name", 0);
    if (name.Length() > k_MaxPipeNameLength)
        RaiseException(
            "SetName", Err::OutOfRange,
            SFormat("Pipe name exceeds %d characters (%d): ", k_MaxPipeNameLength, name.Length())
                + name,
            0);
    m_Name = name;
    m_RealName = "\\\\.\\pipe\\Zelk: " + String(name).Replace("/", "\\");
    LogDebug("NamedPipe '" + m_Name + "' is locally known as: " + m_RealName);
    if (open)
        BeginUsing();
}

void NamedPipe::Reset()
{
    CeaseUsing();
    m_Name.Clear();
    m_RealName.Clear();
}

void NamedPipe::BeginUsing()
{
    _CallEntry here;

    CeaseUsing();
    _AutoHandle handle(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // If the server's backlog is full, wait briefly instead of failing at once.
    SetSendLimit(handle, 100'000);
    const PipeAddress address(m_RealName);
    if (TEMP_FAILURE_RETRY(connect(handle.Get(), address.Get(), address.length)) != 0)
        RaiseException("BeginUsing", Err::NotOpened, "Named pipe not available: " + m_RealName,
                       k_LastOSError);
    SetSendLimit(handle, 0);
    LogStatus("Waited for named pipe: " + m_RealName);

    if (!MayConnect(geteuid(), PeerUser(handle)))
        RaiseException("BeginUsing", Err::NotOpened, "Could not open the named pipe " + m_RealName,
                       EACCES);
    m_Handle = std::move(handle);
    LogDebug("NamedPipe opened: " + m_RealName);
}

void NamedPipe::CeaseUsing()
{
    if (!m_Handle)
        return;
    LogDebug("NamedPipe closed: " + m_RealName);
    m_Handle.Close();
    m_Received.Clear();
    m_Consumed = 0;
}

int NamedPipe::Read(unsigned char* buffer, int count)
{
    _CallEntry here;

    if (m_Consumed < m_Received.Length()) {
        const int size = std::min(count, m_Received.Length() - m_Consumed);
        std::memcpy(buffer, m_Received.c_str() + m_Consumed, size);
        m_Consumed += size;
        return size;
    }

    const ssize_t done = TEMP_FAILURE_RETRY(recv(m_Handle.Get(), buffer, count, 0));
    // ECONNRESET means that the peer closed with unread data; treat it as end of file.
    if (done < 0 && errno != ECONNRESET)
        Exception::Throw("NamedPipe", "Read", Err::ReadFailed, "Cannot read from NamedPipe",
                         k_LastOSError, String::Null, ExceptionLevel());
    return std::max<ssize_t>(done, 0);
}

int NamedPipe::Write(const unsigned char* buffer, int count)
{
    _CallEntry here;

    const ssize_t done = TEMP_FAILURE_RETRY(send(m_Handle.Get(), buffer, count, MSG_NOSIGNAL));
    if (done < 0)
        Exception::Throw("NamedPipe", "Write", Err::WriteFailed, "Cannot write to NamedPipe",
                         k_LastOSError, String::Null, ExceptionLevel());
    return done;
}

bool NamedPipe::Poll(Timeout timeout) const
{
    _CallEntry here;

    if (m_Consumed < m_Received.Length())
        return true;
    if (!m_Handle || !PollDescriptor(m_Handle.Get(), timeout))
        return false;

    int waiting = 0;
    if (ioctl(m_Handle.Get(), FIONREAD, &waiting) != 0)
        RaiseException("Poll", Err::PollFailed,
                       "PeekNamedPipe failed to determine readability of the read pipe handle",
                       k_LastOSError);
    if (waiting > 0)
        return true;

    if (HasHungUp(m_Handle)) {
        LogDebug("PeekNamedPipe returned Broken Pipe. NamedPipe has closed.");
        m_Handle.Close();
    }
    return false;
}

bool NamedPipe::Accept(Stream::Transport* server)
{
    _CallEntry here;

    CeaseUsing();
    const auto* pipe = dynamic_cast<const NamedPipe*>(server);
    if (!pipe || !pipe->m_Handle)
        return false;

    _AutoHandle handle(accept4(pipe->m_Handle.Get(), nullptr, nullptr, SOCK_CLOEXEC));
    if (!handle)
        return false;
    if (!MayConnect(PeerUser(handle), geteuid())) {
        LogWarning("Refused another user's connection on named pipe: " + pipe->m_RealName);
        return false;
    }
    m_Handle = std::move(handle);
    m_Name = pipe->m_Name;
    m_RealName = pipe->m_RealName;
    LogDebug("Accepted connection on named pipe: " + m_RealName);
    return true;
}

void NamedPipe::RaiseException(const String& method, int error, const String& message,
                               int osError) const
{
    TransportException::Throw("NamedPipe", method, error, message, ExceptionLevel(), osError);
}

NamedPipeServer::NamedPipeServer(const Path& name, bool open)
{
    SetName(name, open);
}

void NamedPipeServer::BeginUsing()
{
    _CallEntry here;

    CeaseUsing();
    _AutoHandle handle(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    const PipeAddress address(GetRealName());
    // Another program may still hold the name. The pipe then stays unusable and the caller retries.
    if (bind(handle.Get(), address.Get(), address.length) != 0
        || listen(handle.Get(), SOMAXCONN) != 0)
        return;
    m_Handle = std::move(handle);
    LogDebug("NamedPipe server listening on pipe: " + GetRealName());
}

void NamedPipeServer::CeaseUsing()
{
    if (!m_Handle)
        return;
    NamedPipe::CeaseUsing();
    LogDebug("NamedPipe server removed: " + GetRealName());
}

bool NamedPipeServer::Poll(Timeout timeout) const
{
    _CallEntry here;

    return m_Handle && PollDescriptor(m_Handle.Get(), timeout);
}

void NamedPipeServer::RaiseException(const String& method, int error, const String& message,
                                     int osError) const
{
    TransportException::Throw("NamedPipeServer", method, error, message, ExceptionLevel(), osError);
}

}
