#include "messenger/client/clientthread.h"

#include <plonix/appevents.h>
#include <plonix/appqueries.h>
#include <plonix/clientmessages.h>
#include <zelk/platform.h>

#include "messenger/client/clientsession.h"

namespace plonix {

ClientThread& ClientThread::Instance()
{
    static ClientThread& instance = *new ClientThread;
    return instance;
}

void ClientThread::Start()
{
    m_State.outbox.BeginRun();
    if (Thread::Start())
        LogDebug("Starting the messenger" + _GetCallStack());
    else
        m_State.outbox.EndRun();
}

void ClientThread::Stop(bool sleeping, bool wait, bool restart)
{
    _CallEntry here;

    LogDebug("Signalling the messenger thread" + _GetCallStack());
    m_State.goingToSleep = sleeping;
    wait = wait && !IsCurrentThread();
    if (restart)
        return RequestRestart(wait);

    Signal(-1);
    m_State.waker.Wake();
    if (wait) {
        LogDebug("Waiting for the messenger thread");
        WaitFor();
    }
}

void ClientThread::RequestRestart(bool wait)
{
    const std::optional<uint64> ended = m_Control.With([&](Control& control) {
        control.restartRequested = IsRunning();
        return control.restartRequested ? std::optional(control.sessionsEnded) : std::nullopt;
    });
    if (!ended)
        return Start();

    m_State.waker.Wake();
    if (wait) {
        auto control = m_Control.Lock();
        control.Wait(m_SessionEnded, [&] { return control->sessionsEnded > *ended; });
    }
}

bool ClientThread::Execute()
{
    LogStatus("Messenger starting up!");
    MessengerStartedEvt().Trigger();
    EndSession(RunSession());
    return true;
}

bool ClientThread::RunSession()
{
    using enum ClientSession::Outcome;

    const auto stopRequested = [this] {
        return !IsRunning() || m_Control.Lock()->restartRequested;
    };
    const ClientSession::Outcome outcome = ClientSession(m_State, stopRequested).Run();

    // A master decides for itself whether to search again or to take over.
    return outcome == Failed
        || (outcome == Unreachable && !AppQueries::Current().IsMasterComponentProcess());
}

void ClientThread::EndSession(bool reconnect)
{
    const bool farmShutDown = m_State.connection.LastType() == ShutdownMsg::TYPE();
    m_State.connection.Reset();
    m_State.outbox.EndConnection();
    _RFlushNameCache();

    m_Control.With([&](Control& control) {
        const bool requested = std::exchange(control.restartRequested, false);
        if (farmShutDown || !(reconnect || requested))
            Signal(0);
        ++control.sessionsEnded;
    });
    m_SessionEnded.notify_all();

    LogDebug("Messenger stopped event");
    MessengerStoppedEvt().Trigger();
    LogDebug("Messenger finished stopping");
}

void ClientThread::Cleanup()
{
    // The thread may have been stopped before it began the session that a restart waits for.
    m_Control.With([](Control& control) { control = {false, control.sessionsEnded + 1}; });
    m_SessionEnded.notify_all();
    m_State.outbox.EndRun();
}

bool ClientThread::OnException(const Exception*)
{
    // A session handles its own errors, so an event handler threw or sockets have run out.
    LogWarning("Restarting messenger because of the last exception");
    m_State.connection.Reset();
    m_State.outbox.EndConnection();
    if (IsRunning())
        Platform::Sleep(std::chrono::milliseconds(100));
    return true;
}

void ClientThread::Report(FILE* file)
{
    _DoFTrace(file, "Messenger is %s    %s input zmq::socket_t object\n",
              IsRunning() ? "RUNNING" : "stopped", m_State.listening ? "have" : "no");
    if (const String endpoint = m_State.outbox.Endpoint(); endpoint.Empty())
        _DoFTrace(file, "    No active send thread\n");
    else
        _DoFTrace(file, "    Messagenger SendThread is running... _addr = '%s' _out allocated\n",
                  endpoint.c_str());
    _DoFTrace(file, "   last contact: %s\n   next alive:   %s\n",
              FormatTimePoint(m_State.connection.LastContact()).c_str(),
              FormatTimePoint(m_State.connection.NextKeepAlive()).c_str());
    _DoFTrace(file, "   Total Read: %llu    Total Sent: %llu\n", m_State.inbox.ReceivedCount(),
              m_State.outbox.SentCount());
    _DoFTrace(file, "Read queue has %zu messages\nSend queue has %zu messages\n\n",
              m_State.inbox.Size(), m_State.outbox.Size());
}

}
