#pragma once

#include <cstring>

#include <zelk/binary.h>
#include <zelk/stream.h>

namespace zelk {

class IPPeer;
class Path;
class RAMBlock;
class UID;

/// Reads text, or values in the binary format that OutStream writes.
///
/// With `binaryString`, reading past the end throws EndOfStream. Without it, reads return fewer
/// bytes and EndOfFile becomes true. Lengths in the input are validated before memory is allocated.
///
/// Not thread-safe.
class InStream : public Stream {
public:
    class Block;

    /// Thrown at the end of the input. Logged at Debug level, because callers often expect it.
    class EndOfStream : public StreamException {
    public:
        explicit EndOfStream(const String& method, LogLevel level = LogLevel::Debug);
        [[noreturn]] static void Throw(const String& method, LogLevel level = LogLevel::Debug);
    };

    explicit InStream(int bufferSize = -1, bool binaryString = false);
    InStream(unsigned char* buffer, int size, bool binaryString = false);

    // Values. Get returns the number of bytes read, except that for a UID it returns 1 or 0.

    template <StoredNumber T>
    int Get(T& value)
    {
        if constexpr (std::same_as<T, bool>) {
            unsigned char byte = 0;
            const int count = Get(byte);
            if (count > 0)
                value = byte != 0;
            return count;
        } else {
            if (m_BufEnd - m_BufPos >= static_cast<int>(sizeof(T))) {
                std::memcpy(&value, m_Buffer + m_BufPos, sizeof(T));
                m_BufPos += sizeof(T);
                return sizeof(T);
            }
            return GetBytes(&value, sizeof(T));
        }
    }
    int Get(String& text);
    /// Translates the path to this platform.
    int Get(Path& path);
    int Get(Time& time);
    int Get(UID& id);
    int Get(IPPeer& peer);
    int Get(RAMBlock& block);

    /// Sets how far the local clock is ahead of the sender's; this is added to every Time that is
    /// read. Null disables the adjustment. The stream keeps the pointer and returns the previous
    /// one.
    Time* AdjustTime(Time* adjustment);

    // Bytes

    /// Returns the number of bytes read, which is less than `count` only at the end of the input.
    int Read(void* destination, int count);
    unsigned char Read();
    unsigned char Peek();
    bool EndOfFile();
    /// Skips up to `count` bytes, but not past the end of the buffer. Returns the number skipped.
    int Skip(int count);
    void PutBack(int count);
    /// Returns the number of unread bytes in the buffer.
    unsigned int DataAvailable() const;
    /// Discards the buffer and refills it from the transport. Returns false at the end of the
    /// input, but can be called again to follow a growing file.
    virtual bool FillBuffer();

    int64 Seek(int64 offset, SeekMode mode) override;
    /// Returns the offset of the next byte to be read.
    virtual int64 Position() const { return m_TransportPos - m_BufEnd + m_BufPos; }
    String GetName() const;

    // Text. A line ends at CR, LF or CR LF.

    /// Returns the next line without its terminator. A negative `limit` allows any length.
    String Line(int limit = -1);
    /// Returns the number of bytes stored. Does not add a terminating zero.
    int Line(char* buffer, int count, bool skipEOL = true);
    int SkipLine(bool skipEOL = true);
    /// Moves back to the start of the line. Returns the distance as a negative number.
    int BackLine();
    bool EndOfLine();

    // These stop at the matching character without consuming it.

    int SkipTo(unsigned char c);
    int SkipToOneOf(const char* set);
    String UntilOneOf(const char* set, int limit = -1);
    int UntilOneOf(const char* set, char* buffer, int count);
    int BackTo(unsigned char c);
    int BackToOneOf(const char* set);

protected:
    void Status(int code) override;
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

    int DoRead(unsigned char* buffer, int count);
    int SkipEOL();

    /// Set when a read returns no data. A subclass that follows growing input clears it.
    bool m_EndOfData = false;

private:
    int GetBytes(void* value, int size);
    template <class MakeRoom>
    int ReadGrowing(int count, MakeRoom room);
    template <class Take>
    int Scan(std::string_view set, int limit, Take take);
    template <class Stop>
    int ScanBack(Stop stop);
    bool StepBack();

    bool m_BinaryString;
    Time* m_Adjustment = nullptr;
};

/// Reads a versioned block that OutStream::Marker wrote. Detach and the destructor skip the part of
/// the block that was not read.
///
/// Not thread-safe.
class InStream::Block : private Stream::OpenBlock {
public:
    Block() = default;
    [[nodiscard]] explicit Block(InStream& stream) { Attach(stream); }
    ~Block();

    /// Detaches from the current block and reads the header of the next.
    void Attach(InStream& stream);
    void Detach();

    /// Throws a StreamException if the value extends past the end of the block.
    template <class T>
    int Get(T& value)
    {
        int count = Source().Get(value);
        FailIfPastEnd();
        return count;
    }

    // These return 0 if no block is open.
    unsigned short Size() const { return m_Size; }
    signed char Revision() const { return m_Revision; }
    unsigned char Flags() const { return m_Flags; }

private:
    /// The stream is closing, so the rest of the block need not be skipped.
    void OnStreamClosing() override { Clear(); }
    void OnBufferChanged() override;
    /// Throws if no block is open.
    InStream& Source() const;
    void FailIfPastEnd() const;
    void Clear();

    int64 m_BodyStart = 0;
    unsigned short m_Size = 0;
    signed char m_Revision = 0;
    unsigned char m_Flags = 0;
};

}
