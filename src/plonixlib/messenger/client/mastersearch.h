#pragma once

#include <functional>
#include <memory>

#include <plonix/locatemaster.h>

#include "messenger/transport/hostlookup.h"
#include "messenger/transport/sendsocket.h"
#include "messenger/transport/settings.h"

namespace plonix {

/// A master's search for another one. It asks all addresses at once and several times a second, so
/// that it does not overlook a master that has just taken over.
///
/// Not thread-safe.
class MasterSearch {
public:
    /// Opens a socket that reports its handshakes. Returns null if the endpoint is unusable.
    using Connect = std::function<std::unique_ptr<SendSocket>(const String& endpoint)>;
    using HandshakeFailed = std::function<void(const String& endpoint)>;

    MasterSearch(const Paths& addresses, unsigned short port, Connect connect,
                 HandshakeFailed onHandshakeFailed);

    /// Asks again if that is due. Returns the connection to a master once one has accepted it.
    std::unique_ptr<SendSocket> Poll(TimePoint now);

    // When to call Poll again: at this time, or when an item is readable.

    TimePoint NextPoll(TimePoint now) const;
    vector<zmq::pollitem_t> PollItems();

private:
    static constexpr std::chrono::milliseconds k_QuestionInterval{250};

    struct Candidate {
        MasterAddress address;
        HostLookup lookup{};
        TimePoint nextAttempt{};
        std::unique_ptr<SendSocket> socket{};
    };

    void AddCandidate(const Path& address);
    void AskNetwork(TimePoint now);
    void ReadAnswer();
    void Open(Candidate& candidate, TimePoint now) const;
    bool HasAccepted(SendSocket& socket) const;

    const unsigned short m_Port;
    const Connect m_Connect;
    const HandshakeFailed m_OnHandshakeFailed;
    vector<Candidate> m_Candidates;
    bool m_Broadcasts = false;
    std::optional<LocateMasterSocket> m_Network; // for broadcasts
    TimePoint m_NextQuestion;
};

}
