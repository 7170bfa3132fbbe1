#include <plonix/genericdistributor.h>

#include <plonix/appqueries.h>
#include <plonix/engine.h>
#include <zelk/calltrace.h>
#include <zelk/instream.h>
#include <zelk/outstream.h>

#include "distributors/engineeventhandler.h"
#include "distributors/units.h"

namespace plonix {
namespace {

constexpr signed char k_GenericRevision = 1;

const GenericDistributor* AsGeneric(const Job& job)
{
    return dynamic_cast<const GenericDistributor*>(&job.GetDistributor());
}

bool LacksRange(const Job& job)
{
    return job.GetParameterString(p_Range).Empty();
}

/// "Range" may have been edited while the unit ran, so the unit says which kind it is.
bool HoldsFrames(const Job& unit)
{
    return !unit.Get(p_SubRange).Empty();
}

bool MustRunOn(const Job& job, const Engine& engine)
{
    return engine.CanWorkOnPool(job.Pool()) && !job.Excludes(engine);
}

/// Returns the engines that this program knows, and whether the job must run on each.
map<UID, bool> KnownEngines(const Job& job)
{
    map<UID, bool> engines;
    for (const Engine& engine : AppQueries::Current().GetAllEngines())
        engines[engine.ID()] = MustRunOn(job, engine);
    return engines;
}

String ListEngines(const set<UID>& ids)
{
    String lines;
    for (const UID& id : ids)
        lines += id.ToString() + " - " + AppQueries::Current().GetEngineByID(id).Name() + "\n";
    return lines;
}

}

bool GenericDistributor::Engines::Start(const UID& unit, const UID& engine)
{
    if (allDone || done.contains(engine) || !running.insert(engine).second)
        return false;

    // After a restart, an engine that was excluded meanwhile may still finish its unit.
    if (!waiting.erase(engine))
        removed.insert(engine);
    unitEngines[unit] = engine;
    return true;
}

const char* GenericDistributor::Engines::Update(const UID& engine, bool mustRun)
{
    removed.erase(engine);
    if (allDone || done.contains(engine))
        return nullptr;
    if (running.contains(engine)) {
        if (!mustRun)
            removed.insert(engine);
        return nullptr;
    }
    if (!mustRun) {
        waiting.erase(engine);
        return "denying";
    }
    if (unmatchedPending > 0) {
        unmatchedPending -= waiting.insert(engine).second;
        return "added already pending engine";
    }
    if (unmatchedFinished == 0) {
        waiting.insert(engine);
        return "adding";
    }
    if (waiting.contains(engine))
        return "already knows pending engine";

    done.insert(engine);
    --unmatchedFinished;
    return "added already finished engine";
}

void GenericDistributor::Engines::CleanupIDs()
{
    if (initialized && !unmatchedPending && !unmatchedFinished && waiting.empty()
        && running.empty()) {
        allDone = true;
        done.clear();
    }
}

GenericDistributor::~GenericDistributor()
{
    if (m_FollowsEvents)
        EngineEventHandler::Instance().Del(*this);
}

bool GenericDistributor::RunsPerEngine(const Job& job)
{
    return AsGeneric(job) && LacksRange(job);
}

Guarded<GenericDistributor::Engines>::Hold GenericDistributor::InitializeIDs(const Job& job) const
{
    // Both can be edited while the job runs.
    const String selection =
        job.GetParameterString(p_Pool) + "," + job.GetParameterString(p_ExcludeEngines);
    if (auto engines = m_Engines->Lock(); engines->initialized && engines->selection == selection)
        return engines;

    FollowEngineEvents(job);
    const map<UID, bool> known = KnownEngines(job);

    auto engines = m_Engines->Lock();
    for (const auto& [engine, mustRun] : known)
        engines->Update(engine, mustRun);
    engines->initialized = true;
    engines->selection = selection;
    return engines;
}

void GenericDistributor::FollowEngineEvents(const Job& job) const
{
    if (!AppQueries::Current().IsMasterComponentProcess() && !m_FollowsEvents.exchange(true))
        EngineEventHandler::Instance().Add(*this, job);
}

std::shared_ptr<Job> GenericDistributor::GetNextChildJob(Job& job, const Engine& engine)
{
    _CallEntry here;

    if (!LacksRange(job))
        return SequenceDistributor::GetNextChildJob(job, engine);
    if (!IsReadyToSendWork(job, engine))
        return nullptr;

    const std::shared_ptr<Job> unit = NewUnit(job);
    unit->Clear(p_SubRange);
    unit->SetName(job.Name() + " on " + engine.Name());
    return ChildJobStarted(job, *unit, engine) ? unit : nullptr;
}

bool GenericDistributor::ChildJobStarted(Job& job, const Job& unit, const Engine& engine)
{
    if (!LacksRange(job))
        return SequenceDistributor::ChildJobStarted(job, unit, engine);
    if (HoldsFrames(unit))
        return false;

    const UID unitID = unit.ID();
    const UID engineID = engine.ID();
    return InitializeIDs(job)->Start(unitID, engineID);
}

String GenericDistributor::ChildJobFinished(Job& job, const Job& unit)
{
    _CallEntry here;

    if (HoldsFrames(unit))
        return SequenceDistributor::ChildJobFinished(job, unit);

    const UID unitID = unit.ID();
    const bool finished = unit.IsFinished();
    const auto engines = m_Engines->Lock();
    const auto entry = engines->unitEngines.extract(unitID);
    if (!entry || !engines->running.erase(entry.mapped()))
        return {};
    const bool removed = engines->removed.erase(entry.mapped()) > 0;
    if (!finished) {
        if (!removed)
            engines->waiting.insert(entry.mapped());
        engines->CleanupIDs();
        return {};
    }

    engines->done.insert(entry.mapped());
    engines->CleanupIDs();
    return entry.mapped().ToString();
}

bool GenericDistributor::HasBegun(const Job& job) const
{
    if (!LacksRange(job))
        return SequenceDistributor::HasBegun(job);

    const auto engines = m_Engines->Lock();
    return engines->allDone || !engines->running.empty() || !engines->done.empty()
        || engines->unmatchedFinished > 0;
}

bool GenericDistributor::WorkAvailable(const Job& job) const
{
    if (!LacksRange(job))
        return SequenceDistributor::WorkAvailable(job);
    return !InitializeIDs(job)->waiting.empty();
}

bool GenericDistributor::IsReadyToSendWork(const Job& job, const Engine& engine) const
{
    if (!LacksRange(job))
        return SequenceDistributor::IsReadyToSendWork(job, engine);

    const UID id = engine.ID();
    return InitializeIDs(job)->waiting.contains(id);
}

bool GenericDistributor::MustWaitForJob(const Job& job, const Job& other) const
{
    if (!LacksRange(job))
        return SequenceDistributor::MustWaitForJob(job, other);
    if (!RunsPerEngine(other))
        return true;

    const Engines theirs = AsGeneric(other)->m_Engines->Copy();
    const auto isBusy = [&](const UID& engine) {
        return theirs.running.contains(engine)
            || (!other.IsFinished() && theirs.waiting.contains(engine));
    };
    return !theirs.initialized || std::ranges::all_of(InitializeIDs(job)->waiting, isBusy);
}

float GenericDistributor::PercentDone(const Job& job) const
{
    if (!LacksRange(job))
        return SequenceDistributor::PercentDone(job);

    const auto engines = m_Engines->Lock();
    if (!engines->initialized)
        return 0;
    const size_t open =
        engines->waiting.size() + engines->running.size() + engines->unmatchedPending;
    if (engines->allDone || open == 0)
        return 100;
    const size_t finished = engines->done.size() + engines->unmatchedFinished;
    return static_cast<float>(finished * 100) / (finished + open);
}

String GenericDistributor::ReportStatus(const Job& job) const
{
    if (!LacksRange(job))
        return "Generic Sequence:\n" + SequenceDistributor::ReportStatus(job);

    const Engines engines = m_Engines->Copy();
    if (!engines.initialized)
        return "Generic Pool:\n...Not yet initialized\n";
    return "Generic Pool:\n\tFinished:\n" + ListEngines(engines.done) + "\tOutstanding:\n"
        + ListEngines(engines.running) + "\tPending:\n" + ListEngines(engines.waiting);
}

bool GenericDistributor::SetParameter(Job& job, const String& name, const String& value)
{
    const UID engine(value, /*throwOnError=*/false);
    if ((name %= p_WorkFinished) && engine) {
        const auto engines = InitializeIDs(job);
        engines->waiting.erase(engine);
        engines->running.erase(engine);
        if (!engines->allDone)
            engines->done.insert(engine);
    } else if (name %= p_EngineUpdated) {
        if (!engine)
            m_Engines->Lock()->selection.Clear();
        else if (LacksRange(job))
            EngineUpdated(job, engine);
    } else if (name %= p_EngineRemoved) {
        if (engine && LacksRange(job))
            EngineRemoved(job, engine);
    } else {
        return SequenceDistributor::SetParameter(job, name, value);
    }
    return true;
}

void GenericDistributor::EngineUpdated(const Job& job, const UID& id)
{
    const Engine engine = AppQueries::Current().GetEngineByID(id);
    const bool mustRun = MustRunOn(job, engine);

    const char* outcome = m_Engines->With([&](Engines& held) -> const char* {
        if (!held.initialized)
            return nullptr;
        const char* result = held.Update(id, mustRun);
        if (result)
            held.CleanupIDs();
        return result;
    });
    if (outcome && WouldLog(LogLevel::Debug))
        LogDebug("Generic Job '" + job.Name() + "' " + outcome + ": " + engine.Name());
}

void GenericDistributor::EngineRemoved(const Job& job, const UID& id)
{
    m_Engines->With([&](Engines& held) {
        held.waiting.erase(id);
        if (held.running.contains(id))
            held.removed.insert(id);
        held.CleanupIDs();
    });
    LogDebug("Generic Job '" + job.Name() + "' removing: " + id.ToString());
}

void GenericDistributor::PackStatus(const Job& job, OutStream& out) const
{
    if (!LacksRange(job))
        return SequenceDistributor::PackStatus(job, out);

    const Engines engines = m_Engines->Copy();
    const OutStream::Marker block(out, k_GenericRevision, engines.allDone);
    if (engines.allDone)
        return;

    // Older programs listed the engines that are not done if these are fewer. Then a restarted master
    // took a new engine for one that had finished and left.
    out.Put(/*listsOutstanding=*/false);
    out.Put(static_cast<unsigned int>(engines.done.size()));
    for (const UID& id : engines.done)
        out.Put(id);

    const auto isWanted = [&](const UID& id) { return !engines.removed.contains(id); };
    const size_t outstanding =
        engines.waiting.size() + std::ranges::count_if(engines.running, isWanted);
    out.Put(static_cast<unsigned int>(outstanding));
}

void GenericDistributor::UnpackStatus(Job& job, InStream& in, unsigned int version)
{
    _CallEntry here;

    if (!LacksRange(job))
        return SequenceDistributor::UnpackStatus(job, in, version);

    const InStream::Block block(in);
    Engines read;
    read.initialized = true;
    read.allDone = block.Flags() != 0;
    if (!read.allDone) {
        bool listsOutstanding = false;
        unsigned int count = 0;
        in.Get(listsOutstanding);
        in.Get(count);

        for (const auto& [engine, mustRun] : KnownEngines(job))
            read.Update(engine, mustRun);
        for (UID id; count > 0 && in.Get(id); --count) {
            read.done.insert(id);
            read.waiting.erase(id);
        }
        if (block.Revision() != 0)
            in.Get(read.unmatchedPending);
        read.unmatchedPending -= std::min<size_t>(read.waiting.size(), read.unmatchedPending);

        if (listsOutstanding) {
            std::swap(read.waiting, read.done);
            std::swap(read.unmatchedPending, read.unmatchedFinished);
        }
    }

    FollowEngineEvents(job);
    m_Engines->Exchange(std::move(read));
}

void GenericDistributor::Copy(Job& job, const Job& source)
{
    const GenericDistributor* generic = AsGeneric(source);
    if (generic && (generic->m_Engines.IfCreated() || m_Engines.IfCreated())) {
        Engines engines = generic->m_Engines->Copy();
        if (engines.initialized)
            FollowEngineEvents(job);
        m_Engines->Exchange(std::move(engines));
    }
    SequenceDistributor::Copy(job, source);
}

bool GenericDistributor::ConvertChildToParent(Job& job, const Job& unit)
{
    // A job of its own would run on every engine again.
    if (!HoldsFrames(unit))
        return false;

    m_Engines->Exchange({});
    return SequenceDistributor::ConvertChildToParent(job, unit);
}

}
