#include <plonix/frame.h>

#include <chrono>
#include <cstring>

#include <zelk/buffer.h>
#include <zelk/calltrace.h>
#include <zelk/instream.h>
#include <zelk/log.h>

namespace plonix {
namespace {

using FrameClock = int64; // milliseconds, as a Time counts them

/// A smaller difference between two clocks may be just the time that the frame was on its way.
constexpr Time k_SmallestClockDifference = std::chrono::seconds(30);

/// Reads a frame in place. Nothing is written to it, despite the casts.
class FrameStream : public InStream {
public:
    explicit FrameStream(std::string_view frame)
        : InStream(Bytes(frame), static_cast<int>(frame.size()), /*binaryString=*/true),
          m_Frame(Bytes(frame), static_cast<int>(frame.size()))
    {
        Attach(&m_Frame);
    }
    ~FrameStream() override { Close(); }

private:
    static unsigned char* Bytes(std::string_view frame)
    {
        return reinterpret_cast<unsigned char*>(const_cast<char*>(frame.data()));
    }

    RAMBlock m_Frame;
};

Time ClockDifference(Time sent, Time now)
{
    const Time difference = now - sent;
    if (difference > -k_SmallestClockDifference && difference < k_SmallestClockDifference)
        return {};

    if (WouldLog(LogLevel::Debug))
        LogDebug("Applying time delta: " + difference.FormatSpan());
    return difference;
}

}

size_t FrameSize(Message& message)
{
    return sizeof(FrameClock) + message.DoPack().size();
}

void WriteFrame(Message& message, void* out, Time now)
{
    const FrameClock clock = now.TotalMilliseconds();
    const std::string_view packed = message.DoPack();
    std::memcpy(out, &clock, sizeof clock);
    std::memcpy(static_cast<char*>(out) + sizeof clock, packed.data(), packed.size());
}

FrameHeader ReadFrameHeader(std::string_view frame, Time now)
{
    _CallEntry here;

    FrameStream in(frame);
    Time sent;
    in.Get(sent);

    FrameHeader header;
    InStream::Block block(in);
    for (UID* id : {&header.sender, &header.type, &header.messageID, &header.syncID})
        block.Get(*id);
    block.Detach();
    in.Get(header.version);

    header.clockDifference = ClockDifference(sent, now);
    header.size = in.Position();
    return header;
}

std::shared_ptr<Message> ReadFrameBody(const FrameHeader& header, std::string_view frame)
{
    _CallEntry here;

    const std::shared_ptr<Message> message = MessageFactory::CreateMessage(header.type);
    message->SetMessageID(header.messageID);
    message->SetSyncID(header.syncID);

    Time adjustment = header.clockDifference;
    FrameStream in(frame);
    in.Skip(static_cast<int>(header.size));
    in.AdjustTime(&adjustment);
    message->Unpack(in, header.version);

    message->SetPosition(frame.size());
    return message;
}

}
