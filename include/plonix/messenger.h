#pragma once

#include <chrono>
#include <memory>

#include <plonix/paths.h>
#include <zelk/string.h>
#include <zelk/time.h>
#include <zelk/uid.h>

namespace plonix {
using namespace zelk;

class MasterInfoMsg;
class Message;

/// A program's connection to the master: finds it, stays connected, sends and receives.
///
/// While a connection lasts, no message is lost, duplicated or reordered. When it breaks, messages
/// already handed to the socket may be lost; queued ones are sent after the reconnection.
///
/// Thread-safe. The messenger's thread triggers MessengerStartedEvt, MessengerConnectedEvt,
/// MessengerDisconnectedEvt and MessengerStoppedEvt, always in this order; the middle two only if a
/// master answered. Their handlers must not wait for a thread that may be waiting in Stop.
class Messenger {
public:
    Messenger() = delete;

    static void Start();
    /// Sends what is queued, tells a connected master that this client leaves (because its machine
    /// is going to sleep, if `sleeping`) and closes the connection. `wait` blocks until that is
    /// done; it is ignored on the messenger's own thread. `restart` connects again afterwards.
    static void Stop(bool sleeping, bool wait, bool restart);
    static void Restart();
    /// Stays true while the messenger restarts by itself.
    static bool IsRunning();

    /// True from the master's MasterInfoMsg until the connection ends.
    static bool IsConnected();
    /// True in a master as soon as another one has accepted its connection. That one may still be
    /// loading its data, and answers later.
    static bool HasReachedMaster();
    /// Zero while not connected.
    static Time ConnectedTime();

    /// Takes effect at the next start. The type is one of the codes of ClientConnectMsg.
    static void SetClientInfo(const UID& id, int type);
    static UID ClientID();
    static int ClientType();

    // Sending

    /// Packs the message and queues it for the master. Does not block. Throws if the message cannot
    /// be packed or is too large. The primary master instead runs its own handlers on this thread.
    static void Send(const std::shared_ptr<Message>& message);
    /// For MessengerConnectedEvt handlers: sends the message before all queued ones. It is discarded
    /// if the connection ends first.
    static void SendFirst(const std::shared_ptr<Message>& message);
    /// Immediate mode holds back queued messages. Only those of the first thread that ever turned it
    /// on are sent, and only once the MessengerConnectedEvt handlers have returned.
    static void SetImmediateMode(bool on);
    /// Returns true once the message is no longer queued. A negative timeout waits without limit,
    /// but never longer than the messenger runs.
    static bool WaitForSent(const UID& messageID, float seconds);

    // Receiving. A program that runs the task pool, other than a master, instead gets each message
    // through MessageReceivedEvt on a pool thread, one at a time.

    /// Takes the oldest received message; false if there is none. Handle it before calling Get
    /// again: the next message may need a product that this one installs.
    static bool Get(std::shared_ptr<Message>& message);
    /// Blocks until a message is waiting, InterruptWait is called or the timeout expires.
    static void WaitForMessage(std::chrono::milliseconds timeout);
    /// Ends the current or the next WaitForMessage.
    static void InterruptWait();

    /// Discards all unsent and unread messages, and disconnects the clients of a master.
    static void PurgeMessageQueues();

    // The master. Without a connection the results are null, empty or zero.

    static std::shared_ptr<MasterInfoMsg> MasterInfo();
    static String MasterMachineName();
    static UID MasterID();
    static unsigned int MasterAdministrate();
    static unsigned int MasterVersion();
    static Time MasterReleaseDate();
    static Time MasterStartTime();
    static String MasterMessage();

    // Settings

    /// Where the master is searched for, in this order. "*" means by broadcast.
    static Paths MasterAddresses();
    static unsigned short MasterPort();
    /// The "KeepAlive" period.
    static std::chrono::milliseconds KeepAliveInterval();
    /// "LostClient": how long a peer may be silent before it counts as lost.
    static std::chrono::milliseconds LostClientTimeout();
};

/// Handles a message on the calling thread as if the master had sent it.
void SSendMessageToSelf(const std::shared_ptr<Message>& message);

/// A set of messages that must be sent before the program continues. Not thread-safe.
class WaitForMessages {
public:
    void Add(const std::shared_ptr<Message>& message);
    void Add(const UID& messageID) { m_IDs.insert(messageID); }
    size_t Count() const { return m_IDs.size(); }

    /// Returns whether all were sent. The timeout applies to each message.
    bool Wait(float seconds) const;

private:
    set<UID> m_IDs;
};

}
