#pragma once

#include <limits>
#include <optional>

#include "base/clientengine.h"

namespace plonix {

class Work;
struct DistributionOptions;

/// Returns whether the product's units transfer files, and therefore reserve nothing on an engine.
bool IsTransfer(const UID& product);

/// What each unit of a job asks of an engine. Negative means nothing, 0 all that the engine has.
struct Needs {
    /// The `cpus` of a file transfer that leaves them at 0: it fits beside all other work, but not
    /// beside another transfer.
    static constexpr int k_OneTransfer = std::numeric_limits<int>::min();

    static Needs Of(const Job& job);

    int cpus = -1;
    int ram = -1;
    int gpus = -1;
};

/// The free cores, memory and GPUs of an engine at one moment.
///
/// Not thread-safe.
class EngineRoom {
public:
    EngineRoom(const ClientEngine& engine, const Work& work, const DistributionOptions& options,
               Time now);

    bool Fits(const Needs& needs) const
    {
        return HasEnoughCPUs(needs.cpus) && HasEnoughRAM(needs.ram) && HasEnoughGPUs(needs.gpus);
    }

    bool HasEnoughCPUs(int cpus) const
    {
        const int wanted = WantedCores(cpus);
        if (wanted > 0)
            return m_FreeCores >= (m_AllowFewerCPUs ? 1 : wanted);
        if (wanted == 0)
            return m_FreeCores > 0 && GetOccupancy().LeavesRoom(m_FreeCores);
        return wanted != Needs::k_OneTransfer
            || (m_UsableCores > 0 && GetOccupancy().transfer.Empty());
    }
    bool HasEnoughRAM(int ram) const { return WantedRAM(ram) <= m_FreeRAM; }
    bool HasEnoughGPUs(int gpus) const { return std::ssize(m_GPUs) >= (gpus == 0 ? 1 : gpus); }
    bool HasFreeCores() const { return m_FreeCores > 0; }

    /// Gives the dispatch log's reason why `needs` do not fit.
    String Shortage(const Needs& needs) const;
    /// The cores to reserve for a unit of a job that asks for `cpus`.
    int CoresToReserve(int cpus, bool overloadEngine) const;

    const ClientEngine::Load& Load() const { return m_Load; }
    int UsableCores() const { return m_UsableCores; }
    int64 RAM() const { return m_RAM; }
    const vector<String>& ReadyGPUs() const { return m_GPUs; }

private:
    /// The running units, as far as they matter to a job that wants the whole engine or to a transfer.
    struct Occupancy {
        enum class Obstacle { None, OnePerEngineUnit, OtherUnit };

        bool LeavesRoom(int freeCores) const
        {
            return obstacle == Obstacle::None && cores <= freeCores;
        }

        Obstacle obstacle = Obstacle::None;
        String unitName; // of the obstacle
        int64 cores = 0;
        String transfer; // the name of a unit that transfers a file
    };

    int WantedCores(int cpus) const
    {
        return m_ForceCores >= 0 && cpus != Needs::k_OneTransfer ? m_ForceCores : cpus;
    }
    int64 WantedRAM(int ram) const { return ram == 0 ? m_RAM : ram; }
    String CoreShortage(int cpus) const;
    Occupancy ReadOccupancy() const;

    const Occupancy& GetOccupancy() const
    {
        if (!m_Occupancy)
            m_Occupancy = ReadOccupancy();
        return *m_Occupancy;
    }

    const ClientEngine* m_Engine;
    const Work* m_Work;
    bool m_AllowFewerCPUs;
    ClientEngine::Load m_Load;
    int m_ForceCores;
    int m_UsableCores;
    int m_FreeCores;
    int64 m_RAM;
    int64 m_FreeRAM;
    vector<String> m_GPUs;
    mutable std::optional<Occupancy> m_Occupancy; // read on first use
};

}
