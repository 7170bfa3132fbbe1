#include "messenger/transport/receivedframe.h"

#include <plonix/jobfactory.h>
#include <zelk/ipaddress.h>

#include "messenger/transport/messagelog.h"
#include "messenger/transport/pathtranslator.h"

namespace plonix {

ReceivedFrame::ReceivedFrame(zmq::message_t bytes) : m_Bytes(std::move(bytes))
{
    if (WouldLog(LogLevel::Debug))
        LogDebug(SFormat("Prepare to unpack a message %zu bytes", Size()));
    try {
        m_Header = ReadFrameHeader(m_Bytes.to_string_view());
    } catch (const std::exception&) {
        LogDebug("Unable to unpack message");
    }
}

unsigned int ReceivedFrame::PeerAddress() const
{
    return IPAddress::ReadNumeric(zmq_msg_gets(m_Bytes.handle(), "Peer-Address"));
}

MessagePtr ReceivedFrame::Unpack() const
{
    _CallEntry here;

    if (!IsValid())
        return nullptr;
    try {
        const JobFactory::Monitor createdJobs;
        MessagePtr message = ReadFrameBody(m_Header, m_Bytes.to_string_view());
        for (size_t i = 0, count = createdJobs.size(); i < count; ++i)
            TranslateJobPaths(*createdJobs[i]);
        DebugMessage("Unpacked: ", *message);
        return message;
    } catch (const std::exception&) {
        LogDebug("Unable to unpack message");
        return nullptr;
    }
}

}
