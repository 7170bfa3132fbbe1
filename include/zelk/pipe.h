#pragma once

#include <zelk/autohandle.h>
#include <zelk/stream.h>

namespace zelk {

/// The transport over an anonymous pipe, to or from a child process.
///
/// The reader sees the writer's end of the pipe as the end of the data.
class Pipe : public Stream::Transport {
public:
    static constexpr int InvalidHandle = -1;

    void BeginUsing() override;
    void CeaseUsing() override;
    void CloseRead() { m_Read.Close(); }
    void CloseWrite() { m_Write.Close(); }

    int ReadHandle() const { return m_Read.Get(); }
    int WriteHandle() const { return m_Write.Get(); }
    /// The pipe will close the descriptor. Without `closeOld` the caller keeps the one before.
    void SetReadHandle(int descriptor, bool closeOld = true);
    void SetWriteHandle(int descriptor, bool closeOld = true);

    String GetName() const override { return "Pipe"; }
    int Read(unsigned char* buffer, int count) override;
    int Write(const unsigned char* buffer, int count) override;
    /// False when nothing came in time, and at the end of the data: the read end is then closed, and
    /// later calls only let the time pass.
    bool Poll(Timeout timeout) const override;
    int64 Seek(int64, Stream::SeekMode) override { return -1; }
    int64 Size() const override { return -1; }
    bool IsUsable() const override { return m_Read || m_Write; }
    bool Accept(Stream::Transport*) override { return false; }

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

private:
    mutable _AutoHandle m_Read; // a poll that finds the end of the data closes it
    _AutoHandle m_Write;
};

}
