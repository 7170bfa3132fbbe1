#pragma once

#include <chrono>
#include <memory>

#include <zelk/platform.h>
#include <zelk/socket.h>

namespace plonix {
using namespace zelk;

/// Asks an InfoServer for its machine's memory and processor use. Not thread-safe.
class InfoClient {
public:
    InfoClient() = default;
    explicit InfoClient(const IPPeer& server) { ConnectTo(server); }

    /// Sets the server for later queries. Sends nothing.
    void ConnectTo(const IPPeer& server);
    /// Queries the server. Returns false, and keeps the previous figures, if there is no valid
    /// answer in time. A later call can then read the answer, so a timeout of 0 never blocks. Also
    /// returns false, without asking, within a second of the last answer or failure.
    bool Receive(Timeout timeout);

    // All are 0 until the first answer.

    unsigned int TotalPhysicalMemoryMB() const { return m_Memory.totalPhysical; }
    unsigned int AvailPhysicalMemoryMB() const { return m_Memory.availPhysical; }
    unsigned int TotalVirtualMemoryMB() const { return m_Memory.totalVirtual; }
    unsigned int AvailVirtualMemoryMB() const { return m_Memory.availVirtual; }
    /// In percent.
    unsigned char CPU() const { return m_CPU; }

private:
    bool Query(Timeout timeout);

    IPPeer m_Server;
    std::unique_ptr<UDPSocket> m_Query; // waits for its answer
    std::chrono::steady_clock::time_point m_Asked;
    Platform::MemInfo m_Memory;
    unsigned char m_CPU = 0;
    std::chrono::steady_clock::time_point m_NextQuery;
};

}
