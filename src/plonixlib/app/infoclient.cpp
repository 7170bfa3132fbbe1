#include <plonix/infoclient.h>

#include <plonix/infoserver.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "app/statusblock.h"

namespace plonix {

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
        LogWarning("Active InfoClient failed during information stream communication");
        return false;
    }
}

bool InfoClient::Query(Timeout timeout)
{
    // A query or its answer can be lost, so it is repeated.
    const auto now = std::chrono::steady_clock::now();
    if (!m_Query || now - m_Asked > Timeout(InfoServer::k_UpdateInterval).Duration()) {
        m_Query = std::make_unique<UDPSocket>(m_Server);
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
    m_NextQuery =
        std::chrono::steady_clock::now() + Timeout(InfoServer::k_UpdateInterval).Duration();
    return true;
}

}
