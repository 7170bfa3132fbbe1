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

/// Writes the system's binary form of values, or text.
///
/// Put writes a value, and a reader Gets the same types in the same order. Numbers are
/// little-endian, without tags or padding. With the binary-string flag a text goes with its length
/// in front, without it as its bytes alone.
class OutStream : public Stream {
public:
    class Marker;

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
    /// What was written into the block so far.
    int Put(const RAMBlock& block);
    /// Anything else has no binary form: neither pointers nor numbers of other types.
    template <class T>
        requires(std::is_scalar_v<T> && !StoredNumber<T> && !std::convertible_to<T, const char*>)
    int Put(T value) = delete;

    /// Writes a text with each LF as the given line end; `eolRaw` changes nothing.
    int Put(const char* text, eolType type);
    int PutLine(const String& text, eolType type = eolCRLF);
    int PutEOL(eolType type = eolCRLF);

    int Write(const void* source, int count);

    void Flush() override;
    /// Where the next byte goes.
    virtual int64 Position() const { return m_TransportPos + m_BufPos; }

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

    /// Hands the buffered bytes to the transport.
    virtual void DumpBuffer();
    int DoWrite(const unsigned char* source, int count);

    /// For a terminal or pipe: text gets this machine's line ends, whatever is asked for.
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

/// Writes a versioned block: a revision, flags and the size of what follows until the marker ends.
///
/// Older readers skip what they don't know at the end of a block, so a record can grow: append
/// fields and raise the revision. Blocks nest. The stream needs a buffer, which grows to hold the
/// open block and can't be flushed until it has ended.
class OutStream::Marker : private Stream::OpenBlock {
public:
    Marker() = default;
    [[nodiscard]] Marker(OutStream& stream, signed char revision, unsigned char flags = 0)
    {
        Mark(stream, revision, flags);
    }
    ~Marker() { Reset(); }

    /// Ends the open block and begins another.
    void Mark(OutStream& stream, signed char revision, unsigned char flags = 0);
    /// Ends the block.
    void Reset();

private:
    void StreamEnds() override { Reset(); }

    int m_BodyStart = 0;
};

}
