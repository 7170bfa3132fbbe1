#pragma once

#include <zelk/path.h>
#include <zelk/pipe.h>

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
    bool Poll(float seconds) const override;
    int64 Seek(int64, Stream::SeekMode) override { return -1; }
    int64 Size() const override { return -1; }
    bool IsUsable() const override { return m_Handle.IsValid(); }
    /// Takes the next client of a NamedPipeServer.
    bool Accept(Stream::Transport* server) override;

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

    _AutoHandle m_Handle;

private:
    friend class _NamedPipeServerThread;

    Path m_Name;
    Path m_RealName;
    String m_Received; // what the pipe thread has read ahead
};

/// The listening end of a named pipe.
class NamedPipeServer : public NamedPipe {
public:
    NamedPipeServer() = default;
    explicit NamedPipeServer(const Path& name, bool open = false);

    void BeginUsing() override;
    void CeaseUsing() override;
    bool Poll(float seconds) const override;

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;
};

/// A named pipe that the process's one pipe thread serves. Each client is handed to OnMessage once,
/// when it has sent its request: it hung up, or nothing more came for half a second.
///
/// A derived class ends its constructor with StartServing and begins its destructor with
/// StopServing.
class NamedPipeServerThread : public NamedPipeServer {
public:
    explicit NamedPipeServerThread(const Path& name);
    ~NamedPipeServerThread() override;

    /// Runs on the pipe thread; a slow handler delays every pipe of the process. The connection
    /// ends with what had come by then.
    virtual void OnMessage(NamedPipe* connection) = 0;

protected:
    void StartServing();
    /// Returns once no OnMessage runs any more.
    void StopServing();
};

}
