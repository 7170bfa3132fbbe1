// What happens to an engine's record and its units when the engine connects and disconnects.

#include "handlers/engineconnection.h"

#include <plonix/clientmessages.h>
#include <plonix/enginemessages.h>
#include <plonix/mergenames.h>
#include <plonix/processnames.h>
#include <plonix/rendernames.h>
#include <plonix/workmessages.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

#include "base/attempt.h"
#include "dispatch/jobtests.h"
#include "farm/farm.h"
#include "lifecycle/answers.h"
#include "lifecycle/eventsenders.h"
#include "lifecycle/jobchanges.h"
#include "lifecycle/lifecycle.h"

namespace plonix {
namespace {

constexpr const char* k_RecoveryReason = "Master lost work recovery";

/// The handling of one EngineConnectMsg. The engine gets no work meanwhile, or a unit could
/// overtake the settings that it must be rendered with.
class EngineConnection {
public:
    EngineConnection(Farm& farm, const EngineConnectMsg& report, const Client& client)
        : m_Farm(farm),
          m_Report(report),
          m_Client(client),
          m_ID(report.ID())
    {
        std::tie(m_Engine, m_IsNew) = farm.engines.FindOrInsert(report);
        m_IsRepeated = m_Engine->Online();
        for (const auto& unit : report.m_Work)
            m_Reported.insert(unit->ID());
        m_Engine->BeginConnecting();
    }

    ~EngineConnection() { m_Engine->EndConnecting(); }

    EngineConnection(const EngineConnection&) = delete;
    EngineConnection& operator=(const EngineConnection&) = delete;

    /// Returns false, and must be repeated, if a client has removed the record meanwhile.
    bool Run()
    {
        LogArrival();
        const set<UID> lost = m_Farm.lostWork.TakeMissingWork(m_ID, m_Report.Name(), m_Reported);

        // Before the engine is online, or it could be given the resources or frames of these units.
        const String workText = AdoptReportedWork();
        EndUnreportedWork();
        RecoverLostWork(lost);
        if (!SetOnline())
            return false;

        if (m_IsRepeated)
            SendEngineUpdatedEvent(m_Farm, m_Engine);
        else
            SendEngineConnectedEvent(m_Farm, m_Engine);
        LogOutcome(workText);
        SendSettings();
        return true;
    }

private:
    void LogArrival() const
    {
        if (m_IsNew) {
            LogInfo("First time initialization for Engine " + m_Report.Name() + " {"
                    + m_ID.ToString() + "}");
        } else if (m_IsRepeated) {
            LogInfo("Engine '" + m_Report.Name() + "' thinks it is connecting again");
        }
    }

    /// Returns a log line for each unit that was not already at work on the engine.
    String AdoptReportedWork()
    {
        const set<UID> running = m_Engine->GetRunningWork();
        String text;
        for (const auto& reported : m_Report.m_Work) {
            const std::shared_ptr<Job> unit = Register(reported);
            if (!m_IsRepeated || !running.contains(unit->ID()) || !IsOwner(*unit))
                text += k_NL + ("\t" + ContinueOrStop(unit));
            RepeatOvertimeStop(unit->ID());
        }
        return text;
    }

    /// Enters the unit in all books, whether or not it may continue. Returns the live unit.
    std::shared_ptr<Job> Register(const std::shared_ptr<Job>& reported)
    {
        const UID id = reported->ID();
        LogDebug("Adding Work '" + reported->Name() + "' to Engine: " + m_Report.Name());
        const std::optional<WorkInfo> known = m_Farm.work.Find(id);
        if (const String peer = reported->Get(p_OutputPeer); !peer.Empty())
            reported->Set(p_OutputPeer, ReachablePeer(peer, m_Client));
        m_Farm.work.InsertWork(reported, m_Farm.jobs.FindJobName(reported->Parent()), m_ID,
                               PoolOf(*reported));
        if (known && known->engine != m_ID)
            ReleaseBooking(m_Farm, id, known->engine);

        const std::optional<WorkInfo> info = m_Farm.work.Find(id);
        if (!info) // it has just ended
            return reported;

        Book(*info->unit);
        // Before a unit starts, it may run the first work of its job, which must not count as
        // overtime. The unit was delivered, although the engine may have left at that moment.
        if (reported->Status() == JobStatus::Assigned) {
            m_Farm.undeliveredWork.With([&](vector<UID>& units) { std::erase(units, id); });
            // Another master can have sent it. If the engine returns without it, it must be asked.
            static_cast<void>(m_Engine->SetConnectionOf(id, m_Client));
        } else if (!info->started) {
            m_Farm.work.WorkStarted(id, SteadyClock::now());
        }
        AdoptImages(*info->unit, *reported);
        return info->unit;
    }

