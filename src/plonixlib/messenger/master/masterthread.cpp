#include "messenger/master/masterthread.h"

#include <plonix/appevents.h>
#include <plonix/appqueries.h>
#include <plonix/communicationoptions.h>
#include <zelk/executable.h>
#include <zelk/ipaddress.h>
#include <zelk/optionsfile.h>

#include "messenger/client/clientthread.h"
#include "messenger/master/intake.h"
#include "messenger/transport/connectionproblems.h"

namespace plonix {

using namespace std::chrono_literals;

namespace {

Duration LostClientInterval()
{
    return CommunicationTime(o_CheckForLostClients, o_CheckForLostClientsDefault);
}

KeyPair LoadOrCreateMasterKeys()
{
    // The search may just have found another master whose keys this one lacks.
    const Executable* executable = Executable::GetExecutable();
    if (executable && !executable->Running())
        Exception::Throw("MasterMessenger", "Startup", Err::WrongState, "The program is exiting");

    try {
        const std::optional<KeyPair> loaded = LoadMasterKeys();
        if (!loaded)
            return CreateMasterKeys();
        LogSystem("Loaded Master public key: derived from " + FindKeyFile(k_PrivateKeyFile));
        return *loaded;
    } catch (const Exception& e) {
        const auto* failedWrite = dynamic_cast<const FileException*>(&e);
        ReportConnectionProblem(failedWrite ? e.Message() + ": " + failedWrite->Filename()
                                            : e.Message());
        ExitWithFailure();
        throw;
    }
}

}

MasterThread& MasterThread::Instance()
{
    static MasterThread& instance = *new MasterThread;
    return instance;
}

void MasterThread::Stop()
{
    Signal(0);
    m_Waker.Wake();
    if (!IsCurrentThread())
        WaitFor();
}

bool MasterThread::Startup()
{
    _CallEntry here;

    ClientThread::Instance().Stop(/*sleeping=*/false, /*wait=*/true, /*restart=*/false);
    LogStatus("Master Messenger Starting up!");
    try {
        Listen();
    } catch (const std::exception& e) {
        LogError(SFormat("Unable to start Master Messenger: %s", e.what()));
        return false;
    }

    LogDebug("Signaling primary master startup event");
    PrimaryMasterStartupEvt().Trigger();
    LogDebug("Successfully started Master Messenger");
    return true;
}

void MasterThread::Listen()
{
    const std::shared_ptr<const ConnectionSettings> settings = LoadConnectionINI();
    OptionsFile& options = AppQueries::GetOptions();

    m_HangCheck.emplace(settings->lostClient, settings->keepAlive);
    m_MayBeReplaced = false;
    m_Wakeups.emplace(m_Waker);
    m_Listener.emplace(settings->MasterAddresses(options), settings->MasterPort(options),
                       LoadOrCreateMasterKeys().secretKey);
    m_Listening = true;
    m_Hub.Open(*settings);
}

bool MasterThread::Execute()
{
    try {
        Pump();
    } catch (const zmq::error_t& e) {
        LogError(SFormat("Master Messenger failed reading from the main communication socket: %s",
                         e.what()));
        return false;
    }
    if (MayBeReplaced()) {
        // Those that have connected to the new primary would still receive messages from this one.
        LogSystem("This Master has hung, and a mirror may have taken over: resigning");
        m_Hub.KeepOnlyMirrors();
        return false;
    }
    CheckForLostClients(SteadyClock::now());
    return true;
}

void MasterThread::Pump()
{
    // An idle master should sleep, but must notice a changed interval.
    const TimePoint nextCheck =
        SteadyClock::now() + std::clamp<Duration>(LostClientInterval() / 2, 100ms, 1s);
    zmq::pollitem_t items[] = {m_Wakeups->PollItem(), m_Listener->PollItem()};
    auto& [wakeups, frames] = items;
    PollUntil(items, std::min(nextCheck, m_NextRetry.value_or(nextCheck)));

    if (frames.revents)
        ReadFrames();
    if (wakeups.revents)
        m_Wakeups->Reset();
    if (wakeups.revents || (m_NextRetry && SteadyClock::now() >= *m_NextRetry))
        m_NextRetry = m_Hub.RetryBacklog();
}

void MasterThread::ReadFrames()
{
    // Limited, so that a flood delays neither retries nor a stop.
    constexpr int k_Batch = 1024;

    for (int i = 0; i < k_Batch; ++i) {
        std::optional<zmq::message_t> bytes = m_Listener->Receive();
        if (!bytes || MayBeReplaced())
            return;
        if (WouldLog(LogLevel::Debug))
            LogDebug(SFormat("Received %zu bytes", bytes->size()));
        Intake::Receive(m_Hub, std::make_shared<ReceivedFrame>(std::move(*bytes)),
                        SteadyClock::now());
    }
}

bool MasterThread::MayBeReplaced()
{
    // Called before each message is handled, because a mirror's goodbye may be the first one.
    if (m_HangCheck->HasHung())
        m_MayBeReplaced = m_Hub.Table().HasMirrors();
    return m_MayBeReplaced;
}

void MasterThread::CheckForLostClients(TimePoint now)
{
    if (now - m_LastCheck <= LostClientInterval())
        return;
    m_LastCheck = now;
    const std::shared_ptr<const ConnectionSettings> settings = CurrentSettings();
    Intake::ReportLostClients(m_Hub, now - settings->lostClient);
    Intake::ReportSlowClients(m_Hub, settings->maxBacklog);
}

void MasterThread::Cleanup()
{
    _CallEntry here;

    LogStatus("Master Messenger stopping");
    if (!Intake::WaitUntilHandled(m_Hub, SteadyClock::now() + 2s))
        LogWarning("Master Messenger is stopping before all received messages were handled");

    const TimePoint deadline = SteadyClock::now() + 1s;
    m_Hub.Dismiss(deadline);
    try {
        PrimaryMasterCleanupEvt().Trigger();
    } catch (const std::exception& e) {
        LogError(SFormat("A handler of PrimaryMasterCleanupEvt failed: %s", e.what()));
    }

    m_Listening = false;
    m_Listener.reset();
    m_Wakeups.reset();
    m_Hub.CloseAll(deadline);
    ClientThread::Instance().State().PurgeQueues();
    _RFlushNameCache();
    LogDebug("Master Messenger finished cleaning up");
}

bool MasterThread::OnException(const Exception*)
{
    LogError("Master Messenger shutting down because of last exception");
    return false;
}

void MasterThread::Report(FILE* file) const
{
    _DoFTrace(file, "Master Messenger is %s   %s zmq::socket_t object\n",
              IsRunning() ? "RUNNING" : "stopped", m_Listening ? "have" : "no");
    m_Hub.Report(file);
    _DoFTrace(file, "\n");
}

}
