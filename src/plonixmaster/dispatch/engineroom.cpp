#include "dispatch/engineroom.h"

#include <climits>

#include <plonix/distributionoptions.h>
#include <plonix/jobfactory.h>
#include <plonix/product.h>
#include <zelk/format.h>

#include "farm/work.h"

namespace plonix {
namespace {

int ClampToCoreCount(int64 cores)
{
    return static_cast<int>(std::clamp<int64>(cores, 0, INT_MAX));
}

}

bool IsTransfer(const UID& type)
{
    const auto product = JobFactory::GetProduct(type);
    return product && product->Queue() == Product::LargeFileTransfer;
}

Needs Needs::Of(const Job& job)
{
    const int cpus = job.CPUs();
    const String gpus = job.GetParameterString(p_GPUs);
    return {.cpus = cpus == 0 && IsTransfer(job.Type()) ? k_OneTransfer : cpus,
            .ram = job.RAM(),
            .gpus = gpus.Empty() ? -1 : gpus.Int()};
}

EngineRoom::EngineRoom(const ClientEngine& engine, const Work& work,
                       const DistributionOptions& options, Time now)
    : m_Engine(&engine),
      m_Work(&work),
      m_AllowFewerCPUs(options.allowFewerCPUs),
      m_Load(engine.GetLoad()),
      m_ForceCores(engine.ForceCores()),
      m_UsableCores(ClampToCoreCount(engine.UseCPUsAtTime(now))),
      m_FreeCores(ClampToCoreCount(int64{m_UsableCores} - m_Load.cpus)),
      m_RAM(engine.RAM()),
      m_FreeRAM(std::max<int64>(m_RAM - m_Load.ram, 0)),
      m_GPUs(engine.ReadyGPUs())
{
}

EngineRoom::Occupancy EngineRoom::ReadOccupancy() const
{
    Occupancy occupancy;
    for (const UID& id : m_Engine->GetRunningWork()) {
        const WorkInfo unit = m_Work->Find(id).value_or(WorkInfo());
        if (IsTransfer(unit.type)) {
            occupancy.transfer = unit.name;
            continue;
        }
        occupancy.cores += std::max(unit.cpus, 0);
        if (occupancy.obstacle != Occupancy::Obstacle::None)
            continue;
        if (unit.cpus == 0)
            occupancy.obstacle = Occupancy::Obstacle::OnePerEngineUnit;
        else if (unit.cpus > 0 && !m_AllowFewerCPUs)
            occupancy.obstacle = Occupancy::Obstacle::OtherUnit;
        occupancy.unitName = unit.name;
    }
    return occupancy;
}

String EngineRoom::CoreShortage(int cpus) const
{
    if (const int wanted = WantedCores(cpus); wanted > 0)
        return SFormat("Not enough cores available (Have %d need %d)", m_FreeCores, wanted);

    const Occupancy& occupancy = GetOccupancy();
    if (cpus == Needs::k_OneTransfer && !occupancy.transfer.Empty())
        return "already transferring a file (" + occupancy.transfer + ")";
    if (occupancy.obstacle == Occupancy::Obstacle::OnePerEngineUnit)
        return "already working on One-Per-Engine job (" + occupancy.unitName + ")";
    if (occupancy.obstacle == Occupancy::Obstacle::OtherUnit) {
        return "Job requests one-per-engine, engine already working, master does not allow fewer "
               "cores than reqeusted";
    }
    return SFormat("No cores left to start one-per-engine job (cpus:%d work:%lld%s)", m_FreeCores,
                   occupancy.cores, m_AllowFewerCPUs ? " in allow-fewer mode" : "");
}

String EngineRoom::Shortage(const Needs& needs) const
{
    if (!HasEnoughCPUs(needs.cpus))
        return CoreShortage(needs.cpus);
    if (!HasEnoughRAM(needs.ram)) {
        return SFormat("Not enough RAM available (Have %lld need %lld)", m_FreeRAM,
                       WantedRAM(needs.ram));
    }
    return SFormat("Not enough GPUs available (Have [%s] need %d)", StringsToString(m_GPUs).c_str(),
                   needs.gpus);
}

int EngineRoom::CoresToReserve(int cpus, bool overloadEngine) const
{
    if (cpus < 0 || m_ForceCores == 0)
        return m_UsableCores;
    if (m_ForceCores > 0)
        return m_ForceCores;
    if (overloadEngine)
        return cpus > 0 ? cpus : m_UsableCores;
    return cpus > 0 ? std::min(cpus, m_FreeCores) : m_FreeCores;
}

}
