#pragma once

#include <cstring>

#include <zelk/binary.h>
#include <zelk/stream.h>

namespace zelk {

class IPPeer;
class Path;
class RAMBlock;
class UID;

/// Reads the system's binary form of values (see OutStream), or text.
///
/// With the binary-string flag the end of the data throws EndOfStream; without it reads come back
/// short and EndOfFile turns true. Counts in the data are checked before anything is allocated.
class InStream : public Stream {
public:
    class Block;

    /// The end of the data. Logged at Debug: it may be expected.
    class EndOfStream : public StreamException {
    public:
        explicit EndOfStream(const String& method, LogLevel level = LogLevel::Debug);
        [[noreturn]] static void Throw(const String& method, LogLevel level = LogLevel::Debug);
    };

    explicit InStream(int bufferSize = -1, bool binaryString = false);
    InStream(unsigned char* buffer, int size, bool binaryString = false);

    // Values. Numbers and texts return the bytes read, an identifier whether it came whole.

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
    /// The path as this machine reaches it.
    int Get(Path& path);
    int Get(Time& time);
    int Get(UID& id);
    int Get(IPPeer& peer);
    int Get(RAMBlock& block);

    /// How far this machine's clock is ahead of the sender's: added to every time that is read.
    /// Null for none. The stream keeps the pointer; returns the one before.
    Time* AdjustTime(Time* adjustment);

    // Bytes

    /// The bytes read: fewer than `count` at the end of the data.
    int Read(void* destination, int count);
    unsigned char Read();
    unsigned char Peek();
    bool EndOfFile();
    /// Skips up to `count` bytes, but no more than are buffered; returns how many.
    int Skip(int count);
    void PutBack(int count);
    /// What can be read without asking the transport.
    unsigned int DataAvailable() const;
    /// Reads the next part of the data over the present one; DataAvailable tells how much came. At
    /// the end of a file that grows it can be called again and again.
    virtual bool FillBuffer();

    int64 Seek(int64 offset, SeekMode mode) override;
    /// Where the next byte comes from.
    virtual int64 Position() const { return m_TransportPos - m_BufEnd + m_BufPos; }
    String GetName() const;

    // Text. A line ends at CR, LF or CR LF.

    /// A line without its end; -1: of any length.
    String Line(int limit = -1);
    /// Returns the number of bytes stored; no zero is added.
    int Line(char* buffer, int count, bool skipEOL = true);
    int SkipLine(bool skipEOL = true);
    /// Goes back to the start of the line; returns the bytes moved, as a negative number.
    int BackLine();
    bool EndOfLine();

    // These leave the character that they look for unread.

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

    /// The last read brought nothing. Who follows data that grows clears it to read on.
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

/// Reads a versioned block (see OutStream::Marker). When it ends, the rest of it is skipped.
class InStream::Block : private Stream::OpenBlock {
public:
    Block() = default;
    [[nodiscard]] explicit Block(InStream& stream) { Attach(stream); }
    ~Block();

    /// Ends the open block and reads the next one's header.
    void Attach(InStream& stream);
    void Detach();

    /// Reads a value that must lie within the block.
    template <class T>
    int Get(T& value)
    {
        int count = Source().Get(value);
        FailIfPastEnd();
        return count;
    }

    // 0 when no block is open
    unsigned short Size() const { return m_Size; }
    signed char Revision() const { return m_Revision; }
    unsigned char Flags() const { return m_Flags; }

private:
    /// Where the stream stands matters no more.
    void StreamEnds() override { Forget(); }
    void BufferChanged() override;
    /// Throws when no block is open.
    InStream& Source() const;
    void FailIfPastEnd() const;
    void Forget();

    int64 m_BodyStart = 0;
    unsigned short m_Size = 0;
    signed char m_Revision = 0;
    unsigned char m_Flags = 0;
};

}
