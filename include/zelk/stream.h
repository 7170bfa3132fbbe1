#pragma once

#include <algorithm>
#include <memory>
#include <mutex>

#include <zelk/exception.h>
#include <zelk/timeout.h>

namespace zelk {

/// Thrown when a stream operation fails.
class StreamException : public Exception {
public:
    StreamException(const String& module, const String& method, int error, const String& message,
                    int osError, const String& debugMessage, LogLevel level);
    [[noreturn]] static void Throw(const String& module, const String& method, int error,
                                   const String& message, int osError, const String& debugMessage,
                                   LogLevel level);
};

/// Thrown when an operation on a file, pipe or socket fails.
class TransportException : public Exception {
public:
    TransportException(const String& module, const String& method, int error, const String& message,
                       LogLevel level = LogLevel::Error, int osError = 0);
    [[noreturn]] static void Throw(const String& module, const String& method, int error,
                                   const String& message, LogLevel level = LogLevel::Error,
                                   int osError = 0);
};

/// The base class of InStream and OutStream: a buffer on top of a Transport.
///
/// A stream closes a transport that it opened, and leaves open one that it was attached to. It
/// never owns the transport, so a class that contains both must call Close in its destructor. The
/// destructor of Stream does not flush; call Close or Flush first.
///
/// Not thread-safe, unless constructed with `lock`.
class Stream {
public:
    enum SeekMode { FromBegin, FromCurrent, FromEnd };

    /// The line ending for text output.
    enum eolType { eolRaw = -1, eolCRLF = 0, eolLF = 2 };

    class Transport;

    /// A negative size means 8192 bytes, and 0 means unbuffered. With `lock`, a mutex serializes
    /// the operations that this class implements.
    explicit Stream(int bufferSize = -1, bool lock = false);
    /// Uses the caller's memory as the buffer.
    Stream(unsigned char* buffer, int size, bool lock = false);
    virtual ~Stream();
    Stream(const Stream&) = delete;
    Stream& operator=(const Stream&) = delete;

    virtual void Flush();
    /// Opens the transport that the subclass has set.
    virtual void Open();
    /// Starts using an open transport. The caller remains responsible for closing it.
    virtual void Attach(Transport* transport);
    /// Flushes and closes a transport that Open opened. Errors are only logged, and the transport
    /// stays open if the flush fails. For an attached transport, calls Detach instead.
    virtual void Close(bool noFlush = false);
    /// Flushes, stops using the transport and returns it without closing it. If the transport
    /// throws during the flush, the exception propagates and the stream stays attached.
    virtual Transport* Detach(bool noFlush = false);

    /// Returns the new absolute position.
    virtual int64 Seek(int64 offset, SeekMode mode);
    void SeekToBegin() { Seek(0, FromBegin); }
    int64 SeekToEnd() { return Seek(0, FromEnd); }

    virtual bool Active() const { return m_Active; }

    /// Switches to the caller's buffer, or allocates one if `buffer` is null. Keeps unread data.
    void SetBuffer(unsigned char* buffer, int size);
    /// These two clamp the argument to the buffer and return the previous value.
    int SetBufPos(int pos);
    int SetBufEnd(int end);
    int GetBufPos() const { return m_BufPos; }
    int GetBufEnd() const { return std::max(m_BufEnd, m_BufPos); }
    /// Returns the position of the transport, which ignores buffered data.
    int64 AbsolutePos() const { return m_TransportPos; }

    /// The log level for exceptions from the stream and its transport.
    LogLevel ExceptionLevel() const { return m_ExceptionLevel; }
    void ExceptionLevel(LogLevel level);

    void FailIfNoTransport(const char* name) const;
    void FailIfNotActive(const char* name) const;
    void FailIfNoBuffer(const char* name) const;

    /// Formats the bytes around the current position, for logging.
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

    /// A versioned block that is open on a stream. The stream ends it before the final flush.
    class OpenBlock {
    public:
        OpenBlock() = default;
        OpenBlock(const OpenBlock&) = delete;
        OpenBlock& operator=(const OpenBlock&) = delete;

