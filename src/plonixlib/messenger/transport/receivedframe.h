#pragma once

#include <zmq.hpp>

#include <plonix/frame.h>

#include "messenger/transport/messagequeue.h"

namespace plonix {

/// A received frame whose header has been read. The body can be unpacked later, on any thread.
///
/// Immutable. Bad content never throws.
class ReceivedFrame {
public:
    explicit ReceivedFrame(zmq::message_t bytes);

    bool IsValid() const { return m_Header.size != 0; }
    size_t Size() const { return m_Bytes.size(); }
    /// Null if a master sent the frame or its header is malformed.
    const UID& Sender() const { return m_Header.sender; }
    const UID& Type() const { return m_Header.type; }
    /// The IPv4 address that the frame came from, or IPAddress::k_None.
    unsigned int PeerAddress() const;

    /// Translates the paths of the jobs that the message carries. Returns null if the frame is
    /// malformed or of an unknown type.
    MessagePtr Unpack() const;

private:
    zmq::message_t m_Bytes;
    FrameHeader m_Header;
};

using FramePtr = std::shared_ptr<const ReceivedFrame>;

}
