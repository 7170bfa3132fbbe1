#include <plonix/engine.h>

#include <algorithm>

#include <plonix/enginevalues.h>
#include <zelk/calltrace.h>
#include <zelk/log.h>

namespace plonix {

void CommonEngine::ApplyDefault(CommonEngine& engine)
{
    _CallEntry here;

    engine.SetID(k_DefaultEngineID);
    engine.SetParent(UID::Null);
    for (const char* name : k_EngineFacts)
        engine.Clear(name);
    engine.Clear(p_ReadyGPUs);
    Insert(engine);
}

CommonEngine CommonEngine::GetDefault()
{
    CommonEngine engine;
    engine.Clone(Find(k_DefaultEngineID));
    return engine;
}

bool CommonEngine::IsDefault() const
{
    return std::ranges::none_of(k_EngineSettings, [&](const char* name) { return Has(name); });
}

void CommonEngine::SetToDefault()
{
    for (const char* name : k_EngineSettings) {
        if (Clear(name))
            LogDebug(String("Setting to default: ") + name);
    }
}

bool CommonEngine::ConformDefaults()
{
    const CommonEngine defaults = GetDefault();
    bool removed = false;
    for (const char* name : k_EngineSettings) {
        if (Get(name, /*inherit=*/false) == defaults.Get(name) && Clear(name)) {
            LogDebug(String("Conforming: ") + name);
            removed = true;
        }
    }
    return removed;
}

void CommonEngine::CopyCommon(const CommonEngine& other)
{
    for (const char* name : k_EngineSettings)
        Set(name, other.Get(name));
}

}
