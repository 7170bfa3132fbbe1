#include <plonix/plonixclientexecutable.h>

#include <plonix/appevents.h>
#include <plonix/clientmessages.h>
#include <plonix/messenger.h>
#include <zelk/console.h>
#include <zelk/log.h>
#include <zelk/timeout.h>

namespace plonix {

bool PlonixClientExecutable::Startup(CommandLine& commandLine)
{
    ShutdownMsg::s_Signal.Connect(this, &PlonixClientExecutable::OnShutdownMsg);
    if (!IsTheMaster()) {
        MessengerConnectedEvt::AddHandler(this, &PlonixClientExecutable::OnMessengerConnectedEvt);
        SetConnectDeadline(commandLine.GetArgument("ConnectTimeout", 0).Float32());
    }
    return PlonixClientApp::Startup(commandLine);
}

void PlonixClientExecutable::SetConnectDeadline(float seconds)
{
    if (!(seconds > 0))
        return;
    const auto timeout = Timeout(seconds).Duration();
    m_ConnectDeadline = Clock::now() + timeout;
    LogSystem("Application will automatically terminate not connected by "
              + (Time::CurrentTime() + timeout).Format());
}

bool PlonixClientExecutable::Execute()
{
    constexpr int k_ConnectTimedOut = 3;

    if (Clock::now() > m_ConnectDeadline.load() && !IsConnected()) {
        stdErr.PutLine("Timed out connecting to the Master");
        LogSystem("Application aborted because no connection was made before timeout period "
                  "elapsed.");
        ReturnCode(k_ConnectTimedOut);
        return false;
    }
    // A worker can be idle for days, and nothing in its loop is urgent while it is connected.
    using namespace std::chrono_literals;
    if (!DispatchMessage())
        Messenger::WaitForMessage(IsAnEngine() && IsConnected() ? 1000ms : 100ms);
    return true;
}

void PlonixClientExecutable::OnConnectionProblem(const String& problem)
{
    stdErr.PutLine(problem);
}

bool PlonixClientExecutable::OnInterrupt()
{
    LogSystem("Shutting down due to interrupt");
    Signal(0);
    return true;
}

int PlonixClientExecutable::Signal(int level)
{
    const int previous = Executable::Signal(level);
    Messenger::InterruptWait();
    return previous;
}

void PlonixClientExecutable::OnShutdownMsg(const std::shared_ptr<ShutdownMsg>&)
{
    // A master has its own handler, which can refuse the request and waits for its clients.
    if (IsMasterComponentProcess())
        return;
    LogSystem("Received Shutdown request");
    Signal(0);
}

void PlonixClientExecutable::OnMessengerConnectedEvt(MessengerConnectedEvt&)
{
    m_ConnectDeadline = Clock::time_point::max();
}

}
