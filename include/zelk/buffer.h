#pragma once

#include <zelk/outstream.h>
#include <zelk/signal.h>

namespace zelk {

/// A transport over a fixed-size block of memory, either the caller's or its own.
///
/// Not thread-safe.
class RAMBlock : public Stream::Transport {
public:
    /// Emitted each time the block has allocated new memory.
    Signal1<RAMBlock*, ThreadPolicy::LocalThreaded> Reallocated;

    /// BeginUsing allocates the memory.
    explicit RAMBlock(int size = 0);
    RAMBlock(void* memory, int size);
    ~RAMBlock() override;
    RAMBlock(const RAMBlock&) = delete;
    RAMBlock& operator=(const RAMBlock&) = delete;

    /// Uses the caller's memory. If `memory` is null, BeginUsing allocates it.
    void Set(void* memory, int size);
    /// If `owned` is true, takes ownership of `memory`, which must come from `malloc`.
    void Set(void* memory, int size, bool owned);
    unsigned char* Address() const { return m_Memory; }
    /// After writing, this is the number of bytes written.
    virtual int64 Position() const { return m_Position; }

    String GetName() const override;
    void BeginUsing() override;
    void CeaseUsing() override;
    int64 Seek(int64 offset, Stream::SeekMode mode) override;
    int Read(unsigned char* buffer, int count) override;
    /// Writes as much as fits and returns the number of bytes written.
    int Write(const unsigned char* buffer, int count) override;
    bool Poll(Timeout) const override { return true; }
    bool Accept(Stream::Transport*) override { return false; }
    bool IsUsable() const override { return m_Memory != nullptr; }
    int64 Size() const override { return m_Size; }

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

    /// Reallocates the block and keeps its contents. The block owns the new memory.
    void Resize(int size);

    unsigned char* m_Memory = nullptr;
    int m_Size = 0;
    int m_Position = 0;
    bool m_Owned = false;

private:
    friend class InStream;

    int ClampToRemaining(int count) const;
};

/// A block of memory that grows as it is written.
///
/// Not thread-safe.
class DynamicBuffer : public RAMBlock {
public:
    /// Size 0 means 8192 bytes. Step 0 doubles the size, but adds at most 64 KiB at a time.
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

/// An OutStream that writes directly into a DynamicBuffer, without an intermediate copy.
///
/// Call Close before using the buffer's Address and Position; only Close updates the position.
///
/// Not thread-safe.
class DynamicBufferStream : public OutStream, public HasSlots<ThreadPolicy::LocalThreaded> {
public:
    explicit DynamicBufferStream(DynamicBuffer* buffer);
    ~DynamicBufferStream() override;

protected:
    void DumpBuffer() override;

private:
    void OnReallocated(RAMBlock* block);

    DynamicBuffer* m_Target;
};

/// Reads a whole file into the buffer. On failure, logs the reason and returns false.
[[nodiscard]] bool SLoadFile(const Path& file, DynamicBuffer& buffer);

}
