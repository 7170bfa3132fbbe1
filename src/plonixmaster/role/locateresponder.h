#pragma once

#include <chrono>
#include <optional>

#include <plonix/locatemaster.h>

namespace plonix {

/// When this master replaced a primary that it had lost, if it did.
using Takeover = std::optional<std::chrono::steady_clock::time_point>;

/// How long after a takeover the lost primary may still count its workers, and this one not yet its own.
constexpr std::chrono::seconds k_TakeoverPeriod{15};

/// Whether this master is the one that the farm's workers have found. They count once they have stayed
/// for ten seconds, or for two after a takeover.
bool HasWorkers(Takeover takeover, std::chrono::steady_clock::time_point now);

/// Describes this master to a program that searches for one.
MasterAvailableMsg DescribeThisMaster(Takeover takeover, std::chrono::steady_clock::time_point now);

/// Decides how to answer the datagrams with which programs search for the master, and limits the
/// rate of the answers.
///
/// Not thread-safe.
class LocateResponder {
public:
    using TimePoint = std::chrono::steady_clock::time_point;

    explicit LocateResponder(Takeover takeover) : m_Takeover(takeover) {}

    /// Returns an empty string if the request is not to be answered.
    String Answer(const LocateMasterMsg& request, const IPPeer& sender, TimePoint now);

private:
    /// The senders that were answered within a period.
    class RequestList {
    public:
        explicit RequestList(std::chrono::seconds period) : m_Period(period) {}

        /// Returns false if the sender is already listed.
        [[nodiscard]] bool Push(const IPPeer& sender, TimePoint now);
        void Purge(TimePoint now);
        size_t Size() const { return m_Entries.size(); }

    private:
        struct Entry {
            IPPeer sender;
            TimePoint received;
        };

        std::chrono::seconds m_Period;
        deque<Entry> m_Entries;
    };

    const Takeover m_Takeover;
    RequestList m_Welcomed{std::chrono::seconds(1)};
    RequestList m_Refused{std::chrono::seconds(300)};
};

}
