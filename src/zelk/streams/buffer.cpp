#include <zelk/buffer.h>

#include <climits>
#include <cstdint>
#include <cstdlib>
#include <new>

#include <zelk/bufferedfile.h>
#include <zelk/filestream.h>
#include <zelk/format.h>

namespace zelk {
namespace {

constexpr int k_InitialSize = 8192;
constexpr int k_MaxGrowStep = 0x10000;

}

RAMBlock::RAMBlock(int size) : m_Size(std::max(size, 0)), m_Owned(true) {}

RAMBlock::RAMBlock(void* memory, int size)
{
    Set(memory, size, false);
}

RAMBlock::~RAMBlock()
{
    RAMBlock::CeaseUsing();
}

void RAMBlock::Set(void* memory, int size)
{
    Set(memory, size, !memory);
}

void RAMBlock::Set(void* memory, int size, bool owned)
{
    CeaseUsing();
    m_Memory = static_cast<unsigned char*>(memory);
    m_Size = std::max(size, 0);
    m_Position = std::min(m_Position, m_Size);
    m_Owned = owned;
}

void RAMBlock::Resize(int size)
{
    void* memory = std::realloc(m_Owned ? m_Memory : nullptr, std::max(size, 1));
    if (!memory)
        throw std::bad_alloc();
    if (!m_Owned && m_Memory)
        std::memcpy(memory, m_Memory, std::min(size, m_Size));
    m_Memory = static_cast<unsigned char*>(memory);
    m_Size = size;
    m_Owned = true;
    Reallocated.Emit(this);
}

String RAMBlock::GetName() const
{
    return SFormat("RAMBlock 0x%08X %d",
                   static_cast<unsigned int>(reinterpret_cast<std::uintptr_t>(m_Memory)), m_Size);
}

void RAMBlock::BeginUsing()
{
    m_Position = 0;
    if (!m_Owned || m_Size == 0)
        return;
    std::free(std::exchange(m_Memory, nullptr));
    Resize(m_Size);
}

void RAMBlock::CeaseUsing()
{
    if (m_Owned)
        std::free(m_Memory);
    m_Memory = nullptr;
    m_Size = 0;
}

int64 RAMBlock::Seek(int64 offset, Stream::SeekMode mode)
{
    switch (mode) {
    case Stream::FromBegin: break;
    case Stream::FromCurrent: offset += m_Position; break;
    case Stream::FromEnd: offset = m_Size - offset; break;
    default: offset = 0;
    }
    return m_Position = static_cast<int>(std::clamp<int64>(offset, 0, m_Size));
}

int RAMBlock::Read(unsigned char* buffer, int count)
{
    count = ClampToRemaining(count);
    if (count > 0 && buffer != m_Memory + m_Position)
        std::memcpy(buffer, m_Memory + m_Position, count);
    m_Position += count;
    return count;
}

int RAMBlock::Write(const unsigned char* buffer, int count)
{
    count = ClampToRemaining(count);
    // A stream that uses this memory as its buffer has already stored the bytes.
    if (count > 0 && buffer != m_Memory + m_Position)
        std::memcpy(m_Memory + m_Position, buffer, count);
    m_Position += count;
    return count;
}

/// Limits `count` to the number of bytes between the position and the end.
int RAMBlock::ClampToRemaining(int count) const
{
    return m_Memory ? std::clamp(count, 0, m_Size - m_Position) : 0;
}

void RAMBlock::RaiseException(const String& method, int error, const String& message,
                              int osError) const
{
    TransportException::Throw("RAMBlock", method, error, message, ExceptionLevel(), osError);
}

DynamicBuffer::DynamicBuffer(int initialSize, int growStep)
    : RAMBlock(initialSize > 0 ? initialSize : k_InitialSize),
      m_GrowStep(growStep)
{
}

void DynamicBuffer::Grow(int needed)
{
    if (needed <= 0)
        return;
    if (needed > INT_MAX - m_Size)
        RaiseException("Grow", Err::TooLarge, "A buffer can't hold more than 2 GB", 0);

    int64 step = m_GrowStep;
    if (step <= 0)
        step = m_Size > 0 ? std::min(m_Size, k_MaxGrowStep) : k_InitialSize;
    const int64 size = m_Size + (needed + step - 1) / step * step;
    Resize(static_cast<int>(std::min<int64>(size, INT_MAX)));
}

int DynamicBuffer::Write(const unsigned char* buffer, int count)
{
    if (!m_Memory)
        RaiseException("Write", Err::WrongState, "No memory block to write to", 0);
    Grow(count - (m_Size - m_Position));
    return RAMBlock::Write(buffer, count);
}

void DynamicBuffer::RaiseException(const String& method, int error, const String& message,
                                   int osError) const
{
    TransportException::Throw("DynamicBuffer", method, error, message, ExceptionLevel(), osError);
}

DynamicBufferStream::DynamicBufferStream(DynamicBuffer* buffer) : OutStream(0), m_Target(buffer)
{
    buffer->Reallocated.Connect(this, &DynamicBufferStream::OnReallocated);
    buffer->BeginUsing();
    Attach(buffer);
}

DynamicBufferStream::~DynamicBufferStream()
{
    DisconnectAll();
}

void DynamicBufferStream::DumpBuffer()
{
    // The bytes are already in the target, so the final write only advances its position.
    if (m_Status == StatusDetaching)
        OutStream::DumpBuffer();
    else
        m_Target->Grow(1);
}

/// The new memory already holds the bytes written so far.
void DynamicBufferStream::OnReallocated(RAMBlock* block)
{
    m_Buffer = block->Address();
    m_BufSize = static_cast<int>(block->Size());
}

bool SLoadFile(const Path& file, DynamicBuffer& buffer)
{
    try {
        InFile in(file, false, 0);
        buffer.BeginUsing();
        for (;;) {
            if (buffer.Position() == buffer.Size())
                buffer.Grow(1);
            // Read directly into the buffer, so that Write only advances the position.
            unsigned char* end = buffer.Address() + buffer.Position();
            const int room = static_cast<int>(buffer.Size() - buffer.Position());
            const int count = in.Read(end, room);
            if (count == 0)
                return true;
            buffer.Write(end, count);
        }
    } catch (const Exception&) {
        return false;
    }
}

BufferedFile::BufferedFile(const Path& file) : m_File(file), m_Loaded(SLoadFile(file, *this)) {}

String BufferedFile::GetName() const
{
    return m_Loaded ? m_File : "Not loaded";
}

}
