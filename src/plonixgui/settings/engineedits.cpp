#include "settings/engineedits.h"

#include <algorithm>

#include <plonix/enginemessages.h>
#include <plonix/jobfactory.h>
#include <plonix/messenger.h>
#include <plonix/product.h>

#include "farm/engineinfo.h"
#include "farm/enginelist.h"

namespace plonix {
namespace {

/// What the user can edit and copy. The note describes one machine.
constexpr const char* k_Settings[] = {p_DisableProducts,
                                      p_Enabled,
                                      p_FinishedJobEvt,
                                      p_FirstWorkEvt,
                                      p_ForceCores,
                                      p_IdleSleepTime,
                                      p_MinSleepTime,
                                      p_Pools,
                                      p_Priority,
                                      p_Restricted,
                                      p_RestrictedCores,
                                      p_RestrictedDays,
                                      p_RestrictedTimes,
                                      p_UseCores,
                                      p_UseGPUs,
                                      p_WorkAssignedEvt,
                                      p_WorkFinishedEvt,
                                      p_WorkFinishedSuccessfulEvt,
                                      p_WorkFinishedUnsuccessfulEvt,
                                      p_WorkParameterChangedEvt,
                                      p_WorkPostExecuteEvt,
                                      p_WorkPostExecuteSuccessfulEvt,
                                      p_WorkPostExecuteUnsuccessfulEvt,
                                      p_WorkStartedEvt};

EngineEdits::Value OwnValue(const Engine& engine, const char* name)
{
    return engine.Has(name) ? EngineEdits::Value(engine.Get(name, /*inherit=*/false))
                            : std::nullopt;
}

void SetOwnValue(Engine& engine, const String& name, const EngineEdits::Value& value)
{
    if (value)
        engine.Set(name, *value);
    else
        engine.Clear(name);
}

const ProductOptions& RecordedOptions(const UID& id)
{
    static const ProductOptions none;
    const std::shared_ptr<EngineInfo> record = EngineList::FindEngine(id);
    return record ? record->Options() : none;
}

}

Engine EngineEdits::GetEngine(const UID& id) const
{
    Engine engine;
    if (const std::shared_ptr<EngineInfo> record = EngineList::FindEngine(id))
        engine.Clone(*record);
    const auto changes = m_Changes.find(id);
    if (changes != m_Changes.end()) {
        for (const auto& [name, value] : changes->second.settings)
            SetOwnValue(engine, name, value);
    }
    return engine;
}

OptionMap EngineEdits::GetOptions(const UID& id, const UID& product) const
{
    const ProductOptions& recorded = RecordedOptions(id);
    const auto found = recorded.find(product);
    OptionMap options = found == recorded.end() ? OptionMap() : found->second;
    const auto changes = m_Changes.find(id);
    if (changes == m_Changes.end() || !changes->second.options.contains(product))
        return options;
    for (const auto& [name, value] : changes->second.options.at(product)) {
        if (value)
            options[name] = *value;
        else
            options.erase(name);
    }
    return options;
}

ProductOptions EngineEdits::GetAllOptions(const UID& id) const
{
    ProductOptions all = RecordedOptions(id);
    if (const auto changes = m_Changes.find(id); changes != m_Changes.end()) {
        for (const auto& [product, options] : changes->second.options)
            all[product] = GetOptions(id, product);
    }
    std::erase_if(all, [](const auto& options) { return options.second.empty(); });
    return all;
}

void EngineEdits::Change(const UID& id, const std::function<void(Engine&)>& change)
{
    const Engine before = GetEngine(id);
    Engine after = before;
    change(after);
    for (const char* const name : k_Settings) {
        if (Value value = OwnValue(after, name); value != OwnValue(before, name))
            m_Changes[id].settings[name] = std::move(value);
    }
}

void EngineEdits::SetOption(const UID& id, const UID& product, const String& name,
                            const String& value)
{
    const auto info = JobFactory::GetProduct(product);
    const bool isDefault = info && info->IsDefaultParam(name, value);
    m_Changes[id].options[product][name] = isDefault ? Value() : Value(value);
}

void EngineEdits::SetAllOptions(const UID& id, const ProductOptions& options)
{
    for (const auto& [product, current] : GetAllOptions(id)) {
        for (const auto& [name, value] : current) {
            if (JobFactory::GetProduct(product))
                m_Changes[id].options[product][name] = std::nullopt;
        }
    }
    for (const auto& [product, values] : options) {
        for (const auto& [name, value] : values)
            SetOption(id, product, name, value);
    }
}

void EngineEdits::Copy(const UID& from, const UID& to)
{
    const Engine source = GetEngine(from);
    Change(to, [&source](Engine& engine) {
        for (const char* const name : k_Settings)
            engine.Set(name, source.Get(name));
        if (const unsigned cores = engine.MaxCores()) {
            engine.SetUseCores(std::min(engine.UseCores(), cores));
            engine.RestrictCores(std::min(engine.RestrictedCores(), cores - 1));
        }
    });
    SetAllOptions(to, GetAllOptions(from));
}

void EngineEdits::Reset(const UID& id)
{
    Change(id, [](Engine& engine) {
        for (const char* const name : k_Settings)
            engine.Clear(name);
    });
    SetAllOptions(id, {});
}

bool EngineEdits::IsDefault(const UID& id) const
{
    const Engine engine = GetEngine(id);
    return GetAllOptions(id).empty()
        && std::ranges::none_of(k_Settings, [&](const char* name) { return engine.Has(name); });
}

void EngineEdits::RemovePool(const UID& pool)
{
    for (const auto& [id, changes] : m_Changes) {
        const auto pools = changes.settings.find(p_Pools);
        if (pools != changes.settings.end() && pools->second)
            Change(id, [&pool](Engine& engine) { engine.RemovePool(pool); });
    }
}

void EngineEdits::Send()
{
    for (const auto& [id, changes] : m_Changes) {
        const std::shared_ptr<EngineInfo> record = EngineList::FindEngine(id);
        if (!record)
            continue; // removed from the farm
        const Engine engine = GetEngine(id);
        const bool changed = std::ranges::any_of(k_Settings, [&](const char* name) {
            return OwnValue(engine, name) != OwnValue(*record, name);
        });
        if (changed) {
            const auto message = EngineMsg::Create();
            message->Fill(engine);
            Messenger::Send(message);
        }
        for (const auto& [product, edits] : changes.options) {
            const OptionMap options = GetOptions(id, product);
            const auto recorded = record->Options().find(product);
            if (options == (recorded == record->Options().end() ? OptionMap() : recorded->second))
                continue;
            const auto message = EngineOptionsMsg::Create();
            message->AddEngine(id);
            message->AddOptions(product, options);
            Messenger::Send(message);
        }
    }
    m_Changes.clear();
}

void SendDefaultEngine(const Engine& engine, const ProductOptions& options)
{
    CommonEngine settings;
    for (const char* const name : k_Settings) {
        if (const EngineEdits::Value value = OwnValue(engine, name))
            settings.Set(name, *value);
    }
    const auto message = DefaultEngineMsg::Create();
    message->Fill(settings);
    Messenger::Send(message);
    for (const auto& [product, values] : options) {
        const auto optionsMessage = DefaultEngineOptionsMsg::Create();
        optionsMessage->AddOptions(product, values);
        Messenger::Send(optionsMessage);
    }
}

}
