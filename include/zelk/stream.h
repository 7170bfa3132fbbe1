#pragma once

#include <algorithm>
#include <memory>
#include <mutex>

#include <zelk/exception.h>
#include <zelk/timeout.h>

namespace zelk {

/// What streams throw.
class StreamException : public Exception {
public:
    StreamException(const String& module, const String& method, int error, const String& message,
                    int osError, const String& debugMessage, LogLevel level);
    [[noreturn]] static void Throw(const String& module, const String& method, int error,
                                   const String& message, int osError, const String& debugMessage,
                                   LogLevel level);
};

/// What files, pipes and sockets throw.
class TransportException : public Exception {
public:
    TransportException(const String& module, const String& method, int error, const String& message,
                       LogLevel level = LogLevel::Error, int osError = 0);
    [[noreturn]] static void Throw(const String& module, const String& method, int error,
                                   const String& message, LogLevel level = LogLevel::Error,
                                   int osError = 0);
};

/// A buffer over a transport: what InStream and OutStream have in common.
///
/// A stream that opened its transport closes it again; one that was attached to an open transport
/// only lets it go. It never owns the transport: a class that holds both calls Close in its
/// destructor. Destruction doesn't flush: whoever wants the bytes delivered calls Close or Flush.
class Stream {
public:
    enum SeekMode { FromBegin, FromCurrent, FromEnd };

    /// The line end that text output writes.
    enum eolType { eolRaw = -1, eolCRLF = 0, eolLF = 2 };

    class Transport;

    /// A negative size means 8192 bytes, 0 no buffer. With `lock` several threads may share the
    /// stream, a call at a time.
    explicit Stream(int bufferSize = -1, bool lock = false);
    /// Over the caller's memory.
    Stream(unsigned char* buffer, int size, bool lock = false);
    virtual ~Stream();
    Stream(const Stream&) = delete;
    Stream& operator=(const Stream&) = delete;

    virtual void Flush();
    /// Opens the transport that the stream was made with.
    virtual void Open();
    /// Goes to work on an open transport that somebody else closes.
    virtual void Attach(Transport* transport);
    /// Closes what Open opened; what that throws is only logged, and a transport that refuses the
    /// last bytes stays open. Detaches what was attached.
    virtual void Close(bool noFlush = false);
    /// Lets the transport go without closing it, and returns it. Throws, and keeps it, when it
    /// doesn't take the last bytes.
    virtual Transport* Detach(bool noFlush = false);

    /// Returns the new absolute position.
    virtual int64 Seek(int64 offset, SeekMode mode);
    void SeekToBegin() { Seek(0, FromBegin); }
    int64 SeekToEnd() { return Seek(0, FromEnd); }

    virtual bool Active() const { return m_Active; }

    /// Takes a buffer of the caller's, or makes one; what was unread moves along.
    void SetBuffer(unsigned char* buffer, int size);
    /// Both clamp to the buffer and return the value before.
    int SetBufPos(int pos);
    int SetBufEnd(int end);
    int GetBufPos() const { return m_BufPos; }
    int GetBufEnd() const { return std::max(m_BufEnd, m_BufPos); }
    /// Where the transport stands.
    int64 AbsolutePos() const { return m_TransportPos; }

    /// The level at which the exceptions of stream and transport are logged.
    LogLevel ExceptionLevel() const { return m_ExceptionLevel; }
    void ExceptionLevel(LogLevel level);

    void FailIfNoTransport(const char* name) const;
    void FailIfNotActive(const char* name) const;
    void FailIfNoBuffer(const char* name) const;

    /// A picture of the bytes around the position, for logs.
    String DisplayBuffer(const String& caller, int count, int group) const;

protected:
    enum StatusCode {
        StatusNone = -1,
        StatusOpening = 1,
        StatusOpened = 8,
        StatusAttaching = 9,
        StatusAttached = 10,
        StatusRead = 11,
        StatusWritten = 12,
        StatusEnded = 14,
        StatusClosing = 15,
        StatusClosed = 16,
        StatusDetaching = 17,
        StatusDetached = 18
    };

    /// A versioned block that is open on a stream. The stream ends it before its last bytes go.
    class OpenBlock {
    public:
        OpenBlock() = default;
        OpenBlock(const OpenBlock&) = delete;
        OpenBlock& operator=(const OpenBlock&) = delete;

    protected:
        ~OpenBlock() { Leave(); }

