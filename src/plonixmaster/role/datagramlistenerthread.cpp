#include "role/datagramlistenerthread.h"

#include <cerrno>

#include <plonix/clienttype.h>
#include <plonix/messenger.h>
#include <zelk/application.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {

using namespace std::chrono_literals;

namespace {

/// With "-AllowMultiple", this master also receives and answers its own searches.
String OwnRequest()
{
    return LocateMasterMsg{k_PlonixVersion, k_MasterClient, Application::GetMachineName()}.Pack();
}

}

DatagramListenerThread::DatagramListenerThread(Host& host, unsigned short port, Takeover takeover)
    : Thread("DatagramListenerThread"),
      m_Host(host),
      m_Port(port),
      m_Socket(port),
      m_HangCheck(Messenger::LostClientTimeout(), Messenger::KeepAliveInterval()),
      m_Responder(takeover),
      m_SplitCheck(host, port, takeover)
{
    m_Socket.ExceptionLevel(LogLevel::Debug);
    Start();
}

DatagramListenerThread::~DatagramListenerThread()
{
    Signal(0);
    m_Stop.Signal();
    WaitFor();
}

bool DatagramListenerThread::Startup()
{
    constexpr int k_ReleaseYear = 2000 + (k_PlonixVersion >> 16 & 0xFF);
    LogInfo(SFormat("Listening on UDP port %u for master location requests (Plonix %d)", m_Port,
                    k_ReleaseYear));
    return true;
}

bool DatagramListenerThread::Execute()
{
    _CallEntry here;

    m_SplitCheck.Poll(std::chrono::steady_clock::now());
    String datagram;
    const bool received = m_Socket.Listen(datagram, m_SplitCheck.IsSearching() ? 50ms : 250ms);
    // If a mirror may have taken over, the master messenger ends this thread within three seconds.
    if (m_HangCheck.HasHung())
        m_Stop.Wait(4s);
    else if (received)
        Answer(datagram);
    return true;
}

void DatagramListenerThread::Answer(const String& datagram)
{
    const IPPeer& sender = m_Socket.Peer();
    LogDebug("Received '" + datagram + "' request from " + sender.PeerAsString());
    m_BackOff = k_FirstBackOff;

    // After an order to shut the farm down, this master admits nobody.
    LocateMasterMsg request;
    if (!m_Host.IsRunning() || !request.Unpack(datagram, sender.Address()))
        return;

    const auto now = std::chrono::steady_clock::now();
    IPAddress::Remember(sender.Address(), request.m_MachineName);
    if (const String answer = m_Responder.Answer(request, sender, now); !answer.Empty())
        m_Socket.Reply(answer);
    if (datagram == OwnRequest() && IsOwnAddress(sender.Address()))
        return;
    using enum SplitCheck::Searcher;
    m_SplitCheck.Hasten(now, request.m_ClientType == k_MasterClient ? Master : Client, sender);
}

bool DatagramListenerThread::OnException(const Exception* e)
{
    m_Socket.CeaseUsing();
    if (!e || e->OSError() != EADDRINUSE) {
        _RFlushNameCache();
        m_Stop.Wait(250ms);
        return true;
    }

    LogWarning(SFormat("The requested UDP Port (%u) is already in use. Please make sure no other "
                       "applications are using this port.",
                       m_Port));
    m_Stop.Wait(m_BackOff);
    if (m_BackOff < 1h)
        m_BackOff *= 2;
    return true;
}

}
