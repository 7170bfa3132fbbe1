#pragma once

#include <farm/fixture/farmclient.h>

namespace bench {

using namespace test;

/// The frames that were received, by message type.
struct Volume {
    size_t frames = 0;
    size_t bytes = 0;
};
using Traffic = map<UID, Volume>;

/// Many clients, each with its own two encrypted sockets, served by a few threads.
///
/// Thread-safe.
class Swarm {
public:
    enum class Kind {
        Engine, ///< Has eight slots, and reports the start and the end of each unit at once.
        BareEngine, ///< The same for a BareMaster, whose frames cannot be unpacked.
        SlowEngine, ///< Each unit takes k_UnitTime on average.
        Follower, ///< Subscribes to every event.
    };
    static constexpr size_t k_Slots = 8;
    static constexpr std::chrono::seconds k_UnitTime{20};

    /// Returns once the master has registered every client.
    Swarm(const MasterAddress& master, Kind kind, size_t count);
    ~Swarm();

    size_t Size() const { return m_Size; }
    /// Both count from the time at which the constructor returned.
    vector<Traffic> ReceivedByEach() const;
    Traffic Received() const;
    /// The number of FinishedWorkMsg among them. To an engine, each acknowledges one result.
    size_t FinishedUnits() const;

private:
    class Group;

    const size_t m_Size;
    vector<std::unique_ptr<Group>> m_Groups;
};

}
