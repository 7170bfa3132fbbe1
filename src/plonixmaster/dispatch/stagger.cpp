#include "dispatch/stagger.h"

#include <plonix/communicationoptions.h>
#include <plonix/distributionoptions.h>
#include <zelk/format.h>

#include "dispatch/dispatchlog.h"

namespace plonix {
namespace {

String StaggerModeName(int mode)
{
    switch (mode) {
    case StaggerSettings::AllWork: return "[all work]";
    case StaggerSettings::WorkOnEngines: return "[work on engines]";
    case StaggerSettings::NewEngines: return "[engines]";
    default: return SFormat("[UNKNOWN %d]", mode);
    }
}

const UID& StaggerWindowKey(const StaggerSettings& rule, const UID& engine)
{
    return rule.mode == StaggerSettings::WorkOnEngines ? engine : UID::Null;
}

}

const char* StaggerSettings::SourceName() const
{
    constexpr const char* k_Names[] = {"Job", "Pool", "Product"};
    return k_Names[static_cast<int>(source)];
}

String StaggerSettings::Refusal() const
{
    return SFormat("Hit %s stagger limit (%u workers each %g seconds %s)\n", SourceName(), count,
                   start, StaggerModeName(mode).c_str());
}

void JobLastDispatchMap::Record::Erase(const UID& unit, const UID& engine)
{
    for (const UID& key : {engine, UID::Null}) {
        if (const auto window = windows.find(key); window != windows.end())
            window->second.units.erase(unit);
    }
}

JobLastDispatchMap::Record& JobLastDispatchMap::Records::Of(const StaggerSettings& rule)
{
    return (rule.source == StaggerSettings::Source::Job ? ofJobs
                                                        : ofPoolsAndProducts)[rule.sourceID];
}

bool JobLastDispatchMap::HitStaggerLimit(const StaggerSettings& rule, const UID& engine,
                                         TimePoint now)
{
    if (!rule.IsOn())
        return false;

    const auto records = m_Records.Lock();
    map<UID, Window>& windows = records->Of(rule).windows;
    if (rule.mode == StaggerSettings::NewEngines && !windows[engine].units.empty())
        return false;

    const UID& key = StaggerWindowKey(rule, engine);
    if (const Window& window = windows[key];
        window.start && now - *window.start <= FromSeconds(rule.start))
        return window.units.size() >= rule.count;

    if (rule.mode != StaggerSettings::WorkOnEngines)
        windows.clear();
    windows[key] = {.start = now, .units = {}};
    return false;
}

void JobLastDispatchMap::DispatchedFrom(const UID& job, const UID& unit, const UID& engine,
                                        const StaggerSettings& rule, TimePoint now)
{
    const auto records = m_Records.Lock();
    records->ofJobs[job].lastDispatch = now;
    if (!rule.IsOn())
        return;

    map<UID, Window>& windows = records->Of(rule).windows;
    if (rule.mode == StaggerSettings::NewEngines)
        windows[engine].units.insert(unit);
    windows[StaggerWindowKey(rule, engine)].units.insert(unit);
}

void JobLastDispatchMap::WorkFinished(const UID& job, const UID& unit, const UID& engine)
{
    const auto records = m_Records.Lock();
    if (const auto own = records->ofJobs.find(job); own != records->ofJobs.end())
        own->second.Erase(unit, engine);
    for (auto& [id, record] : records->ofPoolsAndProducts)
        record.Erase(unit, engine);
}

void JobLastDispatchMap::JobFinished(const UID& job)
{
    m_Records.Lock()->ofJobs.erase(job);
}

bool JobLastDispatchMap::LessRecentlyDispatched(const UID& candidate, const UID& best) const
{
    const auto records = m_Records.Lock();
    const auto lastOf = [&](const UID& job) -> std::optional<TimePoint> {
        const auto found = records->ofJobs.find(job);
        return found == records->ofJobs.end() ? std::nullopt : found->second.lastDispatch;
    };
    return lastOf(candidate) < lastOf(best);
}

void JobLastDispatchMap::Clear()
{
    m_Records.Exchange({});
}

void JobLastDispatchMap::ReportStatistics(FILE* out) const
{
    Records records = m_Records.Copy();
    map<UID, Record> all = std::move(records.ofJobs);
    all.merge(records.ofPoolsAndProducts);

    fprintf(out, "JobLastDispatchMap: %zu items:\n", all.size());
    for (const auto& [id, record] : all) {
        fprintf(out, "\t%s:\n\t\tLast Dispatch: %s\n", id.ToString().c_str(),
                FormatTimePoint(record.lastDispatch.value_or(TimePoint::min())).c_str());
        for (const auto& [key, window] : record.windows) {
            fprintf(out, "\t\t\t%s   count: %zu   start: %s", key.ToString().c_str(),
                    window.units.size(),
                    FormatTimePoint(window.start.value_or(TimePoint::min())).c_str());
            for (const UID& unit : window.units)
                fprintf(out, " %s", unit.ToString().c_str());
            fputs("\n", out);
        }
    }
    fputs("\n", out);
}

bool GlobalStagger::BeginPass(const DistributionOptions& options, TimePoint now, DispatchLog& log)
{
    if (options.globalStaggerCount != m_Count || options.globalStaggerDelay != m_Delay) {
        m_Count = options.globalStaggerCount;
        m_Delay = options.globalStaggerDelay;
        m_Started = 0;
    }
    if (m_Count == 0) {
        log.Write("-X-X-X-  GlobalStaggering is disabled");
        return true;
    }

    if (m_Started == 0 || now >= m_WindowEnd) {
        m_Started = 0;
        m_WindowEnd = now + FromSeconds(m_Delay);
    }
    if (IsFull()) {
        log.Write([&] {
            return "-X-X-X-  Waiting for master stagger timeout: " + FormatTimePoint(m_WindowEnd)
                + "\n";
        });
        return false;
    }

    log.Write([&] {
        return SFormat("-X-X-X-  Stagger status: %lld of %d workers started, count resets %s\n",
                       m_Started, m_Count, FormatTimePoint(m_WindowEnd).c_str());
    });
    return true;
}

bool GlobalStagger::HitLimit(DispatchLog& log) const
{
    if (IsFull())
        log.Write("-X-X-X-  ProcessJobs hit global stagger start limit\n");
    return IsFull();
}

void GlobalStagger::CountStart(DispatchLog& log)
{
    ++m_Started;
    log.Write([&] {
        return SFormat("-X-X-X-  Sent work (%lld of %d allowed in stagger)\n", m_Started, m_Count);
    });
}

}