    /// Units do not say through which pool they were dispatched.
    UID PoolOf(const Job& unit) const
    {
        return FindDispatchPool(*Distribution(), unit.Pool(), unit.IncludeEngines(), m_ID,
                                m_Engine->GetAllPools())
            .value_or(unit.Pool()); // the engine has left the pool meanwhile
    }

    /// Names that the engine reported before may have been lost with its old connection.
    static void AdoptImages(Job& unit, const Job& reported)
    {
        for (const char* name : {p_ImageFileList, p_ImagesLeftOut}) {
            if (const String value = reported.Get(name); !value.Empty())
                unit.Set(name, value);
        }
    }

    void Book(const Job& unit)
    {
        m_Farm.engines.Edit(m_Engine, [&](ClientEngine& engine) {
            engine.DelPendingWork(unit.ID());
            return engine.InsertRunningWork(unit);
        });
        // Whoever is ending the unit may have released it before it was booked again.
        if (m_Farm.work.IsEnding(unit.ID()))
            ReleaseBooking(m_Farm, unit.ID(), m_ID);
    }

    bool IsOwner(const Job& unit) const
    {
        const LockedJob job = m_Farm.jobs.FindAndLock(unit.Parent());
        return job && job.IsOwner(unit.ID());
    }

    bool MayContinue(const Job& unit) const
    {
        LockedJob job = m_Farm.jobs.FindAndLock(unit.Parent());
        if (!job || m_Farm.work.IsEnding(unit.ID()))
            return false;
        if (job.IsDeleteWhenFinished()) {
            job.AdoptUnit(unit.ID());
            return job.IsOwner(unit.ID());
        }

        bool accepted = false;
        Attempt("resume Work", unit, [&] { accepted = job.ChildJobStarted(unit, *m_Engine); });
        return accepted;
    }

    /// Returns the unit's line for the log. A stopped unit ends when the engine reports that.
    String ContinueOrStop(const std::shared_ptr<Job>& unit)
    {
        const bool continues = MayContinue(*unit);
        const std::shared_ptr<Job> job = m_Farm.jobs.Find(unit->Parent());
        if (!job) {
            Stop(*unit, JobStatus::Orphaned, "This job is no longer available");
        } else if (!continues) {
            Stop(*unit, JobStatus::Restarted,
                 "This work has already been restarted on another machine");
        } else if (job->Status() == RepeatMerge::k_Merging) {
            // The order to stop was lost with the connection. Merges continue.
            StopUnit(m_Farm, unit->ID(), RepeatMerge::k_Stopped, "The Job merges its images");
        }

        Attempt("announce the start of Work", *unit, [&] {
            SendWorkStartedEvent(m_Farm, job, unit, *m_Engine);
            MarkJobInProgress(m_Farm, unit->Parent(), unit->ID());
        });
        if (!job)
            return "Lost: '" + unit->Name() + "' from unknown job {" + unit->Parent().ToString()
                + "}";
        return (continues ? "'" : "Already restarted: '") + unit->Name() + "' from Job '"
            + job->Name() + "'";
    }

    /// The periodic check gives the order only once, and it can be lost with the connection.
    void RepeatOvertimeStop(const UID& unit) const
    {
        if (const auto info = m_Farm.work.Find(unit); info && info->overtime)
            StopUnit(m_Farm, unit, JobStatus::TimedOut, "This work has gone overtime");
    }

    void Stop(const Job& unit, int status, const char* reason) const
    {
        m_Farm.host.SendToClient(m_ID, StopWorkMsg::Create(unit.ID(), status, reason));
    }

    void EndUnreportedWork()
    {
        for (const UID& id : m_Engine->GetRunningWork()) {
            if (!m_Reported.contains(id))
                EndUnreportedUnit(id);
        }
    }

    void EndUnreportedUnit(const UID& id)
    {
        // An engine stays online while its connection is replaced, so a unit can be sent on the new
        // one before the report arrives, or still wait for a command of its job.
        const std::optional<WorkInfo> info = m_Farm.work.Find(id);
        const std::optional<Client> sentOn = m_Engine->ConnectionOf(id);
        if (!info || sentOn == m_Farm.host.FindClient(m_ID) || m_Engine->IsUnsent(id))
            return;

        if (info->started) {
            ProcessLostWork(m_Farm, id, m_ID);
            return;
        }

        // The engine may have received the unit after it made its report, so only its answer or the
        // start timeout ends the unit.
        m_Engine->AddPendingWork(id, SteadyClock::now());
        if (sentOn)
            StopUnit(m_Farm, id, JobStatus::Lost, k_RecoveryReason);
    }

