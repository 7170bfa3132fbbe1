#pragma once

#include <cstring>
#include <type_traits>

#include <zelk/binary.h>
#include <zelk/stream.h>

namespace zelk {

class IPPeer;
class Path;
class RAMBlock;
class UID;

/// Writes text, or values in the Plonix binary format.
///
/// The format has no type tags, so the reader must Get the same types in the same order. Numbers
/// are little-endian and unpadded. With `binaryString`, a string is preceded by its length.
///
/// Not thread-safe.
class OutStream : public Stream {
public:
    class Marker;

    /// The size in bytes of the longest string in the binary format. Put throws for a longer one.
    static constexpr int k_MaxStringLength = 0x100000;

    explicit OutStream(int bufferSize = -1, bool binaryString = true, bool flushAtEOL = false);
    OutStream(unsigned char* buffer, int size, bool binaryString = true, bool flushAtEOL = false);

    // All return the number of bytes written.

    template <StoredNumber T>
    int Put(T value)
    {
        // A single byte may be a line feed.
        const bool direct = m_Active && (sizeof(T) > 1 || !m_FlushAtEOL);
        if (direct && m_BufSize - m_BufPos >= static_cast<int>(sizeof(T))) {
            std::memcpy(m_Buffer + m_BufPos, &value, sizeof(T));
            m_BufPos += sizeof(T);
            return sizeof(T);
        }
        return PutBytes(&value, sizeof(T));
    }
    int Put(char c) { return Put(static_cast<unsigned char>(c)); }
    int Put(const String& text);
    int Put(const char* text) { return Put(String(text)); }
    int Put(const Path& path);
    int Put(const Time& time);
    int Put(const UID& id);
    int Put(const IPPeer& peer);
    /// Writes the block's contents up to its position.
    int Put(const RAMBlock& block);
    /// Pointers, enumerations and other numeric types have no binary format.
    template <class T>
        requires(std::is_scalar_v<T> && !StoredNumber<T> && !std::convertible_to<T, const char*>)
    int Put(T value) = delete;

    /// Replaces each LF with the given line ending; `eolRaw` leaves it unchanged.
    int Put(const char* text, eolType type);
    int PutLine(const String& text, eolType type = eolCRLF);
    int PutEOL(eolType type = eolCRLF);

    int Write(const void* source, int count);

    void Flush() override;
    /// Returns the offset of the next byte to be written.
    virtual int64 Position() const { return m_TransportPos + m_BufPos; }

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

    /// Writes the buffered bytes to the transport.
    virtual void DumpBuffer();
    virtual int DoWrite(const unsigned char* source, int count);

    /// Makes all text output use LF, whichever line ending the caller requests.
    void UseLocalEOL() { m_LocalEOL = true; }

private:
    int PutBytes(const void* value, int size);
    int PutText(std::string_view text, eolType type);
    void EndLine();
    void GrowBuffer();

    bool m_BinaryString;
    bool m_FlushAtEOL;
    bool m_LocalEOL = false;
};

/// Writes a versioned block: a header with a revision, flags and a size, followed by everything
/// that is written during the marker's lifetime. Blocks can nest.
///
/// Readers skip unknown data at the end of a block, so a record can be extended by appending fields
/// and incrementing the revision. The stream must be buffered. Its buffer grows to hold the open
/// block and cannot be flushed until the block ends.
///
/// Not thread-safe.
class OutStream::Marker : private Stream::OpenBlock {
public:
    Marker() = default;
    [[nodiscard]] Marker(OutStream& stream, signed char revision, unsigned char flags = 0)
    {
        Mark(stream, revision, flags);
    }
    ~Marker() { Reset(); }

    /// Ends the current block and starts a new one.
    void Mark(OutStream& stream, signed char revision, unsigned char flags = 0);
    /// Ends the block.
    void Reset();

private:
    void OnStreamClosing() override { Reset(); }

    int m_BodyStart = 0;
};

}
