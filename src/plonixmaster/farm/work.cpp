#include "farm/work.h"

#include <ranges>

#include <plonix/jobfactory.h>
#include <zelk/calltrace.h>

#include "base/mastermessages.h"
#include "base/masters.h"

namespace plonix {

Work::Entry* Work::Tables::Find(const UID& unit)
{
    const auto found = units.find(unit);
    return found == units.end() ? nullptr : &found->second;
}

void Work::Tables::Count(const WorkInfo& info, int change)
{
    byJob.Add(info.job, info.engine, change);
    byType.Add(info.type, info.engine, change);
    byPool.Add(info.pool, info.engine, change);
    byCreator.Add(info.creator.to_lower(), info.engine, change);
}

Work::Work(Masters& masters) : m_Masters(masters) {}

bool Work::InsertWork(const std::shared_ptr<Job>& unit, const String& jobName, const UID& engine,
                      const UID& pool)
{
    _CallEntry here;

    const UID id = unit->ID();
    Entry fresh{{.unit = unit,
                 .job = unit->Parent(),
                 .type = unit->Type(),
                 .engine = engine,
                 .pool = pool,
                 .registered = SteadyClock::now(),
                 .started = std::nullopt,
                 .name = jobName + ": " + unit->Name(),
                 .creator = unit->Creator(),
                 .cpus = unit->DispatchCPUs()}};

    const auto tables = m_Tables.Lock();
    const auto [position, inserted] = tables->units.try_emplace(id, std::move(fresh));
    WorkInfo& info = position->second.info;
    if (inserted) {
        tables->unitsByJob[info.job].insert(id);
        unit->SetEventHandlers(Job::k_AllEvents);
    } else {
        tables->Count(info, -1);
        info.engine = engine;
    }
    tables->Count(info, +1);

    m_Masters.Update([&] {
        const auto message = CreateMessage<StartedWorkMsg>();
        message->m_Job = info.unit;
        message->m_EngineID = info.engine;
        message->m_PoolID = info.pool;
        return message;
    });
    return inserted;
}

bool Work::WorkStarted(const UID& unit, TimePoint now)
{
    const auto tables = m_Tables.Lock();
    Entry* entry = tables->Find(unit);
    if (!entry)
        return false;

    entry->info.started = now;
    m_Masters.Update([&] { return MasterWorkStartedMsg::Create(unit, ToDate(now)); });
    return true;
}

std::optional<WorkInfo> Work::BeginEnding(const UID& unit)
{
    const auto tables = m_Tables.Lock();
    Entry* entry = tables->Find(unit);
    if (!entry || std::exchange(entry->ending, true))
        return std::nullopt;
    return entry->info;
}

Time Work::EraseWork(const UID& unit, TimePoint now)
{
    _CallEntry here;

    decltype(Tables::units)::node_type erased; // destroys the unit after the lock is released
    const auto tables = m_Tables.Lock();
    erased = tables->units.extract(unit);
    m_Masters.Update([&] { return MasterEraseWorkMsg::Create(unit); });
    if (!erased)
        return {};

    const WorkInfo& info = erased.mapped().info;
    tables->Count(info, -1);
    set<UID>& siblings = tables->unitsByJob[info.job];
    siblings.erase(unit);
    if (siblings.empty())
        tables->unitsByJob.erase(info.job);
    return info.started ? Time(now - *info.started) : Time();
}

bool Work::MarkOvertime(const UID& unit)
{
    const auto tables = m_Tables.Lock();
    Entry* entry = tables->Find(unit);
    return entry && !std::exchange(entry->info.overtime, true);
}

void Work::Clear()
{
    m_Tables.Exchange({});
}

void Work::UpdateMirrorsWork(const Job& unit)
{
    m_Tables.With([&](Tables&) {
        m_Masters.Update([&] {
            return MasterUpdateWorkMsg::Create(SDuplicateJob(unit, /*copyDistributor=*/true));
        });
    });
}

void Work::UpdateMirrorsWorkParameter(const UID& unit, const String& name, const String& value)
{
    m_Tables.With([&](Tables&) {
        m_Masters.Update([&] { return MasterUpdateWorkParameterMsg::Create(unit, name, value); });
    });
}

std::optional<WorkInfo> Work::Find(const UID& unit) const
{
    const auto tables = m_Tables.Lock();
    const auto found = tables->units.find(unit);
    if (found == tables->units.end())
        return std::nullopt;
    return found->second.info;
}

void Work::With(const UID& unit, const std::function<void(const WorkInfo&, bool)>& use) const
{
    const auto tables = m_Tables.Lock();
    if (const auto found = tables->units.find(unit); found != tables->units.end())
        use(found->second.info, found->second.ending);
}

bool Work::IsEnding(const UID& unit) const
{
    const auto tables = m_Tables.Lock();
    const auto found = tables->units.find(unit);
    return found == tables->units.end() || found->second.ending;
}

vector<WorkInfo> Work::UnitsOfJob(const UID& job) const
{
    const auto tables = m_Tables.Lock();
    const auto found = tables->unitsByJob.find(job);
    if (found == tables->unitsByJob.end())
        return {};

    vector<WorkInfo> units;
    for (const UID& unit : found->second)
        units.push_back(tables->units.at(unit).info);
    return units;
}

vector<WorkInfo> Work::GetAll() const
{
    vector<std::pair<UID, WorkInfo>> units;
    for (const auto tables = m_Tables.Lock(); const auto& [id, entry] : tables->units)
        units.emplace_back(id, entry.info);

    std::ranges::sort(units, {}, &std::pair<UID, WorkInfo>::first);
    const auto sorted = std::views::values(units);
    return {sorted.begin(), sorted.end()};
}

String Work::OutstandingWorkString(const UID& job) const
{
    vector<String> names;
    for (const WorkInfo& info : UnitsOfJob(job))
        names.push_back(info.unit->Name());
    return names.empty() ? "None" : JoinStrings(names, ", ");
}

uint64 Work::OutstandingOfJob(const UID& job, const UID& engine) const
{
    return m_Tables.Lock()->byJob.Count(job, engine);
}

uint64 Work::OutstandingOfType(const UID& type, const UID& engine) const
{
    return m_Tables.Lock()->byType.Count(type, engine);
}

uint64 Work::OutstandingOfPool(const UID& pool, const UID& engine) const
{
    return m_Tables.Lock()->byPool.Count(pool, engine);
}

uint64 Work::OutstandingForCreator(const String& creator, const UID& engine) const
{
    return m_Tables.Lock()->byCreator.Count(creator.to_lower(), engine);
}

void Work::ReportStatistics(FILE* out) const
{
    const auto tables = m_Tables.Lock();
    set<UID> pendingEngines;
    for (const auto& [id, entry] : tables->units) {
        if (!entry.info.started)
            pendingEngines.insert(entry.info.engine);
    }
    fprintf(out,
            "Master Work database\n\t%zu work objects\n\t%zu work info objects\n"
            "\t%zu job work map objects\n\t%zu job type map options\n"
            "\t%zu pending work engines\n\n",
            tables->units.size(), tables->units.size(), tables->byJob.KeyCount(),
            tables->byType.KeyCount(), pendingEngines.size());
}

}
