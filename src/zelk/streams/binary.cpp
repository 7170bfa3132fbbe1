#include <climits>

#include <zelk/buffer.h>
#include <zelk/format.h>
#include <zelk/instream.h>
#include <zelk/ipaddress.h>
#include <zelk/log.h>
#include <zelk/outstream.h>
#include <zelk/path.h>
#include <zelk/uid.h>

namespace zelk {
namespace {

/// The most that is allocated for an untrusted length before any data has arrived.
constexpr int k_FirstChunkSize = 0x10000;

}

// Writing

int OutStream::Put(const String& text)
{
    if (!m_BinaryString)
        return PutText(text, eolRaw);

    if (std::string_view(text).size() > k_MaxStringLength)
        RaiseException("Put", Err::TooLarge,
                       SFormat("Asked to encode String (%d bytes) larger than maximum allowed (%d "
                               "bytes). ",
                               text.Length(), k_MaxStringLength),
                       0);
    const int length = text.Length();
    const int written = Put(length);
    return written + Write(text.c_str(), length);
}

int OutStream::Put(const Path& path)
{
    const int written = m_BinaryString ? Put(-1) : 0;
    return written + Put(static_cast<const String&>(path));
}

int OutStream::Put(const Time& time)
{
    return Put((time - Time(time.Offset())).TotalMilliseconds());
}

int OutStream::Put(const UID& id)
{
    return Write(id.BinaryData(), sizeof(UID));
}

int OutStream::Put(const IPPeer& peer)
{
    int written = Put(peer.m_Set);
    if (peer.m_Set) {
        written += Put(peer.m_HostName);
        written += Put(peer.m_Address);
        written += Put(peer.m_AddressKnown);
        written += Put(peer.Port());
    }
    return written;
}

int OutStream::Put(const RAMBlock& block)
{
    const int64 size = block.Position();
    const int written = Put(size);
    return written + Write(block.Address(), static_cast<int>(size));
}

void OutStream::Marker::Mark(OutStream& stream, signed char revision, unsigned char flags)
{
    Reset();
    stream.FailIfNoBuffer("OutStream::Marker::Mark()");
    // An open block prevents flushing, so the header stays contiguous in the buffer.
    Enter(stream);
    m_BodyStart = 0;
    stream.Put(revision);
    stream.Put(flags);
    stream.Put<unsigned short>(0);
    m_BodyStart = stream.m_BufPos;
}

void OutStream::Marker::Reset()
{
    if (!GetStream())
        return;

    auto& stream = static_cast<OutStream&>(*GetStream());
    Leave();
    if (m_BodyStart == 0)
        return;

    const int length = stream.m_BufPos - m_BodyStart;
    const auto size = static_cast<unsigned short>(length);
    std::memcpy(stream.m_Buffer + m_BodyStart - sizeof size, &size, sizeof size);
    if (length != size)
        LogWarning(SFormat("A block of %d bytes was written, and readers can skip no more than %d",
                           length, 0xFFFF));
}

// Reading

/// Reads up to `count` bytes. The count is untrusted, so the destination is enlarged in steps, by
/// calling `room`, as the data arrives.
template <class MakeRoom>
int InStream::ReadGrowing(int count, MakeRoom room)
{
    int total = 0;
    while (total < count) {
        const int part = std::min(count - total, std::max(total, k_FirstChunkSize));
        const int arrived = Read(room(total + part) + total, part);
        total += arrived;
        if (arrived < part)
            break;
    }
    return total;
}

int InStream::Get(String& text)
{
    text.Clear();
    int length = 0;
    const int count = Get(length);
    if (length < 0)
        RaiseException("Get", Err::BadPosition,
                       SFormat("Asked to extract String with negative length: %d. ", length), 0);
    if (length > OutStream::k_MaxStringLength)
        RaiseException("Get", Err::TooLarge,
                       SFormat("Asked to extract String (%d bytes) larger than maximum allowed (%d "
                               "bytes). ",
                               length, OutStream::k_MaxStringLength),
                       0);

    const int arrived =
        ReadGrowing(length, [&](int size) { return text.GetBufferSetLength(size); });
    text.GetBufferSetLength(arrived);
    if (arrived < length && m_BinaryString)
        EndOfStream::Throw("Get");
    return count + arrived;
}

int InStream::Get(Path& path)
{
    int translation = -1;
    String text;
    int count = Get(translation);
    count += Get(text);
    if (translation < 0) {
        path = Path(text).TranslateToLocal();
        return count;
    }

    const Path root = Path::_GetLocalRoot(translation);
    path = (root / text).MakeSlashesLocal();
    if (root.Empty())
        LogWarning(SFormat("Unable to find a local root for translation index %d. Resulting Path: ",
                           translation)
                   + path);
    return count;
}

int InStream::Get(Time& time)
{
    int64 value = 0;
    const int count = Get(value);
    time = Time(value);
    if (value != 0 && m_Adjustment) {
        time += *m_Adjustment;
        time.SetOffset(m_Adjustment->TotalMilliseconds());
    }
    return count;
}

int InStream::Get(UID& id)
{
    const bool whole = id.FromStream(*this);
    if (!whole && m_BinaryString)
        EndOfStream::Throw("Get");
    return whole;
}

int InStream::Get(IPPeer& peer)
{
    peer.Reset();
    bool set = false;
    int count = Get(set);
    if (!set)
        return count;

    unsigned short port = 0;
    count += Get(peer.m_HostName);
    count += Get(peer.m_Address);
    count += Get(peer.m_AddressKnown);
    count += Get(port);
    peer.SetPort(port);
    if (peer.m_Address == 0 && !peer.m_HostName.Empty())
        peer.m_AddressKnown = false;
    return count;
}

int InStream::Get(RAMBlock& block)
{
    int64 size = 0;
    const int count = Get(size);
    if (size < 0)
        RaiseException("Get", Err::BadPosition,
                       SFormat("Asked to extract a block with negative length: %lld. ", size), 0);
    if (size > INT_MAX)
        RaiseException("Get", Err::TooLarge,
                       SFormat("Asked to extract a block (%lld bytes) larger than maximum allowed "
                               "(%d bytes). ",
                               size, INT_MAX),
                       0);

    block.Set(nullptr, 0, true);
    const int arrived = ReadGrowing(static_cast<int>(size), [&](int wanted) {
        block.Resize(wanted);
        return block.Address();
    });
    if (arrived < size)
        EndOfStream::Throw("Get");
    return count + arrived;
}

InStream::Block::~Block()
{
    try {
        Detach();
    } catch (const std::exception&) {
        // The transport has logged the error, and the next read will fail as well.
    }
}

void InStream::Block::Attach(InStream& stream)
{
    Detach();
    stream.Get(m_Revision);
    stream.Get(m_Flags);
    stream.Get(m_Size);
    m_BodyStart = stream.Position();
    Enter(stream);
}

void InStream::Block::Detach()
{
    if (!GetStream())
        return;

    InStream& stream = Source();
    int64 left = m_BodyStart + m_Size - stream.Position();
    Clear();
    // Skip would seek on an unbuffered stream, which pipes do not support.
    char rest[4096];
    while (left > 0 && !stream.m_EndOfData)
        left -= stream.Read(rest, static_cast<int>(std::min<int64>(left, sizeof rest)));
}

void InStream::Block::Clear()
{
    Leave();
    m_Size = 0;
    m_Revision = 0;
    m_Flags = 0;
}

void InStream::Block::OnBufferChanged()
{
    Source().FailIfNoBuffer("InStream::Block::_BufferChanged");
}

InStream& InStream::Block::Source() const
{
    if (!GetStream())
        StreamException::Throw("InStream::Block", "Get", Err::WrongState,
                               "Cannot Get from a Detached InStream::Block", 0, String::Null,
                               LogLevel::Error);
    return static_cast<InStream&>(*GetStream());
}

void InStream::Block::FailIfPastEnd() const
{
    const InStream& stream = Source();
    if (stream.Position() > m_BodyStart + m_Size)
        StreamException::Throw("InStream::Block", "Get", Err::TooLarge,
                               "Attempted to read past the end of a Block of stream data", 0,
                               String::Null, stream.ExceptionLevel());
}

}
