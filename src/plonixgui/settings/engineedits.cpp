#include "settings/engineedits.h"

#include <algorithm>
#include <ranges>

#include <plonix/enginemessages.h>
#include <plonix/enginevalues.h>
#include <plonix/jobfactory.h>
#include <plonix/messenger.h>
#include <plonix/product.h>

#include "farm/engineinfo.h"
#include "farm/enginelist.h"
#include "farm/mergeedits.h"

namespace plonix {
namespace {

/// What the user can edit and copy. The note describes one machine.
auto Settings()
{
    return std::views::filter(k_EngineSettings,
                              [](std::string_view name) { return name != p_Note; });
}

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

void LimitChange(const Engine& before, Engine& after, const char* name, unsigned highest)
{
    const EngineEdits::Value value = OwnValue(after, name);
    if (value && value->Uint() > highest && value != OwnValue(before, name))
        after.Set(name, std::to_string(highest));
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
    if (changes == m_Changes.end())
        return engine;
    const vector<UID> pools = engine.GetAllPools();
    for (const auto& [name, value] : changes->second.settings)
        SetOwnValue(engine, name, value);
    const vector<UID>& poolsBefore = changes->second.poolsBefore;
    if (engine.Has(p_Pools) && changes->second.settings.contains(p_Pools))
        engine.SetPools(MergeEdits(poolsBefore, engine.GetAllPools(), pools));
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
    if (const unsigned cores = after.MaxCores()) {
        LimitChange(before, after, p_UseCores, cores);
        LimitChange(before, after, p_RestrictedCores, cores - 1);
    }
    for (const char* const name : Settings()) {
        Value value = OwnValue(after, name);
        if (value == OwnValue(before, name))
            continue;
        Changes& changes = m_Changes[id];
        changes.settings[name] = std::move(value);
        if (const auto record = EngineList::FindEngine(id); record && String(name) == p_Pools)
            changes.poolsBefore = record->GetAllPools();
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
        for (const char* const name : Settings())
            engine.Set(name, source.Get(name));
    });
    SetAllOptions(to, GetAllOptions(from));
}

void EngineEdits::Reset(const UID& id)
{
    Change(id, [](Engine& engine) {
        for (const char* const name : Settings())
            engine.Clear(name);
    });
    SetAllOptions(id, {});
}

bool EngineEdits::IsDefault(const UID& id) const
{
    const Engine engine = GetEngine(id);
    return GetAllOptions(id).empty()
        && std::ranges::none_of(Settings(), [&](const char* name) { return engine.Has(name); });
}

void EngineEdits::RemovePool(const UID& pool)
{
    for (const auto& [id, changes] : m_Changes) {
        const auto pools = changes.settings.find(p_Pools);
        if (pools != changes.settings.end() && pools->second)
            Change(id, [&pool](Engine& engine) { engine.RemovePool(pool); });
    }
}

void EngineEdits::SendOptions(const UID& id, const UID& product) const
{
    const OptionMap options = GetOptions(id, product);
    const ProductOptions& recorded = RecordedOptions(id);
    const auto before = recorded.find(product);
    if (options == (before == recorded.end() ? OptionMap() : before->second))
        return;
    const auto message = EngineOptionsMsg::Create();
    message->AddEngine(id);
    message->AddOptions(product, options);
    Messenger::Send(message);
}

void EngineEdits::Send(const vector<UID>& engines)
{
    vector<UID> edited = engines;
    std::erase_if(edited, [this](const UID& id) { // or removed from the farm
        return !m_Changes.contains(id) || !EngineList::FindEngine(id);
    });
    set<UID> products;
    for (const UID& id : edited) {
        for (const auto& [product, options] : m_Changes.at(id).options)
            products.insert(product);
        const Engine engine = GetEngine(id);
        const std::shared_ptr<EngineInfo> record = EngineList::FindEngine(id);
        const bool changed = std::ranges::any_of(Settings(), [&](const char* name) {
            return OwnValue(engine, name) != OwnValue(*record, name);
        });
        if (changed) {
            const auto message = EngineMsg::Create();
            message->Fill(engine);
            Messenger::Send(message);
        }
    }
    for (const UID& product : products) {
        for (const UID& id : edited)
            SendOptions(id, product);
    }
    m_Changes.clear();
}

void SendDefaultEngine(const Engine& engine, const ProductOptions& options)
{
    CommonEngine settings;
    for (const char* const name : Settings()) {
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
