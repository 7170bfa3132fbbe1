#pragma once

#include <atomic>
#include <chrono>

#include <plonix/plonixclientapp.h>
#include <zelk/executable.h>

namespace plonix {
using namespace zelk;

struct MessengerConnectedEvt;
class ShutdownMsg;

/// The base class of the console programs that talk to the master.
///
/// Each iteration of the main loop handles one message. The program stops on a ShutdownMsg, on an
/// interrupt, and with exit code 3 if it has not connected within "-ConnectTimeout" seconds.
class PlonixClientExecutable : public PlonixClientApp, public Executable {
public:
    PlonixClientExecutable() : Executable(this) {}

    bool Startup(CommandLine& commandLine) override;
    /// Waits up to 0.1 seconds if no message is waiting.
    bool Execute() override;
    /// Prints the problem on standard error.
    void OnConnectionProblem(const String& problem) override;

    bool OnInterrupt() override;
    /// Also ends a Messenger::WaitForMessage, so that the main loop notices at once.
    int Signal(int level) override;

protected:
    /// Does nothing in a master, which waits for its clients to leave.
    void OnShutdownMsg(const std::shared_ptr<ShutdownMsg>& message);
    void OnMessengerConnectedEvt(MessengerConnectedEvt& event);

private:
    using Clock = std::chrono::steady_clock;

    void SetConnectDeadline(float seconds);

    std::atomic<Clock::time_point> m_ConnectDeadline = Clock::time_point::max();
};

}
