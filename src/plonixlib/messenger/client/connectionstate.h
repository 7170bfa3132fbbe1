#pragma once

#include <memory>
#include <utility>

#include <plonix/clock.h>
#include <zelk/guarded.h>
#include <zelk/uid.h>

namespace plonix {

class MasterInfoMsg;

/// What a client knows about its connection: the master, and when it was last heard from.
///
/// Thread-safe.
class ConnectionState {
public:
    /// Stores the master's description. Returns true if this begins the connection.
    [[nodiscard]] bool SetMasterInfo(std::shared_ptr<MasterInfoMsg> info);
    /// Forgets the master. Returns false if there was no connection.
    [[nodiscard]] bool End() { return std::exchange(m_State.Lock()->info, nullptr) != nullptr; }
    void Reset() { m_State.Exchange({}); }

    bool IsConnected() const { return m_State.Lock()->info != nullptr; }
    std::shared_ptr<MasterInfoMsg> MasterInfo() const { return m_State.Lock()->info; }
    Time ConnectedTime() const { return m_State.Lock()->connectedTime; }

    void RecordContact(TimePoint now) { m_State.Lock()->lastContact = now; }
    TimePoint LastContact() const { return m_State.Lock()->lastContact; }

    /// The type of the last message other than a keep-alive.
    void SetLastType(const UID& type) { m_State.Lock()->lastType = type; }
    UID LastType() const { return m_State.Lock()->lastType; }

    /// The first keep-alive is due at once.
    TimePoint NextKeepAlive() const { return m_State.Lock()->nextKeepAlive; }
    /// Varies the interval by up to 20 %, so that the clients of a farm do not send in step.
    void ScheduleKeepAlive(TimePoint now, Duration interval);

private:
    struct State {
        std::shared_ptr<MasterInfoMsg> info;
        Time connectedTime;
        UID lastType;
        TimePoint lastContact = TimePoint::min();
        TimePoint nextKeepAlive = TimePoint::min();
    };

    Guarded<State> m_State;
};

}
