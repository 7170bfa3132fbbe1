#pragma once

#include <plonix/message.h>
#include <plonix/plonixclientexecutable.h>

namespace plonix {

/// The exit codes of the command-line tools. The base class adds 3 for "-ConnectTimeout".
enum ExitCode : int { k_ExitSuccess = 0, k_ExitFailure = 1, k_ExitUsage = 2 };

/// The base class of the command-line tools: connects, lets the tool send its requests, and exits
/// once the tool has called Finish and all of them have been sent.
///
/// A run that is stopped earlier, by a signal, the master or an exception, has a non-zero exit code.
///
/// Not thread-safe. All hooks and handlers run on the main thread.
class ToolApp : public PlonixClientExecutable {
public:
    bool Startup(CommandLine& commandLine) override;
    bool Execute() override;
    void Go() override;
    /// Prints the exception's origin, if standard output still works, and ends the run.
    bool OnException(const Exception* e) override;

    /// Calls `handler(message)` for every message of the class that arrives before Finish.
    template <class Msg>
    void Handle(std::invocable<const Msg&> auto handler)
    {
        Msg::s_Signal.Connect(this, [this, handler](const std::shared_ptr<Msg>& message) {
            if (!m_Finished)
                handler(*message);
        });
    }

    /// Sends a message that must have left before the program exits. It is sent exactly once; if
    /// the connection breaks just then, the master may not receive it.
    void Send(const std::shared_ptr<Message>& message);
    /// Ends the run as soon as everything has been sent. An earlier failure keeps its exit code.
    void Finish(ExitCode code = k_ExitSuccess);
    /// Makes a stop the normal end of this run, for commands that have no end of their own.
    void RunUntilStopped() { m_RunsUntilStopped = true; }

protected:
    /// Called once per connection, when the master's products have arrived, and never after Finish.
    ///
    /// After a reconnection the answers to earlier questions may be incomplete or come twice, and
    /// subscriptions are gone. Ask again for what is missing, but do not repeat a change.
    virtual void OnConnected(bool first) = 0;
    /// Called if the program is stopped while `count` messages wait to be sent.
    virtual void OnUnsentMessages(size_t count);

private:
    void OnEndOfProducts();
    /// Waits briefly. Returns true if everything has been sent.
    bool WaitUntilSent();

    std::atomic<bool> m_NewConnection = false; // set on the messenger's thread
    bool m_WasConnected = false;
    bool m_Finished = false;
    bool m_RunsUntilStopped = false;
    deque<UID> m_Unsent;
};

}
