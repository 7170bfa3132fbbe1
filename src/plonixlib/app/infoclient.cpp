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
}

bool InfoClient::Receive(Timeout timeout)
{
    _CallEntry here;

    if (!m_Server.IsValidAddress() || std::chrono::steady_clock::now() <= m_NextQuery)
        return false;
    try {
        return Query(timeout);
    } catch (const Exception&) {
        LogWarning("Active InfoClient failed during information stream communication");
        return false;
    }
}

bool InfoClient::Query(Timeout timeout)
{
    // Each query has its own socket, so that it cannot read a late answer to an earlier one.
    UDPSocket socket(m_Server);
    socket.WriteString("GET");
    if (!socket.WaitForReply(timeout))
        return false;

    StatusBlock block{};
    const int size = socket.Read(reinterpret_cast<unsigned char*>(&block), sizeof block);
    if (size != sizeof block || !block.valid)
        return false;

    m_Memory = {block.totalPhysical, block.totalVirtual, block.availPhysical, block.availVirtual};
    m_CPU = block.cpu;
    m_NextQuery =
        std::chrono::steady_clock::now() + Timeout(InfoServer::k_UpdateInterval).Duration();
    return true;
}

}
