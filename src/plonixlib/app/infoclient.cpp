#include <plonix/infoclient.h>

#include <plonix/infoserver.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "app/statusblock.h"

namespace plonix {
namespace {

constexpr std::chrono::nanoseconds k_Interval = Timeout(InfoServer::k_UpdateInterval).Duration();

}

void InfoClient::ConnectTo(const IPPeer& server)
{
    LogInfo("Connecting to InfoServer: " + server.PeerAsString());
    m_Server = server;
    m_Query.reset();
}

bool InfoClient::Receive(Timeout timeout)
{
    _CallEntry here;

    if (!m_Server.IsValidAddress() || std::chrono::steady_clock::now() <= m_NextQuery)
        return false;
    try {
        return Query(timeout);
    } catch (const Exception&) {
        m_Query.reset();
        m_NextQuery = std::chrono::steady_clock::now() + k_Interval;
        LogWarning("Active InfoClient failed during information stream communication");
        return false;
    }
}

bool InfoClient::Query(Timeout timeout)
{
    // A query or its answer can be lost, so it is repeated.
    const auto now = std::chrono::steady_clock::now();
    if (!m_Query || now - m_Asked > k_Interval) {
        // A dead name server must not hold up a caller that does not wait.
        const auto address =
            IPAddress::OfPeer(m_Server.HostName(), IPAddress::k_None, now + timeout.Duration());
        if (!address) {
            LogDebug("No address is known for InfoServer: " + m_Server.PeerAsString());
            m_NextQuery = now + k_Interval;
            return false;
        }
        m_Query = std::make_unique<UDPSocket>(IPPeer(*address, m_Server.Port()));
        m_Query->WriteString("GET");
        m_Asked = now;
    }
    if (!m_Query->WaitForReply(timeout))
        return false;

    StatusBlock block{};
    const int size = m_Query->Read(reinterpret_cast<unsigned char*>(&block), sizeof block);
    m_Query.reset();
    if (size != sizeof block || !block.valid)
        return false;

    m_Memory = {block.totalPhysical, block.totalVirtual, block.availPhysical, block.availVirtual};
    m_CPU = block.cpu;
    m_NextQuery = std::chrono::steady_clock::now() + k_Interval;
    return true;
}

}
