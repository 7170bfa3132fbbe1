#include "role/rolemachine.h"

#include <plonix/appevents.h>
#include <plonix/clientmessages.h>
#include <plonix/failures.h>
#include <plonix/jobfactory.h>
#include <plonix/mastermessenger.h>
#include <plonix/messenger.h>
#include <plonix/plonixapp.h>
#include <zelk/console.h>
#include <zelk/executable.h>
#include <zelk/format.h>
#include <zelk/log.h>
#include <zelk/threadpool.h>

#include "lifecycle/jobending.h"
#include "mirror/join.h"
#include "mirror/lastrole.h"

namespace plonix {
namespace {

void StopClientMessenger()
{
    Messenger::Stop(/*sleeping=*/false, /*wait=*/true, /*restart=*/false);
}

}

RoleMachine::RoleMachine(Farm& farm, NetworkHost& host, Discovery discovery)
    : m_Farm(farm),
      m_Host(host),
      m_Discovery(discovery),
      m_Intake([this](const auto& message, const Client& client) { Handle(message, client); }),
      m_OptionsPause(std::in_place, PlonixApp::GetOptions())
{
    RecallRole(m_Farm);
    MessageReceivedEvt::AddHandler(this, [this](MessageReceivedEvt& event) {
        if (event.message && event.client)
            m_Intake.Receive(event.message, event.client);
    });
    MasterMessenger::ClientClosed().Connect(this, &RoleMachine::OnClientClosed);

    MessengerConnectedEvt::AddHandler(this, [this](Event&) { m_Host.Wake(); });
    MessengerDisconnectedEvt::AddHandler(this, [this](MessengerDisconnectedEvt& event) {
        m_LastContact = event.lastContact;
        m_PrimaryLost = true;
        m_Host.Wake();
    });

    // A search that has ended early is repeated at once.
    MessengerStoppedEvt::AddHandler(this, [this](Event&) { m_Host.Wake(); });

    PrimaryMasterStartupEvt::AddHandler(this, [this](Event&) {
        RememberRole(m_Farm);
        const auto now = std::chrono::steady_clock::now();
        if (m_Discovery == Discovery::On)
            m_Listener.emplace(m_Host, Messenger::MasterPort(),
                               m_PrimaryMayReturn ? Takeover(now) : std::nullopt);
        else
            LogInfo("UDP system is disabled");
    });
    PrimaryMasterCleanupEvt::AddHandler(this, [this](Event&) {
        m_Listener.reset();
        m_Host.Wake();
    });
}

RoleMachine::TimePoint RoleMachine::TakeoverTime() const
{
    // Another master that has been reached but does not answer is still loading its data.
    return m_TakeoverTime && !Messenger::HasReachedMaster() ? *m_TakeoverTime : TimePoint::max();
}

bool RoleMachine::ReadyToDispatch(TimePoint now)
{
    _CallEntry here;

    if (m_Farm.role == Role::Searching)
        Search(now);
    else if (m_Farm.role != Role::Mirror)
        ContinueAsPrimary(now);
    else if (m_PrimaryLost || !Messenger::IsConnected())
        LeaveRole();
    return m_Farm.role == Role::Dispatching;
}

// Searching

void RoleMachine::Search(TimePoint now)
{
    if (!m_TakeoverTime) {
        Time delay = m_Farm.masters.RestartDelayForMaster();
        if (m_Farm.mayBeOutdated)
            delay += Messenger::LostClientTimeout();
        m_TakeoverTime = now + Timeout(delay.ToDuration()).Duration();
        // A primary that has crashed may return, and has the newest data.
        if (m_PrimaryMayReturn)
            *m_TakeoverTime +=
                std::max(m_LastContact.load() + Messenger::LostClientTimeout() - now, {});
        LogStatus("Set to become primary master at: " + FormatTimePoint(*m_TakeoverTime));
    }

    // Stopping comes first, so that a primary that answers at the last moment is not overlooked.
    const bool searchIsOver = now >= TakeoverTime();
    if (searchIsOver)
        StopClientMessenger();

    if (Messenger::IsConnected() || m_PrimaryLost) {
        BecomeMirror();
    } else if (searchIsOver) {
        BecomePrimary();
    } else if (!Messenger::IsRunning()) {
        Messenger::PurgeMessageQueues();
        Messenger::Start();
    }
}

void RoleMachine::LeaveRole()
{
    _CallEntry here;

    if (m_Farm.role == Role::Searching)
        return;
    if (m_Farm.IsMirror())
        LeaveMirrorRole();
    else
        LeavePrimaryRole();

    m_Farm.role = Role::Searching;
    m_Farm.ClearData();
    Failures::Clear();
    ProductManager::ResetProducts();
    m_Host.Wake();
}

// The mirror

void RoleMachine::BecomeMirror()
{
    // One that already had a role may have newer data than its files, and a full disk or a lost
    // file server is temporary.
    const bool hasJustStarted = m_OptionsPause.has_value();
    m_OptionsPause.reset();
    if (!m_Farm.database.Prepare() && hasJustStarted)
        return RefuseToMirror();

    LogStatus("Becoming a Mirror");
    m_TakeoverTime.reset();
    m_Farm.role = Role::Mirror;
    m_Farm.hasJoined = false;
    m_Farm.mayBeOutdated = true;
    m_PrimaryMayReturn = true;
}

void RoleMachine::RefuseToMirror()
{
    // It would seem to have the farm's jobs, and lose them at its next restart.
    const String problem =
        "This Master ends instead of becoming a mirror, because it cannot write to "
        + m_Farm.database.Directory();
    LogFatal(problem);
    stdErr.PutLine(problem);
    Executable::Fail(0);
    m_Host.RequestStop();
}

bool RoleMachine::GotMirrorMessage()
{
    std::shared_ptr<Message> message;
    if (!m_Farm.IsMirror() || !Messenger::Get(message))
        return false;

    if (message->Type() == ClientDisconnectMsg::TYPE()) {
        m_PrimaryLost = true;
        m_PrimaryMayReturn = false;
    }
    Handle(message, /*client=*/nullptr);
    return true;
}

void RoleMachine::LeaveMirrorRole()
{
    LogStatus("Leaving mirror mode and searching for a Master...");
    StopClientMessenger();
    while (GotMirrorMessage()) {}

    Messenger::PurgeMessageQueues();
    m_PrimaryLost = false;
    AbandonFullUpdate(m_Farm);
}

// The primary

void RoleMachine::BecomePrimary()
{
    _CallEntry here;

    LogSystem("Becoming the primary Master");
    m_OptionsPause.reset();
    if (!m_Farm.database.Prepare())
        LogWarning("Could not create disk database folder: Data will not be saved to peristent "
                   "storage");
    m_TakeoverTime.reset();
    m_Farm.role = Role::WaitingForClients;
    m_Farm.mayBeOutdated = false;
    m_Farm.masters.Clear();
    (void)m_Host.TakeResignationRequest(); // one that was meant for an earlier term

    try {
        LoadAndServeClients();
    } catch (const std::exception& e) {
        LogError(
            SFormat("Failed to load the data, restarting Master search process: %s", e.what()));
        LeaveRole();
    }
    m_Host.Wake();
}

void RoleMachine::LoadAndServeClients()
{
    // Messages that carry a job cannot be unpacked without its product.
    m_Farm.products.Load();
    m_Intake.Hold();
    MasterMessenger::Start();
    m_Farm.LoadData();
    m_EngineDelay.emplace(m_Farm, std::chrono::steady_clock::now());
    m_Intake.Open();
}

void RoleMachine::ContinueAsPrimary(TimePoint now)
{
    if (m_Host.TakeResignationRequest())
        return LeaveRole();
    if (!MasterMessenger::IsRunning()) {
        LogError("Master is waiting for clients but MasterMessenger is no longer running: "
                 "restarting Master search process.");
        return LeaveRole();
    }

    if (m_EngineDelay && m_EngineDelay->IsReady(now)) {
        m_EngineDelay.reset();
        LogStatus("Master is now ready to dispatch work!");
        m_Farm.role = Role::Dispatching;
        EndAbandonedJobs(m_Farm, m_Farm.jobs.GetAllJobs());
    }
}

void RoleMachine::StopServingClients()
{
    _CallEntry here;

    MasterMessenger::Stop();
    ThreadPool::Flush();
}

void RoleMachine::LeavePrimaryRole()
{
    LogDebug("Reverting to search mode");
    StopServingClients();
    m_PrimaryMayReturn = false; // the next term begins with a start, not with a takeover
    m_Intake.Close();
    m_EngineDelay.reset();
    m_Farm.masters.NoLongerPrimaryMaster();
    m_Farm.watchers.Clear();
}

// Messages

void RoleMachine::Handle(const std::shared_ptr<Message>& message, const Client& client)
{
    try {
        m_Farm.handlers.Dispatch(message, client);
    } catch (const std::exception& e) {
        LogError(SFormat("Failed to handle %s from %s: %s", message->TypeName(),
                         NameOf(client).c_str(), e.what()));
    }

    if (client && message->Type() == ClientDisconnectMsg::TYPE()) {
        MasterMessenger::ClientSentDisconnect(client);
        LogDebug(SFormat("%llu clients still connected", MasterMessenger::ClientCount()));
        m_Host.StopIfLastClientLeft();
    }
}

void RoleMachine::OnClientClosed(const Client& client)
{
    m_Farm.watchers.RemoveClient(client);
}

}
