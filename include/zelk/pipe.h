#pragma once

#include <zelk/autohandle.h>
#include <zelk/stream.h>

namespace zelk {

/// An anonymous pipe to or from a child process. Read returns 0 once the write end is closed.
///
/// Not thread-safe, except that each end may be used by a different thread.
class Pipe : public Stream::Transport {
public:
    static constexpr int InvalidHandle = -1;

    void BeginUsing() override;
    void CeaseUsing() override;
    void CloseRead() { m_Read.Close(); }
    void CloseWrite() { m_Write.Close(); }

    int ReadHandle() const { return m_Read.Get(); }
    int WriteHandle() const { return m_Write.Get(); }
    /// Take ownership of `descriptor`. If `closeOld` is false, the caller owns the previous one.
    void SetReadHandle(int descriptor, bool closeOld = true);
    void SetWriteHandle(int descriptor, bool closeOld = true);

    String GetName() const override { return "Pipe"; }
    int Read(unsigned char* buffer, int count) override;
    int Write(const unsigned char* buffer, int count) override;
    /// Returns false on timeout. At end of file it closes the read end and returns false; later
    /// calls wait for the whole timeout.
    bool Poll(Timeout timeout) const override;
    int64 Seek(int64, Stream::SeekMode) override { return -1; }
    int64 Size() const override { return -1; }
    bool IsUsable() const override { return m_Read || m_Write; }
    bool Accept(Stream::Transport*) override { return false; }

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

private:
    mutable _AutoHandle m_Read; // Poll closes it at end of file
    _AutoHandle m_Write;
};

}