    /// Asks the engine about the units that it had when it left, and has not reported. It may still
    /// hold their results.
    void RecoverLostWork(set<UID> units)
    {
        std::erase_if(units, [&](const UID& id) {
            const std::optional<WorkInfo> info = m_Farm.work.Find(id);
            return !info || info->engine != m_ID;
        });
        if (units.empty())
            return;

        // In case the engine leaves again before it answers.
        m_Farm.lostWork.Insert({m_ID, m_Report.Name(), units}, SteadyClock::now());
        for (const UID& id : units)
            StopUnit(m_Farm, id, JobStatus::Lost, k_RecoveryReason);
    }

    bool SetOnline()
    {
        Engine facts = m_Report;
        facts.SetStatus(Engine::k_Online);
        SetReachableInfoPeer(facts, m_Client);
        if (m_Client->m_Address.IsValidAddress())
            facts.Set(p_LastIP, ReachablePeer(m_Client->m_ListenAddress, m_Client));

        const auto lock = m_Engine->Lock();
        if (m_Farm.engines.Find(m_ID) != m_Engine)
            return false;

        m_Farm.engines.Edit(m_Engine, [&](ClientEngine& engine) {
            engine.UpdateInstance(facts); // from now on the record cannot be removed
            engine.ResetIdleTime(SteadyClock::now());
        });
        SendEngineHistoryElement(m_Farm, m_Engine, HistoryText());
        return true;
    }

    String HistoryText() const
    {
        if (m_IsRepeated)
            return " Engine reconnected and updated its own settings: " + UserAtClient(m_Client);
        return m_IsNew ? "Engine connected for the first time" : "Engine has reconnected";
    }

    void LogOutcome(const String& workText) const
    {
        const String name = m_Report.Name();
        if (!m_IsRepeated) {
            LogSystem("Engine connected: " + name + "\n\tID: " + m_ID.ToString()
                      + "  Status: " + m_Report.Get(p_Status) + " - real " + m_Engine->Get(p_Status)
                      + "  Version: " + VER_STRING(m_Report.Version()) + "  Started: "
                      + m_Report.StartTime().Format() + "  Listening: " + m_Client->m_ListenAddress
                      + (workText.Empty() ? " ... with no work " : " ... with work" + workText));
        } else if (!workText.Empty()) {
            LogWarning("Reconnecting Engine '" + name
                       + "' connected with unknown workers: " + workText);
        }
    }

    void SendSettings() const
    {
        m_Farm.watchers.AddWatch(m_ID, m_Client);
        SendEngineTo(m_Farm, m_ID, m_Client, {.options = true});
        m_Farm.host.SendTo(m_Client, KeepAliveMsg::Create());
    }

    Farm& m_Farm;
    const EngineConnectMsg& m_Report;
    const Client& m_Client;
    const UID m_ID;
    std::shared_ptr<ClientEngine> m_Engine;
    set<UID> m_Reported;
    bool m_IsNew = false;
    bool m_IsRepeated = false; // the master never saw the engine leave
};

}

String UserAtClient(const Client& client)
{
    return client ? client->User() + " @ " + client->Name() : NameOf(client);
}

String ReachablePeer(const String& peer, const Client& client)
{
    const size_t colon = std::string_view(peer).rfind(':');
    return client->AddressAsString()
        + std::string_view(peer).substr(colon == std::string_view::npos ? 0 : colon);
}

void SetReachableInfoPeer(Engine& engine, const Client& client)
{
    if (const String peer = engine.Get(p_InfoPeer);
        !peer.Empty() && client->m_Address.IsValidAddress())
        engine.Set(p_InfoPeer, ReachablePeer(peer, client));
}

void OnEngineConnectMsg(Farm& farm, const std::shared_ptr<EngineConnectMsg>& message,
                        const Client& client)
{
    _CallEntry here;

    if (!client)
        return;

    while (!EngineConnection(farm, *message, client).Run())
        LogInfo("Engine '" + message->Name() + "' was removed while it connected: adding it again");

    for (const UID& unit : message->m_UnknownWork) {
        LogWarning("Engine '" + message->Name() + "' runs Work {" + unit.ToString()
                   + "} of a product that is not installed: asking it to stop");
        farm.host.SendTo(
            client,
            StopWorkMsg::Create(unit, JobStatus::Orphaned, "The product of this work was removed"));
    }
}

}