    protected:
        ~OpenBlock() { Leave(); }

        void Enter(Stream& stream);
        void Leave();
        /// Returns null if the block is not open or the stream has been destroyed.
        Stream* GetStream() const { return m_Stream; }

    private:
        friend class Stream;

        /// Called when the stream is closed or detached.
        virtual void OnStreamClosing() = 0;
        /// Called when the stream's buffer is replaced or removed.
        virtual void OnBufferChanged() {}

        Stream* m_Stream = nullptr;
        OpenBlock* m_Outer = nullptr; // the block that was opened before this one
    };

    Transport* _Transport() const { return m_Transport; }
    void _Transport(Transport* transport);
    void ResetBuffer() { m_BufPos = m_BufEnd = 0; }
    bool HasOpenBlock() const { return m_InnermostBlock; }

    /// Called with a StatusCode on every change of state.
    virtual void Status(int code) { m_Status = code; }
    [[noreturn]] virtual void RaiseException(const String& method, int error, const String& message,
                                             int osError) const;

    // An input buffer holds the bytes that precede m_TransportPos; an output buffer holds those not
    // yet written. For output, m_BufEnd matters only after the position has been moved back.
    unsigned char* m_Buffer = nullptr;
    int m_BufSize = 0;
    int m_BufPos = 0;
    int m_BufEnd = 0;
    int64 m_TransportPos = 0;
    bool m_Active = false;
    int m_Status = StatusNone;

private:
    using Hold = std::unique_lock<std::recursive_mutex>;

    /// Holds nothing unless the stream was constructed with `lock`.
    [[nodiscard]] Hold Lock() const { return m_Lock ? Hold(*m_Lock) : Hold(); }
    void EndBlocks();

    bool m_Attached = false;
    LogLevel m_ExceptionLevel = LogLevel::Error;
    Transport* m_Transport = nullptr;
    OpenBlock* m_InnermostBlock = nullptr;
    std::unique_ptr<unsigned char[]> m_OwnBuffer;
    std::unique_ptr<std::recursive_mutex> m_Lock;
};

/// The interface to a source or destination of bytes: a file, memory block, pipe or socket.
///
/// Not thread-safe, unless the subclass says otherwise.
class Stream::Transport {
public:
    virtual ~Transport() = default;

    /// Returns a name for log messages.
    virtual String GetName() const = 0;
    virtual void BeginUsing() = 0;
    virtual void CeaseUsing() = 0;
    /// Returns the new position, or a negative value if the transport cannot seek.
    virtual int64 Seek(int64 offset, SeekMode mode) = 0;
    /// Returns the number of bytes read, or 0 at the end of the input.
    virtual int Read(unsigned char* buffer, int count) = 0;
    virtual int Write(const unsigned char* buffer, int count) = 0;
    /// Blocks until data is available or, on a server, a client connects. Returns false on timeout.
    [[nodiscard]] virtual bool Poll(Timeout timeout) const = 0;
    /// Accepts a pending connection from `server` into this object.
    virtual bool Accept(Transport* server) = 0;
    virtual bool IsUsable() const = 0;
    /// Returns -1 if the size is unknown.
    virtual int64 Size() const = 0;

    /// Opens this server if necessary, waits for a connection and accepts it into `client`. Returns
    /// false on timeout.
    [[nodiscard]] bool Serve(Transport* client, Timeout timeout);

    LogLevel ExceptionLevel() const { return m_ExceptionLevel; }
    void ExceptionLevel(LogLevel level) { m_ExceptionLevel = level; }

protected:
    [[noreturn]] virtual void RaiseException(const String& method, int error, const String& message,
                                             int osError) const;

    /// Blocks until the descriptor is readable (with `write`, writable) or has an error. Returns
    /// false on timeout.
    [[nodiscard]] bool PollDescriptor(int descriptor, Timeout timeout, bool write = false) const;

private:
    LogLevel m_ExceptionLevel = LogLevel::Error;
};

/// Changes the log level for the exceptions of a stream or transport until the end of the scope.
/// Use it around operations that are expected to fail. Not thread-safe.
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
