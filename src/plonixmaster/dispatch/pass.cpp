#include "dispatch/pass.h"

#include <plonix/product.h>
#include <zelk/calltrace.h>
#include <zelk/format.h>

#include "dispatch/jobsearch.h"

namespace plonix {
namespace {

/// Returns the dispatch log's line about an engine that cannot be given work, or null.
const char* WhyEngineIsUnfit(const Host& host, const ClientEngine& engine)
{
    if (const int status = engine.Status(); status != Engine::k_Online)
        return status == Engine::k_Asleep ? "\tEngine is asleep\n" : "\tEngine is offline";
    if (!host.FindClient(engine.ID())) {
        return "\tEngine status incorrect: Allowed work when no Client is available for "
               "communication.\n";
    }
    if (!engine.Enabled())
        return "\tEngine is disabled.\n";
    if (!host.IsClientAlive(engine.ID()) || engine.IsConnecting())
        return "\tEngine client is not alive\n";
    return nullptr;
}

void LogEngineHeading(DispatchLog& log, const ClientEngine& engine)
{
    log.Write([&] { return "\nO--- Looking for work for Engine '" + engine.Name() + "' --O\n"; });
    log.Write([&] {
        const ClientEngine::Load load = engine.GetLoad();
        return SFormat("     Cores in use: %u  RAM in use: %u  Ready GPUs: %s\n\n", load.cpus,
                       load.ram, StringsToString(engine.ReadyGPUs()).c_str());
    });
}

bool EngineNeedsMore(DispatchLog& log, const EngineVisit& visit)
{
    const EngineRoom& room = visit.room;
    const auto write = [&](auto state) {
        log.Write([&] { return visit.engine->Name() + state(); });
    };

    // Without the count of units, an engine that finishes each unit at once would never be full,
    // and the pass would not end while there is work.
    if (!room.HasFreeCores() || visit.unitsSent >= room.UsableCores()) {
        write([&] { return SFormat(" at max CPUs: %u", room.Load().cpus); });
    } else if (room.Load().ram >= room.RAM()) {
        write([&] { return SFormat(" at max RAM: %u", room.Load().ram); });
    } else if (room.ReadyGPUs().empty()) {
        write([] { return " has no GPUs available"; });
    } else {
        write([] { return " needs more"; });
        return true;
    }
    write([] { return " has enough"; });
    return false;
}

/// The sweeps of one pass over the engines.
class Sweeper {
public:
    explicit Sweeper(Pass& pass) : m_Pass(pass), m_Search(pass) {}

    /// Returns true if an engine that was offered work has room for more.
    bool Sweep();

private:
    enum class Offer { NoJob, Failed, Sent };

    bool Visit(const std::shared_ptr<ClientEngine>& engine);
    bool OfferGeneralWork(EngineVisit& visit);
    Offer OfferWork(EngineVisit& visit, Product::DispatchQueue queue);

    Pass& m_Pass;
    JobSearch m_Search;
    std::unordered_map<const ClientEngine*, EngineVisit> m_Visits;
};

bool Sweeper::Sweep()
{
    LogDebug("{{D}}  Starting Dispatch loop");

    bool roomLeft = false;
    const auto engines = m_Pass.farm.engines.GetIndex();
    for (const auto& engine : *engines) {
        if (m_Pass.globalStagger.HitLimit(m_Pass.log))
            break;

        m_Pass.log.SetEngine(engine.get());
        roomLeft |= Visit(engine);
        m_Pass.log.SetEngine(nullptr);
    }
    return roomLeft;
}

bool Sweeper::Visit(const std::shared_ptr<ClientEngine>& engine)
{
    const auto earlier = m_Visits.find(engine.get());
    if (earlier != m_Visits.end() && !earlier->second.foundJob && !m_Pass.log.HasReaders())
        return false;

    LogEngineHeading(m_Pass.log, *engine);
    if (const char* reason = WhyEngineIsUnfit(m_Pass.farm.host, *engine)) {
        m_Pass.log.Write(reason);
        return false;
    }

    const auto [position, isFirst] = m_Visits.try_emplace(engine.get(), m_Pass, engine);
    EngineVisit& visit = position->second;
    if (!isFirst)
        visit.MeasureRoom(m_Pass);
    visit.foundJob = false;

    if (visit.room.Load().units == 0 || visit.room.Load().maintenance)
        OfferWork(visit, Product::Maintenance);
    if (visit.room.Load().maintenance) {
        m_Pass.log.Write("\tEngine is doing work from the maintenace queue\n");
        return false;
    }
    OfferWork(visit, Product::LargeFileTransfer);
    return OfferGeneralWork(visit);
}

bool Sweeper::OfferGeneralWork(EngineVisit& visit)
{
    bool hadRoom = false;
    while (!m_Pass.globalStagger.HitLimit(m_Pass.log)) {
        const Offer offer = OfferWork(visit, Product::GeneralPurpose);
        if (offer == Offer::NoJob) {
            m_Pass.log.Write("\tNo Work available for Engine\n");
            break;
        }
        if (offer == Offer::Sent) {
            ++visit.unitsSent;
            m_Pass.globalStagger.CountStart(m_Pass.log);
        }

        if (!EngineNeedsMore(m_Pass.log, visit))
            break;
        hadRoom = true;
        if (!m_Pass.options.packEngine)
            break;
    }
    return hadRoom;
}

Sweeper::Offer Sweeper::OfferWork(EngineVisit& visit, Product::DispatchQueue queue)
{
    const Choice choice = m_Search.FindJobForEngine(visit, queue);
    if (!choice)
        return Offer::NoJob;

    const bool sent = SendNextChildJob(m_Pass, visit, choice);
    if (!sent)
        visit.failedJobs.insert(choice.row->id);
    visit.foundJob = true;
    visit.MeasureRoom(m_Pass);
    m_Search.Reconsider(*choice.row);
    return sent ? Offer::Sent : Offer::Failed;
}

}

EngineVisit::EngineVisit(const Pass& pass, std::shared_ptr<ClientEngine> record)
    : engine(std::move(record)),
      id(engine->ID()),
      pools(engine->GetAllPools()),
      disabledProducts(engine->DisabledProducts()),
      room(*engine, pass.farm.work, pass.options, pass.now.date)
{
}

void EngineVisit::MeasureRoom(const Pass& pass)
{
    room = EngineRoom(*engine, pass.farm.work, pass.options, pass.now.date);
}

void RunPass(Pass& pass)
{
    _CallEntry here;

    if (!pass.globalStagger.BeginPass(pass.options, pass.now.steady, pass.log))
        return;

    Sweeper sweeper(pass);
    while (sweeper.Sweep()) {
        LogDebug("{{D}}  Master dispatch loop trying again in non-pack mode");
        pass.log.Write("\n...   unpacked engine mode: restarting search - at least one engine has "
                       "resources available after being assigned work\n\n");
    }
}

}
