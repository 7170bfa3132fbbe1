// The half of ClientSession that finds the master and connects to it.

#include <plonix/appqueries.h>
#include <plonix/clientmessages.h>
#include <plonix/communicationoptions.h>
#include <zelk/file.h>
#include <zelk/optionsfile.h>

#include "messenger/client/clientsession.h"
#include "messenger/client/mastersearch.h"
#include "messenger/transport/connectionproblems.h"

namespace plonix {

using namespace std::chrono_literals;

namespace {

constexpr int k_LinkEvents = ZMQ_EVENT_HANDSHAKE_SUCCEEDED | ZMQ_EVENT_HANDSHAKE_FAILED_NO_DETAIL
    | ZMQ_EVENT_HANDSHAKE_FAILED_PROTOCOL | ZMQ_EVENT_HANDSHAKE_FAILED_AUTH | ZMQ_EVENT_DISCONNECTED
    | ZMQ_EVENT_CONNECT_RETRIED;

String EndpointOf(const MasterAddress& address, const String& host)
{
    return address.scheme + "://" + host + ":" + address.port;
}

Duration ConnectTimeout()
{
    return CommunicationTime(o_ClientConnectTimeout, o_ClientConnectTimeoutDefault);
}

}

bool ClientSession::Listen()
{
    _CallEntry here;

    try {
        m_Listener.emplace(*m_Settings, m_State.keys, m_State.lastPort);
        m_State.lastPort = m_Listener->Port();
        m_State.listening = true;
        return true;
    } catch (const zmq::error_t& e) {
        if (e.num() == EADDRINUSE)
            ReportConnectionProblemOnce(
                SFormat("Cannot listen on port %u, because another program uses it. "
                        "Check \"-ClientPort\" and the local port in Connection.ini",
                        m_Settings->ClientPort(AppQueries::GetOptions())));
        else if (e.num() == EADDRNOTAVAIL)
            ReportConnectionProblemOnce(
                "This machine does not have the address "
                + m_Settings->ClientInterface(AppQueries::GetOptions())
                + ". Check \"-ClientInterface\" and the local address in Connection.ini");
        else
            LogError(SFormat("Messenger failed to start: %s", e.what()));
        Pause(100ms);
    } catch (const Exception& e) {
        LogError("Messenger failed to start because of last exception");
        ReportConnectionProblemOnce(e.Message()); // such as an unknown "-ClientInterface"
        Pause(1s);
    }
    return false;
}

bool ClientSession::Connect()
{
    _CallEntry here;

    const TimePoint started = SteadyClock::now();
    const Paths addresses = m_Settings->MasterAddresses(AppQueries::GetOptions());
    const unsigned short port = m_Settings->MasterPort(AppQueries::GetOptions());
    if (m_InMaster)
        return ConnectToAny(addresses, port);

    bool attempted = false;
    for (const Path& entry : addresses) {
        m_SkipRefused = &entry != &addresses.back();
        const bool broadcast = entry.Dequote() == k_AnyAddress;
        if (broadcast ? FindMaster(port) : !entry.Empty() && ConnectTo({entry, port}))
            return true;
        attempted |= m_Sender != nullptr;
        CloseSender();
        if (m_StopRequested())
            return false;
    }

    LogStatus("Messenger stopping because failed to connect to any Master.");
    // Without a key or a usable address every attempt fails at once, and restarts would spin.
    if (!attempted)
        Pause(started + 1s - SteadyClock::now());
    return false;
}

bool ClientSession::ConnectTo(const MasterAddress& address)
{
    _CallEntry here;

    LogInfo("Connecting to " + EndpointOf(address, address.host));
    const std::optional<String> serverKey = ServerKey();
    if (!serverKey)
        return false;
    const std::optional<String> host =
        address.scheme == "tcp" ? Resolve(address.host) : address.host;
    if (!host)
        return false;

    m_Sender = OpenSocket(EndpointOf(address, *host), *serverKey);
    return m_Sender && AwaitMasterInfo();
}

std::unique_ptr<SendSocket> ClientSession::ReachAnyMaster(const Paths& addresses,
                                                          unsigned short port)
{
    _CallEntry here;

    const std::optional<String> serverKey = ServerKey();
    if (!serverKey)
        return nullptr;
    LogInfo(SFormat("Searching for Master on port %u", port));
    // Several times a second, so that it does not overlook a master that has just taken over.
    MasterSearch search(
        addresses, m_State.alsoAsked.Copy(), port, 250ms,
        [&](const String& endpoint) { return OpenSocket(endpoint, *serverKey); },
        [this](const String& endpoint) { OnHandshakeFailed(endpoint); });
    return Await(search, TimePoint::max());
}

std::unique_ptr<SendSocket> ClientSession::Await(MasterSearch& search, TimePoint deadline)
{
    while (!m_StopRequested() && SteadyClock::now() < deadline) {
        if (std::unique_ptr<SendSocket> reached = search.Poll(SteadyClock::now()))
            return reached;
        m_State.hasFallback = search.HasFallback();
        Pump(std::min(deadline, search.NextPoll(SteadyClock::now())), search.PollItems());
    }
    return nullptr;
}

bool ClientSession::ConnectToAny(const Paths& addresses, unsigned short port)
{
    m_Sender = ReachAnyMaster(addresses, port);
    if (!m_Sender)
        return false;
    LogInfo("Connecting to " + m_Sender->Endpoint());
    m_LinkUp = true;

    // The other master may still be loading its data. This one would become a second primary if it
    // did not wait.
    const TimePoint deadline = SteadyClock::now() + m_Settings->lostClient;
    while (m_LinkUp && !m_StopRequested() && SteadyClock::now() < deadline) {
        if (AwaitMasterInfo()) {
            m_State.alsoAsked.Exchange({m_Sender->Endpoint()});
            return true;
        }
    }
    return false;
}

std::unique_ptr<SendSocket> ClientSession::OpenSocket(const String& endpoint,
                                                      const String& serverKey) const
{
    try {
        return std::make_unique<SendSocket>(endpoint, m_State.keys, serverKey, k_LinkEvents);
    } catch (const zmq::error_t&) {
        LogInfo("Connect failed.");
        return nullptr;
    }
}

bool ClientSession::AwaitMasterInfo()
{
    const Duration timeout = ConnectTimeout();
    m_State.outbox.Attach(*m_Sender, m_Listener->Handle());
    m_State.connection.RecordContact(SteadyClock::now());

    while (!m_State.connection.IsConnected()) {
        const TimePoint deadline = m_State.connection.LastContact() + timeout;
        const bool unreachable = m_InMaster ? !m_LinkUp : m_Refused && m_SkipRefused;
        const TimePoint now = SteadyClock::now();
        if (m_StopRequested() || unreachable || now >= deadline)
            return false;
        const bool accepted = m_LinkUp;
        Pump(deadline);
        if (accepted)
            CheckWayBack(SteadyClock::now() - now);
    }
    return true;
}

void ClientSession::CheckWayBack(Duration waited)
{
    if (m_Listener->HasHadPeers() || m_State.connection.IsConnected())
        return;
    // A master that loads its data connects at once, but answers late. One to which a whole farm
    // returns, or which is paused, can miss one attempt.
    m_State.unansweredTime = m_State.unansweredTime.load() + waited;
    if (m_State.unansweredTime.load() < 3 * ConnectTimeout() / 2)
        return;
    // Its resolver may know another address for the name, or only that of a router.
    ReportConnectionProblemOnce(
        "The Master answers, but cannot connect back to this program. It was given the address "
        + m_Listener->Handle()->m_ListenAddress.RightFirst("://")
        + ". Let it through firewalls, routers and containers, at a port that you set with "
          "\"-ClientPort\", or choose another address of this machine with \"-ClientInterface\"");
}

bool ClientSession::FindMaster(unsigned short port)
{
    _CallEntry here;

    LogInfo(SFormat("Searching for Master on port %u", port));
    const Duration timeout = CommunicationTime(o_LocateMasterTimeout, o_LocateMasterTimeoutDefault);
    const auto connect = [this](const String& endpoint) {
        const std::optional<String> serverKey = ServerKey();
        return serverKey ? OpenSocket(endpoint, *serverKey) : nullptr;
    };
    // The master of another farm matters only if no other one answers.
    String otherFarm;
    MasterSearch search({k_AnyAddress}, /*fallbacks=*/{}, port, timeout, connect,
                        [&](const String& endpoint) { otherFarm = endpoint; });
    m_Sender = Await(search, SteadyClock::now() + timeout);
    // A busy master answers sooner than it accepts a connection.
    if (!m_Sender && search.IsConnecting())
        m_Sender = Await(search, SteadyClock::now() + ConnectTimeout());
    if (!m_Sender) {
        if (!otherFarm.Empty())
            OnHandshakeFailed(otherFarm);
        return false;
    }
    LogInfo("Connecting to " + m_Sender->Endpoint());
    m_LinkUp = true;
    return AwaitMasterInfo();
}

std::optional<String> ClientSession::Resolve(const String& host)
{
    _CallEntry here;

    // A lookup can take many seconds and cannot be interrupted, so a stop abandons its thread.
    HostLookup address = LookUpHost(host);
    while (address.wait_for(20ms) != std::future_status::ready) {
        if (m_StopRequested())
            return std::nullopt;
    }
    return address.get();
}

std::optional<String> ClientSession::ServerKey()
{
    if (m_InMaster) {
        try {
            // Without a key, any key will do to find out whether another master is listening.
            return LoadMasterKeys().value_or(m_State.keys).publicKey;
        } catch (const Exception& e) {
            ReportConnectionProblemOnce(e.Message());
            ExitWithFailure();
            return std::nullopt;
        }
    }

    const Path file = FindKeyFile(k_PublicKeyFile);
    const std::optional<String> key = ReadKeyFile(file);
    if (key)
        LogDebug("Loaded Master public key: " + file);
    else if (file.Empty())
        ReportConnectionProblemOnce(
            SFormat("Cannot connect without the Master's key. Copy %s from the "
                    "Master's machine to %s",
                    k_PublicKeyFile, File::GetAppDir().c_str()));
    else
        ReportConnectionProblemOnce("The Master's key is unreadable or invalid: " + file);
    return key;
}

void ClientSession::OnHandshakeFailed(const String& endpoint)
{
    if (m_State.connection.IsConnected() || ExitIfMasterWithoutKey(endpoint))
        return;
    const Path file = FindKeyFile(m_InMaster ? k_PrivateKeyFile : k_PublicKeyFile);
    ReportConnectionProblemOnce("The handshake with the Master at " + endpoint
                                + " failed. Check that this file is a copy of the Master's: "
                                + file);
}

bool ClientSession::ExitIfMasterWithoutKey(const String& otherMaster)
{
    // Creating keys of its own would split the farm.
    if (!m_InMaster || !FindKeyFile(k_PrivateKeyFile).Empty())
        return false;
    ReportConnectionProblemOnce("Another Master is running at " + otherMaster + ". Copy its "
                                + k_PrivateKeyFile + " and " + k_PublicKeyFile
                                + " to this machine");
    ExitWithFailure();
    return true;
}

void ClientSession::ReportConnectionProblemOnce(const String& problem)
{
    if (m_State.connectionProblems.Lock()->insert(problem).second)
        ReportConnectionProblem(problem);
}

}
