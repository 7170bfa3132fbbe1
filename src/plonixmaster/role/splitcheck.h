#pragma once

#include <chrono>
#include <future>

#include "base/host.h"
#include "role/locateresponder.h"

namespace plonix {

/// Searches for a second primary, by broadcast on every interface and at the configured addresses, and
/// resigns if that one has the farm's keys and precedence. The intervals grow while this master has
/// workers. Never blocks, so that its thread can answer other masters meanwhile.
///
/// Not thread-safe.
class SplitCheck {
public:
    using TimePoint = std::chrono::steady_clock::time_point;

    /// After a takeover, the lost primary may have lost the farm's network, but still answer this master
    /// through another one.
    SplitCheck(Host& host, unsigned short port, Takeover takeover = {})
        : m_Host(host),
          m_Port(port),
          m_Takeover(takeover)
    {
    }

    /// Starts a search if one is due, or reads the answers to the one in progress.
    void Poll(TimePoint now);
    /// Whether an answer may arrive soon. A second primary accepts jobs until one of the two resigns.
    bool IsSearching() const { return m_Search.has_value(); }
    enum class Searcher { Client, Master };

    /// Returns to the shortest interval, and searches a quarter of a second from now, but at most once
    /// a second for each kind of searcher. Call it when a program has searched: a second primary
    /// already knows which of the two resigns, and a client may be about to submit its jobs to the
    /// wrong one. Does nothing if a master at the sender's address has answered the last search: two
    /// that both stay, such as those of two farms, would otherwise make each other search forever.
    void Hasten(TimePoint now, Searcher searcher, const IPAddress& sender);

private:
    static constexpr std::chrono::seconds k_FirstInterval{5};
    /// Anybody can send answers, and each one opens a socket.
    static constexpr size_t k_MaxAnswers = 16;

    struct Answer {
        MasterAvailableMsg master;
        IPPeer sender;
        std::function<bool()> hasKeys;
    };

    void StartSearch(TimePoint now);
    void EndSearch();
    void AskConfiguredMasters(TimePoint now);
    void ReadAnswers(TimePoint now);
    void ReadAnswersTo(LocateMasterSocket& search, TimePoint now);
    void ReadAnswer(LocateMasterSocket& search, TimePoint now);
    bool ResignsFor(const Answer& answer, TimePoint now);

    Host& m_Host;
    const unsigned short m_Port;
    const Takeover m_Takeover;
    std::chrono::nanoseconds m_Interval = k_FirstInterval;
    TimePoint m_NextSearch;
    TimePoint m_LastHastened[2]; // for each searcher, the last search that was brought forward
    std::optional<LocateMasterSocket> m_Search;
    std::optional<LocateMasterSocket> m_Elsewhere; // asks on every interface during a search
    std::future<vector<IPPeer>> m_Configured; // valid until they have been asked
    TimePoint m_SearchEnds;
    deque<Answer> m_Answers;
    // The addresses that have answered the last two searches. Two masters can search at the same time,
    // and then get each other's request before the answer.
    set<unsigned int> m_Answered, m_AnsweredBefore;
};

}
