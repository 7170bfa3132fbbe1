#pragma once

#include <functional>

#include <zelk/autohandle.h>
#include <zelk/path.h>
#include <zelk/stream.h>

namespace zelk {

/// One end of a connection between two programs on the same machine. The client must run as the
/// server's user or as root; both ends check this.
///
/// Not thread-safe.
class NamedPipe : public Stream::Transport {
public:
    NamedPipe() = default;
    explicit NamedPipe(const Path& name, bool open = false);
    ~NamedPipe() override;

    /// Throws a TransportException if the name is empty or longer than 90 characters.
    void SetName(const Path& name, bool open = false);
    void Reset();
    /// Returns the name of the underlying socket.
    const Path& GetRealName() const { return m_RealName; }

    String GetName() const override { return m_Name; }
    /// Connects to the server. Throws a TransportException if there is none or permission is
    /// denied.
    void BeginUsing() override;
    void CeaseUsing() override;
    int Read(unsigned char* buffer, int count) override;
    int Write(const unsigned char* buffer, int count) override;
    /// Returns false on timeout. Also returns false, and closes the pipe, if the peer has
    /// disconnected.
    bool Poll(Timeout timeout) const override;
    int64 Seek(int64, Stream::SeekMode) override { return -1; }
    int64 Size() const override { return -1; }
    bool IsUsable() const override { return m_Handle.IsValid(); }
    /// Accepts the next client of a NamedPipeServer.
    bool Accept(Stream::Transport* server) override;

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

    mutable _AutoHandle m_Handle; // Poll closes it when the peer has disconnected

private:
    friend class _NamedPipeServerThread;

    Path m_Name;
    Path m_RealName;
    String m_Received; // data that the pipe thread has read ahead
    int m_Consumed = 0; // bytes of m_Received that Read has returned
};

/// The listening end of a named pipe. Not thread-safe.
class NamedPipeServer : public NamedPipe {
public:
    NamedPipeServer() = default;
    explicit NamedPipeServer(const Path& name, bool open = false);

    void BeginUsing() override;
    void CeaseUsing() override;
    bool Poll(Timeout timeout) const override;

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;
};

/// A named pipe that is served by the process-wide pipe thread for the lifetime of this object.
///
/// The handler is called once per client, after the client has disconnected or has sent nothing
/// more for half a second. The request is buffered by then, so reading it never blocks.
///
/// Any thread may create and destroy one. The inherited methods are not thread-safe.
class NamedPipeServerThread final : public NamedPipeServer {
public:
    /// Runs on the pipe thread, so a slow handler delays every pipe of the process.
    using Handler = std::function<void(NamedPipe& connection)>;

    NamedPipeServerThread(const Path& name, Handler onMessage);
    /// Blocks until a running call of the handler has returned.
    ~NamedPipeServerThread() override;

private:
    friend class _NamedPipeServerThread;

    const Handler m_OnMessage;
};

}
