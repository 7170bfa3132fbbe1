#pragma once

#include <zelk/optionsfile.h>

#include "farm/farm.h"
#include "role/datagramlistenerthread.h"
#include "role/engineconnectdelay.h"
#include "role/messageintake.h"
#include "role/networkhost.h"

namespace plonix {

/// Moves a master between its roles, and gives the farm the messages that it receives.
///
/// A master searches for another one. If it finds one it becomes its mirror, and otherwise the
/// primary. Either role ends with all data saved and forgotten, and with a new search.
///
/// Call it only on the main thread. Other threads merely request changes through the host.
class RoleMachine : public Receiver {
public:
    using TimePoint = std::chrono::steady_clock::time_point;

    /// Whether a primary answers, and sends, the broadcasts that search for a master.
    enum class Discovery { Off, On };

    RoleMachine(Farm& farm, NetworkHost& host, Discovery discovery);
    ~RoleMachine() override { DisconnectAll(); }

    /// Handles one waiting message from the primary. Returns false if there is none.
    bool GotMirrorMessage();
    /// Makes the change of role that is due, if any. Returns true if this master may dispatch.
    bool ReadyToDispatch(TimePoint now);
    /// When this master will become the primary. The largest value if it is not searching, or if it
    /// has reached another master.
    TimePoint TakeoverTime() const;

    /// Disconnects the clients and waits for the handlers of their messages. The data stays.
    void StopServingClients();
    /// Saves and forgets all data, and returns to searching.
    void LeaveRole();

private:
    void Search(TimePoint now);
    void BecomeMirror();
    void RefuseToMirror();
    void BecomePrimary();
    void LoadAndServeClients();
    void ContinueAsPrimary(TimePoint now);
    void LeaveMirrorRole();
    void LeavePrimaryRole();

    void Handle(const std::shared_ptr<Message>& message, const Client& client);
    void OnClientClosed(const Client& client);

    Farm& m_Farm;
    NetworkHost& m_Host;
    const Discovery m_Discovery;
    MessageIntake m_Intake;

    /// Until the first role, because a master that lacks another one's keys must leave no files.
    std::optional<OptionsFile::PauseAutoWrite> m_OptionsPause;
    std::optional<TimePoint> m_TakeoverTime; // while searching
    std::atomic<bool> m_PrimaryLost = false; // a connection to a primary has ended
    std::atomic<TimePoint> m_LastContact = TimePoint::min(); // with that primary
    bool m_PrimaryMayReturn = false; // it ended without a goodbye
    std::optional<EngineConnectDelay> m_EngineDelay; // while waiting for clients
    std::optional<DatagramListenerThread> m_Listener; // owned by the master messenger's thread
};

}
