// The half of ClientSession that finds the master and connects to it.

#include <future>

#include <plonix/appqueries.h>
#include <plonix/clientmessages.h>
#include <plonix/communicationoptions.h>
#include <plonix/locatemaster.h>
#include <zelk/file.h>
#include <zelk/optionsfile.h>

#include "messenger/client/clientsession.h"
#include "messenger/transport/keyproblems.h"

namespace plonix {

using namespace std::chrono_literals;

namespace {

constexpr int k_LinkEvents = ZMQ_EVENT_HANDSHAKE_SUCCEEDED | ZMQ_EVENT_HANDSHAKE_FAILED_NO_DETAIL
    | ZMQ_EVENT_HANDSHAKE_FAILED_PROTOCOL | ZMQ_EVENT_HANDSHAKE_FAILED_AUTH | ZMQ_EVENT_DISCONNECTED
    | ZMQ_EVENT_CONNECT_RETRIED;

/// A master must try every address before it makes itself the primary. Its own address, where
/// nobody listens, is usually among them.
Duration MasterPatience(size_t addresses)
{
    return CommunicationTime(o_BecomeMasterTimeout, o_BecomeMasterTimeoutDefault) / (addresses + 1);
}

std::optional<String> LookUpHost(const String& host)
{
    try {
        return IPAddress(host).AddressAsString();
    } catch (const Exception&) {
        return std::nullopt;
    }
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
        LogError(SFormat("Messenger failed to start: %s", e.what()));
        Pause(100ms);
    } catch (const Exception&) {
        LogError("Messenger failed to start because of last exception");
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
    const Duration patience = m_InMaster ? MasterPatience(addresses.size()) : Duration::max();

    bool attempted = false;
    for (const Path& entry : addresses) {
        // Nothing else is left to try after the last address, so a master may still start there.
        m_SkipRefused = !m_InMaster && &entry != &addresses.back();
        const Path address = entry.Dequote() == k_AnyAddress ? Path(FindMaster(patience)) : entry;
        if (!address.Empty() && !m_StopRequested() && ConnectTo({address, port}, patience))
            return true;
        attempted |= m_Sender.has_value();
        CloseSender();
        if (m_StopRequested())
            return false;
    }

    LogStatus("Messenger stopping because failed to connect to any Master.");
    // Without a key or a usable address every attempt fails at once, and restarts would spin.
    if (!attempted && !m_InMaster)
        Pause(started + 1s - SteadyClock::now());
    return false;
}

bool ClientSession::ConnectTo(const MasterAddress& address, Duration patience)
{
    _CallEntry here;

    const auto endpoint = [&](const String& host) {
        return address.scheme + "://" + host + ":" + address.port;
    };
    LogInfo("Connecting to " + endpoint(address.host));

    const std::optional<String> serverKey = ServerKey();
    if (!serverKey)
        return false;
    const std::optional<String> host =
        address.scheme == "tcp" ? Resolve(address.host) : address.host;
    if (!host)
        return false;

    try {
        m_Sender.emplace(endpoint(*host), m_State.keys, *serverKey, k_LinkEvents);
    } catch (const zmq::error_t&) {
        LogInfo("Connect failed.");
        return false;
    }
    m_State.outbox.Attach(*m_Sender, m_Listener->Handle());
    return AwaitMasterInfo(patience);
}

bool ClientSession::AwaitMasterInfo(Duration patience)
{
    const Duration timeout =
        CommunicationTime(o_ClientConnectTimeout, o_ClientConnectTimeoutDefault);
    m_State.connection.RecordContact(SteadyClock::now());

    while (!m_State.connection.IsConnected()) {
        const TimePoint deadline =
            m_State.connection.LastContact() + (m_LinkUp ? timeout : std::min(timeout, patience));
        if (m_StopRequested() || SteadyClock::now() >= deadline || (m_Refused && m_SkipRefused))
            return false;
        Pump(deadline);
    }
    return true;
}

String ClientSession::FindMaster(Duration patience)
{
    _CallEntry here;

    const unsigned short port = m_Settings->MasterPort(AppQueries::GetOptions());
    LogInfo(SFormat("Searching for Master on port %u", port));
    const Duration timeout =
        std::min(patience, CommunicationTime(o_LocateMasterTimeout, o_LocateMasterTimeoutDefault));
    const TimePoint deadline = SteadyClock::now() + timeout;

    try {
        LocateMasterSocket socket(port);
        socket.SendLocateReqeuest();
        while (!socket.WaitForReply(0)) {
            if (m_StopRequested() || SteadyClock::now() >= deadline)
                return {};
            Pump(deadline, socket.Descriptor());
        }

        MasterAvailableMsg answer;
        socket.GetMasterAvailableMsg(answer);
        LogInfo("Received reply from Master '" + answer.m_MachineName + "' listening on "
                + answer.m_Host);
        return ExitIfMasterWithoutKey(answer.m_Host) ? String() : answer.m_Host;
    } catch (const Exception& e) {
        LogWarning("Exception while trying to find the Master:\n" + e.DisplayAsString());
        Pause(timeout);
        return {};
    }
}

std::optional<String> ClientSession::Resolve(const String& host)
{
    _CallEntry here;

    // A lookup can take many seconds and cannot be interrupted, so a stop abandons its thread.
    std::packaged_task lookUp([host] { return LookUpHost(host); });
    std::future<std::optional<String>> address = lookUp.get_future();
    std::thread(std::move(lookUp)).detach();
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
            ReportKeyProblemOnce(e.Message());
            ExitWithFailure();
            return std::nullopt;
        }
    }

    const Path file = FindKeyFile(k_PublicKeyFile);
    const std::optional<String> key = ReadKeyFile(file);
    if (key)
        LogDebug("Loaded Master public key: " + file);
    else if (file.Empty())
        ReportKeyProblemOnce(SFormat("Cannot connect without the Master's key. Copy %s from the "
                                     "Master's machine to %s",
                                     k_PublicKeyFile, File::GetAppDir().c_str()));
    else
        ReportKeyProblemOnce("The Master's key is unreadable or invalid: " + file);
    return key;
}

void ClientSession::OnHandshakeFailed()
{
    if (m_State.connection.IsConnected() || ExitIfMasterWithoutKey(m_Sender->Endpoint()))
        return;
    const Path file = FindKeyFile(m_InMaster ? k_PrivateKeyFile : k_PublicKeyFile);
    ReportKeyProblemOnce("The handshake with the Master at " + m_Sender->Endpoint()
                         + " failed. Check that this file is a copy of the Master's: " + file);
}

bool ClientSession::ExitIfMasterWithoutKey(const String& otherMaster)
{
    // Creating keys of its own would split the farm.
    if (!m_InMaster || !FindKeyFile(k_PrivateKeyFile).Empty())
        return false;
    ReportKeyProblemOnce("Another Master is running at " + otherMaster + ". Copy its "
                         + k_PrivateKeyFile + " and " + k_PublicKeyFile + " to this machine");
    ExitWithFailure();
    return true;
}

void ClientSession::ReportKeyProblemOnce(const String& problem)
{
    if (m_State.keyProblems.Lock()->insert(problem).second)
        ReportKeyProblem(problem);
}

}
