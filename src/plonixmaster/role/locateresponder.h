#pragma once

#include <chrono>

#include <plonix/locatemaster.h>

namespace plonix {

/// Describes this master to a program that searches for one.
MasterAvailableMsg DescribeThisMaster();

/// Decides how to answer the datagrams with which programs search for the master, and limits the
/// rate of the answers.
///
/// Not thread-safe.
class LocateResponder {
public:
    using TimePoint = std::chrono::steady_clock::time_point;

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

    RequestList m_Welcomed{std::chrono::seconds(1)};
    RequestList m_Refused{std::chrono::seconds(300)};
};

}
