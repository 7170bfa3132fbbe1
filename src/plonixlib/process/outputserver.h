#pragma once

#include <memory>

#include <zelk/socket.h>
#include <zelk/thread.h>

namespace plonix {

using namespace zelk;

class OutputHistory;

/// What a viewer asks for. It sends two little-endian 32-bit words: its version, then this.
enum class OutputRequest : unsigned int { New = 0, All = 1 };

/// Serves a running unit's output to viewers over TCP, on a port that the kernel chooses.
///
/// A viewer receives the title and, on request, the earlier lines, all ending with CR LF; then each
/// new line, ending with LF. Every viewer has its own thread, so none can delay the unit or another
/// viewer. One that stops reading is disconnected.
///
/// Thread-safe.
class OutputServer {
public:
    /// Throws if the server cannot listen.
    explicit OutputServer(const String& title);
    /// Does not block. The viewers receive the rest of the output and are then disconnected.
    ~OutputServer();
    OutputServer(const OutputServer&) = delete;
    OutputServer& operator=(const OutputServer&) = delete;

    /// "host:port"
    const String& Peer() const { return m_Peer; }
    unsigned long ThreadID() const { return m_Listener->ThreadID(); }

    /// Takes lines that each end with LF. Throws if they cannot be stored.
    void Send(std::string_view lines);

private:
    const std::shared_ptr<OutputHistory> m_History;
    String m_Peer;
    std::shared_ptr<Thread> m_Listener;
};

/// Connects a viewer's socket to an OutputServer. On failure, resets the socket and throws.
void ConnectToOutput(TCPSocket& socket, const IPPeer& server, OutputRequest request);

}
