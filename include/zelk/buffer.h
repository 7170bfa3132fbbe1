#pragma once

#include <zelk/outstream.h>
#include <zelk/signal.h>

namespace zelk {

/// A transport over one piece of memory, the caller's or its own. It doesn't grow.
class RAMBlock : public Stream::Transport {
public:
    /// Emitted each time the block has allocated new memory.
    Signal1<RAMBlock*, ThreadPolicy::LocalThreaded> Reallocated;

    /// Memory of its own, from BeginUsing on.
    explicit RAMBlock(int size = 0);
    RAMBlock(void* memory, int size);
    ~RAMBlock() override;
    RAMBlock(const RAMBlock&) = delete;
    RAMBlock& operator=(const RAMBlock&) = delete;

    /// Over the caller's memory; with none the block allocates its own in BeginUsing.
    void Set(void* memory, int size);
    /// With `owned` the block takes over memory that `malloc` made.
    void Set(void* memory, int size, bool owned);
    unsigned char* Address() const { return m_Memory; }
    /// After writing: the number of bytes written.
    virtual int64 Position() const { return m_Position; }

    String GetName() const override;
    void BeginUsing() override;
    void CeaseUsing() override;
    int64 Seek(int64 offset, Stream::SeekMode mode) override;
    int Read(unsigned char* buffer, int count) override;
    /// Writes no more than there is room for; returns how much.
    int Write(const unsigned char* buffer, int count) override;
    bool Poll(Timeout) const override { return true; }
    bool Accept(Stream::Transport*) override { return false; }
    bool IsUsable() const override { return m_Memory != nullptr; }
    int64 Size() const override { return m_Size; }

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

    /// Gives the block's own memory another size, and keeps what it holds.
    void Resize(int size);

    unsigned char* m_Memory = nullptr;
    int m_Size = 0;
    int m_Position = 0;
    bool m_Owned = false;

private:
    friend class InStream;

    int Reach(int count) const;
};

/// A piece of memory that grows as it is written.
class DynamicBuffer : public RAMBlock {
public:
    /// Size 0 means 8192 bytes. Step 0 doubles the buffer, by 64 KiB at most.
    explicit DynamicBuffer(int initialSize = 0, int growStep = 0);

    /// Makes room for at least `needed` more bytes.
    void Grow(int needed);
    int Write(const unsigned char* buffer, int count) override;

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

private:
    int m_GrowStep;
};

/// Writes the binary form of values straight into a buffer's memory.
///
/// After Close the buffer's Address and Position are the record. Without Close its length is not
/// set.
class DynamicBufferStream : public OutStream, public HasSlots<ThreadPolicy::LocalThreaded> {
public:
    explicit DynamicBufferStream(DynamicBuffer* buffer);
    ~DynamicBufferStream() override;

protected:
    void DumpBuffer() override;

private:
    void TakeMemory(RAMBlock* block);

    DynamicBuffer* m_Target;
};

/// Reads a whole file into the buffer. False when it can't be read; the reason is in the log.
[[nodiscard]] bool SLoadFile(const Path& file, DynamicBuffer& buffer);

}
