#include "farm/lostworkmap.h"

#include <plonix/parametervalues.h>
#include <zelk/format.h>
#include <zelk/log.h>

namespace plonix {

void LostWorkMap::Insert(Entry entry, TimePoint now)
{
    if (entry.units.empty())
        return LogDebug(entry.engineName + " has no work to lose");

    LogInfo(SFormat("?? LOST ??   Inserting %zu possible lost workers from ", entry.units.size())
            + entry.engineName + ". Lost by " + FormatTimePoint(now));
    m_ByTimeOfLoss.Lock()->emplace(now, std::move(entry));
}

set<UID> LostWorkMap::TakeMissingWork(const UID& engine, const String& engineName,
                                      const set<UID>& reported)
{
    set<UID> missing;
    const auto take = [&](const auto& loss) {
        if (loss.second.engine != engine)
            return false;
        missing.insert(loss.second.units.begin(), loss.second.units.end());
        return true;
    };
    m_ByTimeOfLoss.With([&](auto& losses) { std::erase_if(losses, take); });
    if (missing.empty())
        return {};

    LogInfo("?? LOST ??   Found Engine '" + engineName + "' in lost work map with work:" + k_NL
            + UIDsToString(reported));
    std::erase_if(missing, [&](const UID& unit) { return reported.contains(unit); });
    if (missing.empty()) {
        LogStatus("?? LOST ??   Recovered all work from lost Engine " + engineName);
    } else {
        LogStatus("?? LOST ??   Lost Engine '" + engineName
                  + "' still has lost workers to recover:" + k_NL + UIDsToString(missing));
    }
    return missing;
}

std::optional<LostWorkMap::Entry> LostWorkMap::Pop(TimePoint cutoff)
{
    auto oldest = m_ByTimeOfLoss.With([&](auto& losses) {
        const bool due = !losses.empty() && losses.begin()->first < cutoff;
        return due ? losses.extract(losses.begin()) : decltype(losses.extract(cutoff))();
    });
    if (!oldest)
        return std::nullopt;

    Entry& entry = oldest.mapped();
    LogInfo("?? LOST ??   Popping lost Engine " + entry.engineName + " lost "
            + FormatTimePoint(oldest.key()) + SFormat("with %zu workers", entry.units.size()));
    return std::move(entry);
}

void LostWorkMap::Clear()
{
    m_ByTimeOfLoss.Exchange({});
}

}
