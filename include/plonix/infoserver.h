#pragma once

#include <array>
#include <chrono>

#include <zelk/socket.h>
#include <zelk/thread.h>
#include <zelk/trigger.h>

namespace plonix {
using namespace zelk;

/// A thread that answers every UDP datagram with this machine's memory and processor use. See
/// InfoClient for the other end.
///
/// Each time it has bound its port, it triggers InfoServerStartedEvt, whose handlers can read
/// LocalPeer. Otherwise only the members of Thread may be used while it runs.
class InfoServer final : public Thread,
                         public UDPSocketListener,
                         public HasSlots<ThreadPolicy::LocalThreaded> {
public:
    /// The size of an answer, in bytes.
    static constexpr unsigned int k_BlockSize = 18;
    /// The number of seconds for which the same answer is sent.
    static constexpr float k_UpdateInterval = 1;

    /// With port 0 the kernel chooses a port.
    explicit InfoServer(unsigned short port = 0, bool hostToNetwork = true);
    /// Stops the thread and waits for it.
    ~InfoServer() override;

private:
    bool Execute() override;
    bool OnException(const Exception* e) override;
    void Cleanup() override;
    void OnRunLevel(Thread*);

    /// Rebuilds the answer if it is out of date.
    void GetNewStatus();
    /// Ends the thread's wait for a query.
    void Wake() const;

    std::array<unsigned char, k_BlockSize> m_Block{};
    std::chrono::steady_clock::time_point m_NextUpdate;
    std::atomic<unsigned short> m_BoundPort = 0;
    Trigger m_RunLevelChanged;
};

}
