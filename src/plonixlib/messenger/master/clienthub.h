#pragma once

#include <plonix/mastermessenger.h>

#include "messenger/master/clienttable.h"
#include "messenger/transport/messagelog.h"
#include "messenger/transport/waker.h"

namespace plonix {

struct ConnectionSettings;

/// The master's connections: opens and closes them, sends through them and hands their messages to
/// the program.
///
/// Thread-safe. Holds no lock while it triggers an event or emits a signal.
class ClientHub {
public:
    using Client = MasterMessenger::Client;

    /// `waker` is woken when RetryBacklog has new work.
    explicit ClientHub(Waker& waker) : m_Waker(waker) {}

    /// Starts admitting clients.
    void Open(const ConnectionSettings& settings);
    void StopAdmitting() { m_Admitting = false; }
    /// Connects back to the client, replaces an older connection and delivers its ClientConnectMsg.
    /// `received` is when that message arrived. Calls for one ID must not overlap.
    void Admit(const Client& client, TimePoint received);
    void Remove(const ClientConnectMsg& client, TimePoint lingerUntil = TimePoint::min());
    /// Closes the connections to all clients except mirrors, without any further message to them.
    void KeepOnlyMirrors();
    /// Stops admitting clients, and tells those that are connected to leave.
    void Dismiss(TimePoint deadline);
    void CloseAll(TimePoint lingerUntil = TimePoint::min());

    ClientTable& Table() { return m_Table; }
    /// The link through which the master sends to itself. Created on demand.
    LinkPtr LocalLink();

    /// Triggers MessageReceivedEvt on this thread.
    void Deliver(const Client& from, const MessagePtr& message);
    void EchoKeepAlive(const LinkPtr& from, const MessagePtr& message);

    /// Returns false if the link is closed.
    bool Send(const LinkPtr& link, const MessagePtr& message);
    /// Retries the clients whose sockets refused a message. Returns when to call it again, or
    /// nothing if all have caught up.
    std::optional<TimePoint> RetryBacklog();

    void Report(FILE* file) const;

private:
    void WarnOfSharedID(const ClientConnectMsg& client, const ClientConnectMsg& replaced);
    void Close(ClientLink& link, TimePoint lingerUntil);
    /// Returns when to retry, or nothing if the link's queue is empty.
    std::optional<TimePoint> Flush(ClientLink& link);
    void FlushOrAddToBacklog(const LinkPtr& link);

    Waker& m_Waker;
    ClientTable m_Table;
    Guarded<set<LinkPtr>> m_Backlog;
    Guarded<set<String>> m_SharedIDWarnings; // those that have been logged
    MasterMessageLogs m_ReceivedLogs{k_ReceivedLogName};
    MasterMessageLogs m_SentLogs{k_SentLogName};
    std::atomic<bool> m_Admitting = false;
    std::atomic<bool> m_DeferSends = true;
    std::atomic<int> m_Admitted = 0;
};

}
