#pragma once

#include <functional>

#include <zelk/autohandle.h>
#include <zelk/path.h>
#include <zelk/stream.h>

namespace zelk {

/// A connection between two programs of one machine: the client's end or, once accepted, the
/// server's. Only programs of the same user and of root find each other.
class NamedPipe : public Stream::Transport {
public:
    NamedPipe() = default;
    explicit NamedPipe(const Path& name, bool open = false);
    ~NamedPipe() override;

    /// At most 90 characters.
    void SetName(const Path& name, bool open = false);
    void Reset();
    /// The name that the system knows the pipe by.
    const Path& GetRealName() const { return m_RealName; }

    String GetName() const override { return m_Name; }
    /// Connects; throws a TransportException when no program serves the pipe.
    void BeginUsing() override;
    void CeaseUsing() override;
    int Read(unsigned char* buffer, int count) override;
    int Write(const unsigned char* buffer, int count) override;
    /// False when nothing came in time, and when the other side has hung up: the pipe is then
    /// closed.
    bool Poll(Timeout timeout) const override;
    int64 Seek(int64, Stream::SeekMode) override { return -1; }
    int64 Size() const override { return -1; }
    bool IsUsable() const override { return m_Handle.IsValid(); }
    /// Takes the next client of a NamedPipeServer.
    bool Accept(Stream::Transport* server) override;

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

    mutable _AutoHandle m_Handle; // a poll that finds the other side gone closes it

private:
    friend class _NamedPipeServerThread;

    Path m_Name;
    Path m_RealName;
    String m_Received; // what the pipe thread has read ahead
    int m_Taken = 0; // how much of that was read here
};

/// The listening end of a named pipe.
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

/// A named pipe that the process's one pipe thread serves for as long as the object lives.
///
/// Each client is handed to the handler once, when it has sent its request: it hung up, or nothing
/// more came for half a second. Reading never waits then; the data ends with what had come.
class NamedPipeServerThread final : public NamedPipeServer {
public:
    /// Runs on the pipe thread: a slow one delays every pipe of the process.
    using Handler = std::function<void(NamedPipe& connection)>;

    NamedPipeServerThread(const Path& name, Handler onMessage);
    /// Returns once the handler no longer runs.
    ~NamedPipeServerThread() override;

private:
    friend class _NamedPipeServerThread;

    const Handler m_OnMessage;
};

}
