#pragma once

#include <functional>
#include <optional>

#include <zelk/socket.h>
#include <zelk/time.h>
#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

/// The datagram that a program broadcasts to find the master.
struct LocateMasterMsg {
    unsigned int m_Version = 0;
    int m_ClientType = 0;
    String m_MachineName;

    /// Appends the process ID to the name if the program was started with "-AllowMultiple".
    String Pack() const;
    /// Returns false, and logs why, for a request that a master must not answer, such as its own. That
    /// one has its name and comes from its machine: `sender` is an address, by default this machine's.
    [[nodiscard]] bool Unpack(const String& text, unsigned int sender = 0);
};

/// The datagram with which a master answers.
struct MasterAvailableMsg {
    /// The alternative answer, which tells the program not to connect.
    static constexpr const char* k_Shutdown = "SHUTDOWN";

    String m_Host; // what clients connect to
    String m_MachineName;
    UID m_MachineID;
    vector<UID> m_Mirrored; // the machines of the masters that this one recently mirrored
    Time m_StartTime;
    /// Whether the farm's workers have found it. Older masters do not send this.
    std::optional<bool> m_HasWorkers{};
    /// Not sent: the answer was k_Shutdown, so nothing else is known.
    bool m_Refuses = false;

    String Pack() const;
    /// Throws if the data is damaged.
    void Unpack(const String& data);
};

/// Looks up the hosts of the configured master addresses, which can take many seconds. Omits those
/// that are unknown.
vector<IPPeer> FindConfiguredMasters();

/// Connects to a master to find out whether it has this one's keys, because anybody can answer a
/// search. Returns a function that returns true when the master has proved it. Throws if this master
/// has no keys.
std::function<bool()> CheckKeysOf(const IPPeer& master);

/// Lets this master's searches also ask that one, which its broadcasts may not reach. It then does the
/// same for the one that it joins.
void AskInNextSearch(const IPPeer& master);

/// The socket for one search. Send the request, call WaitForReply, then read the answer.
///
/// Not thread-safe.
class LocateMasterSocket : public UDPSocket {
public:
    explicit LocateMasterSocket(unsigned short port);

    /// Broadcasts through the default route. Without one, broadcasts on each interface instead, and
    /// returns false.
    bool SendLocateReqeuest();
    /// Returns false if no interface can broadcast.
    bool SendLocateRequestOnEachInterface();
    /// Asks one host, which may be in another subnet. A failure to send is only logged.
    void SendLocateRequestTo(const IPPeer& master);
    /// Returns false if the answer is damaged. Its sender is then the peer.
    [[nodiscard]] bool GetMasterAvailableMsg(MasterAvailableMsg& answer);

protected:
    [[noreturn]] void RaiseException(const String& method, int error, const String& message,
                                     int osError) const override;

private:
    bool TrySend(const IPPeer& peer, const String& request);

    unsigned short m_Port;
};

}
