#include "dispatch/dispatchlog.h"

#include <plonix/communicationoptions.h>
#include <plonix/dispatchmessages.h>
#include <plonix/distributionoptions.h>
#include <plonix/plonixapp.h>
#include <plonix/settingevents.h>
#include <plonix/settingmessages.h>
#include <zelk/format.h>

#include "farm/farm.h"

namespace plonix {
namespace {

void TurnLogDispatchOff(Farm& farm)
{
    constexpr const char* k_Option = "LogDispatch";
    PlonixApp::GetOptions().SetValue(o_Distribution, k_Option, String(k_No));

    const auto message = CreateMessage<SetMasterOptionsMsg>();
    message->m_Section = o_Distribution;
    message->m_Values[k_Option] = k_No;
    farm.watchers.Notify({OptionChangedEvt::TYPE()}, message);
}

const char* WhyJobWasNotExamined(const Job& job)
{
    if (job.IsFinished())
        return "Job is finished";
    if (job.IsPaused())
        return "Job is paused";
    return "No Engines available for this job.\n\nCheck the Engine dispatch report for an engine\n"
           "to see why this job is not being dispatched";
}

String JobWatchAnswer(const Farm& farm, const UID& id, const String& lines)
{
    const auto job = farm.jobs.FindPublished(id);
    if (!job)
        return lines.Empty() ? "Job {" + id.ToString() + "} is not found" : lines;
    return job->Name() + "\n\n" + (lines.Empty() ? String(WhyJobWasNotExamined(*job)) : lines);
}

void SendDispatchResults(Host& host, const set<UID>& clients, const UID& id, const String& text)
{
    const auto message = DispatchResultMsg::Create(id, text);
    for (const UID& client : clients)
        host.SendToClient(client, message);
}

}

Path DispatchLogPath(const Path& directory)
{
    return directory / "Dispatch.log";
}

void DispatchLogFile::OpenIfRequested(const DistributionOptions& options, TimePoint now)
{
    if (IsOpen() || !options.logDispatch)
        return;

    LogDebug("Starting global dispatch log");
    m_StopTime = now + FromSeconds(options.logDispatchTime);
    m_Log = std::make_shared<Log>(LogLevel::Info);
    m_Log->SetLogMemoryLimit(0);
    try {
        m_Log->SetFile(DispatchLogPath(Application::GetLogDir()), LogLevel::Unchanged,
                       /*eraseOld=*/true);
    } catch (const Exception& e) {
        LogWarning("Dispatching continues without its log file: " + e.Message());
        m_StopTime = {};
    }
}

void DispatchLogFile::WritePass(Farm& farm, const String& lines, TimePoint now)
{
    m_Log->DoLog(LogLevel::Info, "Dispatch:\n" + lines + "\n");
    if (now <= m_StopTime)
        return;

    LogDebug("Stopping global dispatch logging");
    m_Log->DoLog(LogLevel::Status, "Dispatch logging automatically stopped.");
    m_Log.reset();
    TurnLogDispatchOff(farm);
}

DispatchLog::DispatchLog(DispatchLogFile& file, DispatchWatches watches)
    : m_File(file),
      m_ToFile(file.IsOpen()),
      m_Watches(std::move(watches))
{
    if (!m_Watches.engines.empty())
        LogDebug(SFormat("Watching %zu engines for dispatch loop", m_Watches.engines.size()));
    if (!m_Watches.jobs.empty())
        LogDebug(SFormat("Watching %zu jobs for dispatch loop", m_Watches.jobs.size()));
}

void DispatchLog::SetEngine(const ClientEngine* engine)
{
    const UID id = engine ? engine->ID() : UID::Null;
    m_Engine = engine;
    m_EngineText = id && m_Watches.engines.contains(id) ? &m_WatchedTexts[id] : nullptr;
}

void DispatchLog::SetJob(const UID& job)
{
    m_JobText = IsJobWatched(job) && job ? &m_WatchedTexts[job] : nullptr;
}

bool DispatchLog::HasReaders() const
{
    return m_ToFile || !m_Watches.engines.empty() || !m_Watches.jobs.empty();
}

void DispatchLog::Append(const String& line)
{
    if (m_ToFile)
        m_FileText += line;
    if (m_EngineText)
        *m_EngineText += line + "\n" + m_Engine->Report();
    if (m_JobText) {
        if (!m_JobText->Empty() && !m_JobText->EndsWith("\n"))
            *m_JobText += "\n";
        *m_JobText += m_Engine->Name() + ": " + line;
    }
}

void DispatchLog::Deliver(Farm& farm, TimePoint now)
{
    if (m_ToFile)
        m_File.WritePass(farm, m_FileText, now);
    for (const auto& [id, clients] : m_Watches.engines)
        SendDispatchResults(farm.host, clients, id, m_WatchedTexts[id]);
    for (const auto& [id, clients] : m_Watches.jobs)
        SendDispatchResults(farm.host, clients, id, JobWatchAnswer(farm, id, m_WatchedTexts[id]));
}

}
