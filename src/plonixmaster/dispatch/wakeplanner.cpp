#include "dispatch/wakeplanner.h"

#include <climits>
#include <cmath>

#include <plonix/distributionoptions.h>
#include <plonix/distributornames.h>
#include <plonix/framenumbering.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>

#include "dispatch/jobrows.h"
#include "farm/farm.h"

namespace plonix {
namespace {

using namespace std::chrono_literals;

constexpr auto k_WakeCleanupInterval = 60s;
constexpr auto k_WakeIdleInterval = 1s;
constexpr auto k_LongestWakeBackoff = std::chrono::minutes(24h);
/// How long a new job may take to be inserted. After that it counts as rejected.
constexpr auto k_InsertionTimeout = 60s;

/// Returns 0 if the job does not tell.
uint64 RemainingPackets(const Job& job)
{
    FrameSet frames = FrameSet::Parse(job.GetParameterString(p_Range));
    const int step = GetWholeFrameStep(job);
    if (step > 1)
        frames.KeepSteps(FrameNumbering::Of(job).firstFrame, step);
    if (frames.empty())
        return 0;

    const double remaining = frames.size() * (100.0 - job.PercentDone()) / 100;
    const uint64 count = std::max(1LL, std::llround(remaining));
    const uint64 packetSize = std::max(1U, job.GetParameterString(p_PacketSize).Uint());
    const uint64 framesPerPacket = (packetSize - 1) / step + 1;
    return (count + framesPerPacket - 1) / framesPerPacket;
}

/// True if the job gets no engine until it or an option is changed.
bool IsHeldByOptions(const Job& job)
{
    const auto options = Distribution();
    if (options->priorityZeroIsPaused && job.Priority() == 0)
        return true;

    // Inclusions count only if all pools are searched at once.
    const bool isIncluded = options->ignorePoolPriority && !job.IncludeEngines().empty();
    return !options->useWholeSystem && !job.Pool() && !isIncluded;
}

String WhyEngineCannotTake(const Farm& farm, const Engine& engine, const Job& job, TimePoint now)
{
    if (!engine.CanWorkOnType(job.Type()))
        return " cannot work on this type of job";
    if (!engine.CanWorkOnPool(job.Pool()))
        return " cannot work on jobs from this pool";
    if (job.Excludes(engine))
        return " is excluded from working on this job";
    const auto failures = farm.failureStreaks.Find(engine.ID(), job.Type(), job.ID());
    if (HasReachedLimit(failures.jobsOfProduct, farm.maxTypeFailures))
        return " has failed on this type of job too many times";
    if (HasReachedLimit(failures.onJob, farm.maxJobFailures))
        return " has failed on this job too many times";
    if (failures.nextTry > now)
        return " has failed on this job, and gets it again after "
            + FormatTimePoint(failures.nextTry);
    return "";
}

}

void WakePlanner::Write(const String& line, LogLevel level) const
{
    if (m_Log)
        m_Log->DoLog(level, line);
}

Timeout WakePlanner::Turn(const Moment& now)
{
    _CallEntry here;

    if (m_Farm.IsMirror()) {
        Reset();
        return k_WakeCleanupInterval;
    }
    if (m_Farm.role < Role::WaitingForClients)
        return k_WakeIdleInterval;

    QueueArrivals(now.steady);
    if (!std::exchange(m_QueuedLoadedJobs, true))
        QueueLoadedJobs();
    ForgetRemovedEngines();

    const auto options = Distribution();
    int budget = options->wolStaggerCount;
    if (budget == 0 && options->wolStaggerDelay == 0) {
        OfflineCleanup();
        return k_WakeCleanupInterval;
    }

    Write(SFormat("WOL:  Starting execution loop. count = %d", budget));
    const bool handledEngine = WakeGoodEngines(budget, now);
    Write(SFormat("WOL:  Ending execution loop.   count = %d", budget));

    // Cycles for idle engines follow each other forever, so the end of one is no progress.
    const bool progressed = handledEngine && (m_CurrentJob || m_CurrentCount > 0);
    if (options->wolStaggerDelay == 0 && !progressed)
        return k_WakeIdleInterval;
    return options->wolStaggerDelay;
}

void WakePlanner::Reset()
{
    m_Arrivals.Exchange({});
    m_QueuedLoadedJobs = false;
    m_Pending.clear();
    m_Processed.clear();
    m_CurrentJob.reset();
    m_CurrentCount = 0;
}

// The queues of jobs

void WakePlanner::AddJob(const UID& id, TimePoint now)
{
    Write("WOL:  Added new job: " + id.ToString());
    m_Arrivals.Lock()->push_back({id, now});
}

void WakePlanner::QueueArrivals(TimePoint now)
{
    for (const Arrival& arrival : m_Arrivals.Exchange({})) {
        if (m_Farm.jobs.FindPublished(arrival.job))
            m_Pending.push_back(arrival.job);
        else if (now < arrival.time + k_InsertionTimeout)
            m_Arrivals.Lock()->push_back(arrival);
    }
}

void WakePlanner::QueueLoadedJobs()
{
    Write("WOL:  Initializing with current jobs in priority order");

    set<std::pair<int, UID>> byPriority;
    for (const UID& id : m_Farm.jobs.GetAllJobs()) {
        if (const auto job = m_Farm.jobs.FindPublished(id))
            byPriority.emplace(job->Priority(), id);
    }
    m_Pending.clear();
    for (const auto& [priority, id] : byPriority)
        m_Pending.push_back(id);
}

void WakePlanner::OfflineCleanup()
{
    m_Pending.insert(m_Pending.begin(), m_Processed.begin(), m_Processed.end());
    m_Processed.clear();
    if (m_Pending.empty())
        return;

    Write("WOL:  Checking for deleted jobs");
    std::erase_if(m_Pending, [&](const UID& id) {
        const auto job = m_Farm.jobs.FindPublished(id);
        return !job || job->IsFinished();
    });
}

bool WakePlanner::CannotUseEnginesNow(const Job& job, const Moment& now) const
{
    const JobFailures failures = GetFailures(m_Farm, job.ID(), job.FailureLimit());
    return job.IsPaused() || IsHeldByOptions(job) || job.StartAfter() > now.date
        || HasReachedLimit(failures.count, failures.limit) || failures.nextTry > now.steady
        || !job.MustWaitForJob().Empty();
}

void WakePlanner::FindNextJob(const Moment& now)
{
    m_CurrentJob.reset();
    while (!m_Pending.empty()) {
        const auto job = m_Farm.jobs.FindPublished(m_Pending.front());
        m_Pending.pop_front();
        if (!job)
            continue;

        if (job->IsFinished() || !job->WorkAvailable()) {
            Write("WOL:  Removing finished job: " + job->Name());
        } else if (CannotUseEnginesNow(*job, now)) {
            m_Processed.push_back(job->ID());
        } else {
            m_CurrentJob = job;
            return;
        }
    }
    Write("WOL:  No Jobs found that need engines now");
}

// The engines

void WakePlanner::ForgetRemovedEngines()
{
    for (auto known = m_Engines.begin(); known != m_Engines.end();) {
        if (m_Farm.engines.Find(known->first) == known->second.engine) {
            ++known;
            continue;
        }
        known = m_Engines.erase(known);
        Write(SFormat("WOL:  Removing old EngineHandle, Current Engines: %zu", m_Engines.size()));
    }
}

void WakePlanner::UpdateData(TimePoint now)
{
    Write("WOL:  Refreshing Engine data");
    for (const auto& engine : m_Farm.engines.GetAllEngines()) {
        EngineInfo& info = m_Engines[engine->ID()];
        if (!std::exchange(info.engine, engine)) {
            Write("WOL:  Added Engine" + engine->Name()
                  + SFormat(", engine count: %zu", m_Engines.size()));
        }

        info.handled = false;
        if (std::exchange(info.online, engine->Online()) && !info.online) {
            info.wakeCount = 0;
            const Timeout asleep = std::chrono::minutes(engine->GetMinSleepTime());
            info.nextWake = now + asleep.Duration(); // without an overflow
            Write("WOL:  " + engine->Name() + " is now asleep -- will be woken after "
                  + FormatTimePoint(info.nextWake));
        }
    }
}

uint64 WakePlanner::EnginesWanted() const
{
    if (!m_CurrentJob)
        return std::min<uint64>(Distribution()->minOnlineEngines, m_Engines.size());

    uint64 wanted =
        std::ranges::count_if(m_Engines, [pool = m_CurrentJob->Pool()](const auto& known) {
            return known.second.engine->CanWorkOnPool(pool);
        });
    const uint64 usageLimit = std::abs(int64{m_CurrentJob->UsageLimit()});
    for (const uint64 bound : {RemainingPackets(*m_CurrentJob), usageLimit}) {
        if (bound > 0)
            wanted = std::min(wanted, bound);
    }
    return wanted;
}

String WakePlanner::WhyNotEligible(const EngineInfo& info, TimePoint now) const
{
    const Engine& engine = *info.engine;
    if (!engine.Online() && engine.GetMinSleepTime() == 0)
        return " WOL is not enabled on this offline node";
    if (info.nextWake > now)
        return " WOL sent recently, will be ready for another " + FormatTimePoint(info.nextWake);
    if (!engine.Enabled())
        return " Engine is disabled, so it is unavailable for WOL";
    return m_CurrentJob ? WhyEngineCannotTake(m_Farm, engine, *m_CurrentJob, now) : "";
}

/// Online engines come first, and within each group those of higher priority.
vector<WakePlanner::EngineInfo*> WakePlanner::GetEnginesForCurrentJob(TimePoint now)
{
    String report =
        SFormat("WOL:  Looking for %llu Engines to wake for ", m_CurrentCount) + Subject("Job: ");
    std::multimap<std::pair<bool, int>, EngineInfo*, std::greater<>> ranked;
    for (auto& [id, info] : m_Engines) {
        if (info.handled)
            continue;
        if (const String reason = WhyNotEligible(info, now); reason.Empty())
            ranked.emplace(std::pair(info.engine->Online(), info.engine->Priority()), &info);
        else
            report += "\n\t" + info.engine->Name() + reason;
    }
    Write(report);

    vector<EngineInfo*> engines;
    for (const auto& [rank, info] : ranked)
        engines.push_back(info);
    return engines;
}

bool WakePlanner::IsBusy(const ClientEngine& engine, Time now) const
{
    const EngineRoom room(engine, m_Farm.work, *Distribution(), now);
    if (!m_CurrentJob)
        return room.Load().cpus != 0 || room.Load().ram != 0;

    return !engine.IsWorkingOnJob(m_CurrentJob->ID())
        && !(room.HasEnoughCPUs(Needs::Of(*m_CurrentJob).cpus)
             && room.HasEnoughRAM(m_CurrentJob->RAM()));
}

// Cycles

String WakePlanner::Subject(const char* jobPrefix) const
{
    return m_CurrentJob ? jobPrefix + m_CurrentJob->Name() : "Idle Engines";
}

void WakePlanner::BeginCycle(const Moment& now)
{
    if (m_CurrentJob) {
        Write("WOL:  Finished with current job: " + m_CurrentJob->Name());
        if (m_KeepsFailing)
            m_Processed.push_back(m_CurrentJob->ID()); // it may need more engines later
    }

    FindNextJob(now);
    UpdateData(now.steady);
    m_CurrentCount = EnginesWanted();
    m_KeepsFailing =
        m_CurrentJob && m_Farm.failureStreaks.GetsOneEngineAtATime(m_CurrentJob->ID(), now.steady);
    if (m_KeepsFailing)
        m_CurrentCount = std::min<uint64>(m_CurrentCount, 1);
    Write("WOL: " + Subject("Job ") + SFormat(" count: %llu", m_CurrentCount));
}

/// A negative budget means no limit. Returns true if an engine was handled.
bool WakePlanner::WakeGoodEngines(int& budget, const Moment& now)
{
    if (m_Pending.empty() && !m_Processed.empty()) {
        Write("WOL:  Swapping processed and pending lists");
        m_Pending.swap(m_Processed);
    }
    if (m_CurrentCount == 0)
        BeginCycle(now);

    const vector<EngineInfo*> engines = GetEnginesForCurrentJob(now.steady);
    if (engines.empty()) {
        m_CurrentCount = 0;
        Write("WOL:  No more engines to wake for " + Subject("job: "));
        if (m_CurrentJob)
            m_Processed.push_back(std::exchange(m_CurrentJob, nullptr)->ID());
        return false;
    }

    Write(SFormat("WOL:  found %zu engines. count = %d m_CurrentCount = %llu", engines.size(),
                  budget, m_CurrentCount));
    for (EngineInfo* info : engines) {
        if (budget == 0 || m_CurrentCount == 0)
            break;
        if (CountOrWake(*info, now)) {
            budget = std::max(budget, INT_MIN + 1) - 1;
            --m_CurrentCount;
        }
    }
    return engines.front()->handled;
}

/// Returns false for an engine that is online but busy.
bool WakePlanner::CountOrWake(EngineInfo& info, const Moment& now)
{
    const ClientEngine& engine = *info.engine;
    info.handled = true;

    if (!engine.Online()) {
        Write("WOL:  Sent Wake-On-Lan Packet to Machine: " + engine.Name(), LogLevel::Info);
        m_Wake(engine);
        info.nextWake =
            now.steady + std::min(std::chrono::minutes(++info.wakeCount), k_LongestWakeBackoff);
        return true;
    }

    const bool busy = IsBusy(engine, now.date);
    Write((busy ? "WOL:  Not counting busy engine: " : "WOL:  Counting available engine: ")
          + engine.Name());
    return !busy;
}

}
