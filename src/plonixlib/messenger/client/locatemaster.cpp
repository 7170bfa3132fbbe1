#include <plonix/locatemaster.h>

#include <atomic>

#include <plonix/appqueries.h>
#include <plonix/clienttype.h>
#include <zelk/application.h>
#include <zelk/buffer.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>
#include <zelk/instream.h>
#include <zelk/log.h>
#include <zelk/optionsfile.h>
#include <zelk/platform.h>
#include <zelk/process.h>

#include "messages/clientidentity.h"
#include "messenger/client/clientthread.h"
#include "messenger/transport/sendsocket.h"
#include "messenger/transport/settings.h"

namespace plonix {
namespace {

constexpr const char* k_LocateHeader = "Master:";
constexpr const char* k_LocateModule = "LocateMasterSocket";

String OwnRequest()
{
    // A master recognises its own request by the machine name.
    const int type = OwnClientType();
    const String& name =
        type == k_MasterClient ? Application::GetMachineName() : Platform::GetLocalHostname();
    return LocateMasterMsg{k_PlonixVersion, type, name}.Pack();
}

bool RefuseLocateRequest(const String& reason)
{
    LogDebug("... Locate request " + reason);
    return false;
}

}

String LocateMasterMsg::Pack() const
{
    String text = SFormat("%s%08x/%x?", k_LocateHeader, m_Version, m_ClientType) + m_MachineName;
    if (Application::GetCommandLine().HasSwitch("AllowMultiple"))
        text.AppendUnsigned(Process::CurrentProcessID());

    static std::atomic<bool> logged = false;
    if (!logged.exchange(true))
        LogInfo("Using master location request: " + text);
    return text;
}

bool LocateMasterMsg::Unpack(const String& text, unsigned int sender)
{
    constexpr unsigned int k_FirstCompatibleYear = 14;

    if (!text.StartsWith(k_LocateHeader))
        return RefuseLocateRequest("did not have required header format");
    const String fields = text.RightFirst(":");
    const String typeAndName = fields.RightFirst("/");
    if (!fields.Contains("/") || !typeAndName.Contains("?"))
        return RefuseLocateRequest("could not find all required fields: " + text);

    m_Version = fields.LeftFirst("/").Uint(16);
    m_ClientType = static_cast<int>(typeAndName.LeftFirst("?").Uint(16));
    m_MachineName = typeAndName.RightFirst("?");

    if ((m_Version >> 16 & 0xFF) < k_FirstCompatibleYear)
        return RefuseLocateRequest("is from incompatible version: " + VER_STRING(m_Version));
    if (m_MachineName.Empty())
        return RefuseLocateRequest("is missing the client's machine name");
    if (m_ClientType == k_MasterClient && m_MachineName == Application::GetMachineName()
        && IsOwnAddress(sender))
        return RefuseLocateRequest("is from the local Master");
    return true;
}

String MasterAvailableMsg::Pack() const
{
    DynamicBuffer buffer;
    DynamicBufferStream out(&buffer);
    out.Put(m_MachineName);
    out.Put(m_Host);
    out.Put(m_MachineID);
    out.Put(static_cast<unsigned int>(m_Mirrored.size()));
    for (const UID& id : m_Mirrored)
        out.Put(id);
    out.Put(m_StartTime);
    if (m_HasWorkers)
        out.Put(*m_HasWorkers);
    out.Close();
    return {reinterpret_cast<const char*>(buffer.Address()),
            static_cast<size_t>(buffer.Position())};
}

void MasterAvailableMsg::Unpack(const String& data)
{
    RAMBlock block(const_cast<char*>(data.c_str()), data.Length());
    InStream in(/*bufferSize=*/-1, /*binaryString=*/true);
    in.ExceptionLevel(LogLevel::Debug); // anybody can send damaged data
    in.Attach(&block);
    const auto bytesLeft = [&] { return static_cast<size_t>(data.Length() - in.Position()); };

    unsigned int count = 0;
    in.Get(m_MachineName);
    in.Get(m_Host);
    in.Get(m_MachineID);
    in.Get(count);
    if (count > bytesLeft() / sizeof(UID))
        InStream::EndOfStream::Throw("MasterAvailableMsg::Unpack");
    while (count-- > 0)
        in.Get(m_Mirrored.emplace_back());

    // Older masters do not send the last fields.
    m_StartTime = Time::CurrentTime();
    if (bytesLeft() > 0)
        in.Get(m_StartTime);
    if (bytesLeft() > 0)
        in.Get(m_HasWorkers.emplace());
}

vector<IPPeer> FindConfiguredMasters()
{
    _CallEntry here;

    const std::shared_ptr<const ConnectionSettings> settings = CurrentSettings();
    const unsigned short defaultPort = settings->MasterPort(AppQueries::GetOptions());
    vector<IPPeer> masters;
    for (const Path& entry : settings->MasterAddresses(AppQueries::GetOptions())) {
        if (entry.Dequote() == k_AnyAddress)
            continue;
        const MasterAddress address(entry, defaultPort);
        const auto port = static_cast<unsigned short>(address.port.Uint());
        try {
            const IPAddress host(address.host);
            host.Address(); // resolves it
            masters.emplace_back(host, port);
        } catch (const Exception&) {
            LogDebug("Unknown Master address: " + entry);
        }
    }
    return masters;
}

std::function<bool()> CheckKeysOf(const IPPeer& master)
{
    _CallEntry here;

    const String key = LoadMasterKeys().value().publicKey;
    const String endpoint = "tcp://" + master.AddressAsString() + SFormat(":%u", master.Port());
    try {
        const auto socket = std::make_shared<SendSocket>(endpoint, GenerateKeyPair(), key,
                                                         ZMQ_EVENT_HANDSHAKE_SUCCEEDED);
        return [socket] { return socket->HasAccepted(); };
    } catch (const zmq::error_t&) {
        return [] { return false; };
    }
}

void AskInNextSearch(const IPPeer& master)
{
    const Path address = master.AddressAsString() + SFormat(":%u", master.Port());
    ClientThread::Instance().State().alsoAsked.Exchange({address});
}

LocateMasterSocket::LocateMasterSocket(unsigned short port) : UDPSocket(port), m_Port(port)
{
    ExceptionLevel(LogLevel::Info);
}

bool LocateMasterSocket::SendLocateReqeuest()
{
    _CallEntry here;

    const String request = OwnRequest();
    LogDebug("Sending Master locate request: " + request);
    const IPAddress everywhere(IPAddress::k_None, /*hostToNetwork=*/false);
    if (TrySend({everywhere, m_Port}, request))
        return true;
    if (!SendLocateRequestOnEachInterface())
        RaiseException("SendLocateReqeuest", Err::WriteFailed, "No network is reachable", 0);
    return false;
}

bool LocateMasterSocket::SendLocateRequestOnEachInterface()
{
    int sent = 0;
    for (const IPAddress& address : GetBroadcastAddresses())
        sent += TrySend({address, m_Port}, OwnRequest());
    return sent > 0;
}

void LocateMasterSocket::SendLocateRequestTo(const IPPeer& master)
{
    TrySend(master, OwnRequest());
}

bool LocateMasterSocket::TrySend(const IPPeer& peer, const String& request)
{
    // A machine without a default route would otherwise log the failure at every search.
    const SetExceptionLevel quiet(this, LogLevel::Debug);
    try {
        m_Peer = peer;
        WriteString(request);
        return true;
    } catch (const SocketException&) {
        return false;
    }
}

bool LocateMasterSocket::GetMasterAvailableMsg(MasterAvailableMsg& answer)
{
    _CallEntry here;

    try {
        const String data = ReadString();
        answer.m_Refuses = data.Empty() || data == MasterAvailableMsg::k_Shutdown;
        if (!answer.m_Refuses)
            answer.Unpack(data);
        return true;
    } catch (const Exception&) {
        return false;
    }
}

void LocateMasterSocket::RaiseException(const String& method, int error, const String& message,
                                        int osError) const
{
    RaiseFor(m_Peer, k_LocateModule, method, error, message, osError);
}

}
