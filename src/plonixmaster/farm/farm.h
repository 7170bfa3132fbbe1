#pragma once

#include <atomic>

#include "base/host.h"
#include "base/masters.h"
#include "base/watchers.h"
#include "farm/dispatcher.h"
#include "farm/enginechangelog.h"
#include "farm/failurestreaks.h"
#include "farm/lostworkmap.h"
#include "farm/messagehandlers.h"
#include "farm/work.h"
#include "store/database.h"
#include "store/defaultengine.h"
#include "store/engines.h"
#include "store/jobs.h"
#include "store/pools.h"
#include "store/products.h"

namespace plonix {

class MasterInfoMsg;

enum class Role { Searching = 0, Mirror = 1, WaitingForClients = 2, Dispatching = 3 };

/// Everything that a master knows about its farm. The message handlers, the dispatcher and the
/// periodic checks are functions over it.
///
/// Each member is thread-safe. Locks nest in this order: the mutex of the dispatch pass, one job's
/// entry lock, one other object lock, the mirror lock, leaves. Events and commands run under none
/// of them, except that the events of a dispatch pass run under its mutex.
///
/// Only one farm may exist at a time, because it handles process-wide events.
struct Farm {
    Farm(Host& host, Database database);
    ~Farm();

    bool IsMirror() const { return role == Role::Mirror; }

    /// Loads everything except the products, which a primary needs before it accepts clients.
    void LoadData();
    /// Saves every accepted change, and then forgets all data.
    void ClearData();
    /// Returns false if a change could not be saved.
    bool Flush();
    /// The collections that have files, in the order in which they are loaded.
    vector<Store*> Stores();

    Host& host;
    std::atomic<Role> role = Role::Searching; ///< Only the main thread changes it.

    // The options of these names, or the master's switches. Those that are not above 0 mean no limit.
    std::atomic<int> maxJobFailures = -1;
    std::atomic<int> maxTypeFailures = -1;

    /// The object lock of the options, limits and restrictions. The options file's lock is a leaf.
    CommonMutex<> settingsLock;

    /// A mirror has asked its primary for all data. Main thread only.
    bool hasJoined = false;
    /// A mirror has set its files aside and has not received all new data yet. Main thread only.
    bool receivingFullUpdate = false;
    /// Another master may have newer data: this one is a mirror that is not synchronised, or was a
    /// mirror when it ended. Main thread only.
    bool mayBeOutdated = false;
    /// This master's introduction to its clients, which is built on first use.
    Guarded<std::shared_ptr<MasterInfoMsg>> masterInfo;

    const Database database;
    Masters masters{host};
    Watchers watchers{host};

    DefaultEngine defaultEngine{database};
    Engines engines{database, masters};
    Pools pools{database, masters, watchers};
    Jobs jobs{database, host, masters, watchers};
    Products products{database, host, masters};

    Work work{masters};
    FailureStreaks failureStreaks;
    LostWorkMap lostWork;
    /// Units that their engine has left without receiving. The next periodic check takes them back.
    Guarded<vector<UID>> undeliveredWork;
    Dispatcher dispatcher{*this};

    EngineChangeLog engineChanges;
    MessageHandlers handlers{*this};
    /// Owns the handlers' connections to events. Last, so that they end before anything they use.
    Receiver eventReceiver;
};

}
