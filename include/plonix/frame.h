#pragma once

#include <string_view>

#include <plonix/message.h>
#include <zelk/time.h>

/// The frame in which a message travels. Integers are little-endian.
///
///     offset  size
///          0     8  the sender's clock
///          8     4  block header: revision 0, flags 0, size 64 (readers skip any excess)
///         12    16  sender ID; null if a master sends
///         28    16  type ID
///         44    16  message ID
///         60    16  sync ID
///         76     4  version word
///         80        body
namespace plonix {

/// Packs the message if necessary, and throws if that fails.
size_t FrameSize(Message& message);
/// Writes FrameSize bytes to `out`.
void WriteFrame(Message& message, void* out, Time now = Time::CurrentTime());

struct FrameHeader {
    Time clockDifference; ///< How far our clock is ahead of the sender's; zero below 30 seconds.
    UID sender;
    UID type;
    UID messageID;
    UID syncID;
    unsigned version = 0;
    size_t size = 0; ///< The offset of the body.
};

/// Cheap: creates no message and does not check the type. `now` is when the frame arrived. Throws
/// if the header is malformed.
FrameHeader ReadFrameHeader(std::string_view frame, Time now = Time::CurrentTime());

/// Creates and unpacks the message, with its times on our clock. `frame` is the whole frame again.
/// Throws if the type is not registered or the body is malformed.
std::shared_ptr<Message> ReadFrameBody(const FrameHeader& header, std::string_view frame);

}
