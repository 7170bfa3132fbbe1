#include "dispatch/passlimits.h"

#include <plonix/job.h>
#include <plonix/plonixapp.h>
#include <zelk/format.h>
#include <zelk/log.h>

#include "dispatch/userlimits.h"
#include "settings/settings.h"

namespace plonix {
namespace {

constexpr const char* e_Limit = "Limit";

StaggerSettings ReadStagger(StaggerSettings::Source source, const UID& id, auto valueOf)
{
    return {.count = valueOf(p_StaggerCount).Uint(),
            .start = valueOf(p_StaggerStart).Float32(),
            .mode = valueOf(p_StaggerMode).Int(),
            .source = source,
            .sourceID = id};
}

}

const PassLimits::Rules& PassLimits::OfType(const UID& type)
{
    const auto [rules, isNew] = m_Types.try_emplace(type);
    if (isNew) {
        const auto valueOf = [&](const char* name) { return SGetProductOption(type, name); };
        rules->second = {PlonixApp::GetOptions().GetValue(o_Limit, type.ToString(), 0),
                         ReadStagger(StaggerSettings::Source::Product, type, valueOf),
                         valueOf(p_PriorityBoost)};
    }
    return rules->second;
}

const PassLimits::Rules& PassLimits::OfPool(const UID& pool)
{
    const auto [rules, isNew] = m_Pools.try_emplace(pool);
    if (isNew) {
        OptionMap values = StringToOptions(
            PlonixApp::GetOptions().GetValue(o_PoolExtInfo, pool.ToString(), String()));
        const auto valueOf = [&](const char* name) { return values[name]; };
        rules->second = {valueOf(e_Limit).Int(),
                         ReadStagger(StaggerSettings::Source::Pool, pool, valueOf)};
    }
    return rules->second;
}

const vector<int>& PassLimits::CreatorLimits(const String& creator)
{
    const auto [limits, isNew] = m_Creators.try_emplace(creator);
    if (isNew)
        limits->second = m_Users.Of(creator);
    return limits->second;
}

const StaggerSettings& PassLimits::Stagger(const StaggerSettings& own, const UID& pool,
                                           const UID& type)
{
    const StaggerSettings* rule = &own;
    if (!rule->IsOn() && pool)
        rule = &OfPool(pool).stagger;
    if (!rule->IsOn())
        rule = &OfType(type).stagger;

    if (WouldLog(LogLevel::Debug)) {
        LogDebug(SFormat("Stagger for %s %s %s = %d %u %f", own.sourceID.ToString().c_str(),
                         rule->SourceName(), rule->sourceID.ToString().c_str(), rule->mode,
                         rule->count, rule->start));
    }
    return *rule;
}

}
