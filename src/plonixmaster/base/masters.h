#pragma once

#include <atomic>
#include <concepts>

#include <zelk/guarded.h>
#include <zelk/time.h>

#include "base/host.h"

namespace plonix {

/// The set of mirror masters, and the stream of changes that a primary sends to them.
///
/// Thread-safe. The mirror lock may be taken under any object lock; messages are queued under it.
class Masters {
public:
    explicit Masters(Host& host) : m_Host(host) {}

    /// Relays a change, which must already have been made, to the mirrors. Call it under the changed
    /// object's lock. The message is packed at once. A mirror has no mirrors, so it relays nothing.
    void Update(const std::shared_ptr<Message>& change);

    /// Creates the message only if a mirror is connected.
    void Update(std::invocable auto create)
    {
        if (HasMirrors())
            Update(create());
    }

    /// Sends a message as it is, even while a full update holds the stream back.
    void Broadcast(const std::shared_ptr<Message>& message);

    /// Shuts down the mirrors for whose machine `isWanted` returns false. They get no more changes.
    void Dismiss(const std::function<bool(const String& machine)>& isWanted);

    bool HasMirrors() const { return m_HasMirrors; }

    // The primary's side

    /// Adds a mirror, sends it the set of mirrors and calls `sendFullUpdate`. Changes that are made
    /// meanwhile reach this mirror afterwards. Does nothing if this connection has already joined.
    void Join(const Client& mirror, const std::function<void()>& sendFullUpdate);
    /// Returns false unless the client is a mirror.
    bool Leave(const Client& client);

    // What a mirror learns from its primary

    void SetMirrors(const set<UID>& ids);
    void AddMirror(const UID& id);
    void RemoveMirror(const UID& id);

    // Changes of role

    /// How long to search before taking over. It is one "BecomeMasterTimeout" for the first mirror,
    /// two for the second and so on, so that they do not take over together.
    Time RestartDelayForMaster() const;
    /// This master's place in the order of takeovers: 1 for the first, and 0 if it is unknown.
    size_t TakeoverRank() const { return m_State.Lock()->takeoverRank; }
    void SetTakeoverRank(size_t rank) { m_State.Lock()->takeoverRank = rank; }
    /// Forgets the mirrors, and lets each of them try to take over before this master does.
    void NoLongerPrimaryMaster();
    void Clear();

private:
    struct Connection {
        Client client;
        bool joining = true;
        vector<std::shared_ptr<Message>> delayed; // the changes made during its full update
    };

    struct State {
        set<UID> mirrors;
        set<UID> joinedFirst; // the mirrors that have joined before this one, and itself
        map<UID, Connection> connections; // empty unless this master is the primary
        size_t takeoverRank = 0; // 0 until it is known
    };

    bool BeginJoin(const Client& mirror);
    void EndJoin(const Client& mirror);
    bool Insert(State& state, const UID& id);
    bool Remove(State& state, const UID& id);
    void Broadcast(const State& state, const std::shared_ptr<Message>& message);

    Host& m_Host;
    Guarded<State> m_State;
    std::atomic<bool> m_HasMirrors = false;
};

}