        void Enter(Stream& stream);
        void Leave();
        /// Null when the stream has gone.
        Stream* In() const { return m_In; }

    private:
        friend class Stream;

        /// The stream closes or detaches.
        virtual void StreamEnds() = 0;
        /// The stream has another buffer, or none.
        virtual void BufferChanged() {}

        Stream* m_In = nullptr;
        OpenBlock* m_Outer = nullptr; // the block that was opened before this one
    };

    Transport* _Transport() const { return m_Transport; }
    void _Transport(Transport* transport);
    void ResetBuffer() { m_BufPos = m_BufEnd = 0; }
    bool HasOpenBlock() const { return m_InnermostBlock; }

    /// Told of every step of a stream's life.
    virtual void Status(int code) { m_Status = code; }
    [[noreturn]] virtual void RaiseException(const String& method, int error, const String& message,
                                             int osError) const;

    // An input buffer holds the transport's bytes up to m_TransportPos, an output buffer those that
    // it hasn't got yet. There the end matters only where the position has gone back.
    unsigned char* m_Buffer = nullptr;
    int m_BufSize = 0;
    int m_BufPos = 0;
    int m_BufEnd = 0;
    int64 m_TransportPos = 0;
    bool m_Active = false;
    int m_Status = StatusNone;

private:
    using Hold = std::unique_lock<std::recursive_mutex>;

    /// Holds nothing when the stream is one thread's own.
    [[nodiscard]] Hold Lock() const { return m_Lock ? Hold(*m_Lock) : Hold(); }
    void EndBlocks();

    bool m_Attached = false;
    LogLevel m_ExceptionLevel = LogLevel::Error;
    Transport* m_Transport = nullptr;
    OpenBlock* m_InnermostBlock = nullptr;
    std::unique_ptr<unsigned char[]> m_OwnBuffer;
    std::unique_ptr<std::recursive_mutex> m_Lock;
};

/// Where bytes come from and go to: a file, a piece of memory, a pipe, a socket.
class Stream::Transport {
public:
    virtual ~Transport() = default;

    /// For logs.
    virtual String GetName() const = 0;
    virtual void BeginUsing() = 0;
    virtual void CeaseUsing() = 0;
    /// The new position; negative when this kind can't seek.
    virtual int64 Seek(int64 offset, SeekMode mode) = 0;
    /// 0 at the end of the data.
    virtual int Read(unsigned char* buffer, int count) = 0;
    virtual int Write(const unsigned char* buffer, int count) = 0;
    /// Whether there is something to read, or on a server a client, within `timeout`.
    [[nodiscard]] virtual bool Poll(Timeout timeout) const = 0;
    /// Becomes this side of a connection that waits on the server.
    virtual bool Accept(Transport* server) = 0;
    virtual bool IsUsable() const = 0;
    /// -1 when unknown.
    virtual int64 Size() const = 0;

    /// Opens this server when needed, and lets `client` accept a connection that comes within
    /// `timeout`.
    [[nodiscard]] bool Serve(Transport* client, Timeout timeout);

    LogLevel ExceptionLevel() const { return m_ExceptionLevel; }
    void ExceptionLevel(LogLevel level) { m_ExceptionLevel = level; }

protected:
    [[noreturn]] virtual void RaiseException(const String& method, int error, const String& message,
                                             int osError) const;

    /// Whether the descriptor becomes readable (or `write`: writable) or has an error within
    /// `timeout`; a negative time waits without limit.
    [[nodiscard]] bool PollDescriptor(int descriptor, Timeout timeout, bool write = false) const;

private:
    LogLevel m_ExceptionLevel = LogLevel::Error;
};

/// Logs the exceptions of a stream or transport at another level while the scope lasts, for reads
/// that may well fail.
class SetExceptionLevel {
public:
    [[nodiscard]] SetExceptionLevel(Stream* stream, LogLevel level);
    [[nodiscard]] SetExceptionLevel(Stream::Transport* transport, LogLevel level);
    ~SetExceptionLevel();
    SetExceptionLevel(const SetExceptionLevel&) = delete;
    SetExceptionLevel& operator=(const SetExceptionLevel&) = delete;

    LogLevel OldLevel() const { return m_OldLevel; }

private:
    Stream* m_Stream = nullptr;
    Stream::Transport* m_Transport = nullptr;
    LogLevel m_OldLevel;
};

}
