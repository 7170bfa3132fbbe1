#pragma once

#include <atomic>

#include <zelk/executable.h>
#include <zelk/trigger.h>

#include "base/host.h"

namespace plonix {

/// The real program's host: sends through the messengers, and passes requests to the main loop.
///
/// Thread-safe.
class NetworkHost final : public Host {
public:
    explicit NetworkHost(Executable& program) : m_Program(program) {}

    Client FindClient(const UID& id) const override;
    bool IsClientAlive(const UID& id) const override;
    void SendTo(const Client& client, const std::shared_ptr<Message>& message) override;
    void SendToAll(const std::shared_ptr<Message>& message, Audience audience) override;
    void SendToPrimary(const std::shared_ptr<Message>& message) override;

    bool IsRunning() const override;
    void RequestStop() override;
    void RequestStopAfterLastClient() override;
    void RequestResignation() override;

    // The main loop's side

    /// Stops the program if a farm-wide shutdown has been ordered and no client is left. Waits only
    /// a limited time for those that do not leave.
    void StopIfLastClientLeft();
    [[nodiscard]] bool TakeResignationRequest() { return m_Resign.exchange(false); }

    /// Returns true if Wake ended the wait.
    bool Sleep(Timeout timeout) const { return m_Woken.Wait(timeout); }
    /// Ends the current or the next Sleep, and Messenger::WaitForMessage.
    void Wake();

private:
    using TimePoint = std::chrono::steady_clock::time_point;

    Executable& m_Program;
    Trigger m_Woken;
    std::atomic<TimePoint> m_ShutdownOrdered = TimePoint::max(); // for the whole farm
    std::atomic<bool> m_Resign = false;
};

}
