#pragma once

#include <functional>
#include <memory>

#include <plonix/locatemaster.h>

#include "messenger/transport/hostlookup.h"
#include "messenger/transport/sendsocket.h"
#include "messenger/transport/settings.h"

namespace plonix {

/// A search for a master that has the farm's keys. It asks all addresses at once.
///
/// Not thread-safe.
class MasterSearch {
public:
    /// Opens a socket that reports its handshakes. Returns null if the endpoint is unusable.
    using Connect = std::function<std::unique_ptr<SendSocket>(const String& endpoint)>;
    using HandshakeFailed = std::function<void(const String& endpoint)>;

    /// Uses one of the `fallbacks` only if no other address accepts within a second after it.
    /// `questionInterval` is the time between two broadcasts.
    MasterSearch(const Paths& addresses, const Paths& fallbacks, unsigned short port,
                 Duration questionInterval, Connect connect, HandshakeFailed onHandshakeFailed);

    /// Asks again if that is due. Returns the connection to a master once one has accepted it.
    std::unique_ptr<SendSocket> Poll(TimePoint now);
    /// Whether one of the `fallbacks` has accepted.
    bool HasFallback() const;
    /// Whether a master has yet to complete the handshake or to fail in it.
    bool IsConnecting() const;

    // When to call Poll again: at this time, or when an item is readable.

    TimePoint NextPoll(TimePoint now) const;
    vector<zmq::pollitem_t> PollItems();

private:
    /// Anybody can send answers, and each one opens a socket.
    static constexpr size_t k_MaxAnswers = 16;

    struct Candidate {
        MasterAddress address;
        Duration delay{}; // between its acceptance and its use
        HostLookup lookup{};
        TimePoint nextAttempt{};
        String endpoint{}; // with the numeric address, once it is known
        std::unique_ptr<SendSocket> socket{};
        bool hasFailed = false; // the handshake
        std::optional<TimePoint> accepted{};
        String hostName{}; // from its answer
        bool refuses = false; // to admit this machine as a mirror
    };

    void AskNetwork(TimePoint now);
    void ReadAnswer();
    void Open(Candidate& candidate, TimePoint now) const;
    std::unique_ptr<SendSocket> Accept(Candidate& candidate) const;
    bool IsRefusedBy(const String& endpoint) const;

    const unsigned short m_Port;
    const Duration m_QuestionInterval;
    const Connect m_Connect;
    const HandshakeFailed m_OnHandshakeFailed;
    vector<Candidate> m_Candidates; // the configured ones, then those that have answered
    size_t m_Configured;
    bool m_Broadcasts = false;
    std::optional<LocateMasterSocket> m_Network; // for broadcasts
    TimePoint m_NextQuestion;
};

}
