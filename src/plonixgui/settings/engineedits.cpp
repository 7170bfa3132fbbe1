#include "settings/engineedits.h"

#include <algorithm>
#include <ranges>

#include <plonix/enginemessages.h>
#include <plonix/enginevalues.h>
#include <plonix/jobfactory.h>
#include <plonix/messenger.h>
#include <plonix/product.h>
#include <plonix/secrets.h>
#include <plonix/stringhelpers.h>
#include <zelk/inifile.h>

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

/// An engine that has left the farm has no values.
Engine GetLatestEngine(const UID& id)
{
    const std::shared_ptr<EngineInfo> record = EngineList::FindEngine(id);
    return record ? record->GetLatestEngine() : Engine();
}

ProductOptions GetLatestOptions(const UID& id)
{
    const std::shared_ptr<EngineInfo> record = EngineList::FindEngine(id);
    return record ? record->GetLatestOptions() : ProductOptions();
}

void LimitChange(const Engine& before, Engine& after, const char* name, unsigned highest)
{
    const EngineValue value = GetOwnValue(after, name);
    if (value && value->Uint() > highest && value != GetOwnValue(before, name))
        after.Set(name, std::to_string(highest));
}

// Settings with several parts, which others can change independently

String MergeLists(const String& before, const String& edited, const String& current)
{
    const auto split = [](const String& list) { return SplitAndTrim(list, ","); };
    return JoinStrings(MergeEdits(split(before), split(edited), split(current)), ",");
}

String MergeTimes(const String& before, const String& edited, const String& current)
{
    if (before.Empty() || edited.Empty() || current.Empty())
        return edited;
    const auto choose = [](const String& old, const String& typed, const String& now) {
        return typed == old ? now : typed;
    };
    return choose(before.LeftFirst("-"), edited.LeftFirst("-"), current.LeftFirst("-")) + "-"
        + choose(before.RightFirst("-"), edited.RightFirst("-"), current.RightFirst("-"));
}

/// Returns `current` with the edit that changed `before`.
EngineValue MergeSetting(const String& name, const EngineValue& before, const EngineValue& edited,
                         const EngineValue& current)
{
    if (!edited || before == current)
        return edited;
    const String inherited = CommonEngine::GetDefault().Get(name);
    const auto merge = [&](auto function) {
        return function(before.value_or(inherited), *edited, current.value_or(inherited));
    };
    if (name == p_Pools || name == p_DisableProducts || name == p_RestrictedDays)
        return merge(MergeLists);
    return name == p_RestrictedTimes ? merge(MergeTimes) : edited;
}

}

// Reading

Engine EngineEdits::GetEngine(const UID& id) const
{
    Engine engine = GetLatestEngine(id);
    if (const auto unsent = m_Unsent.find(id); unsent != m_Unsent.end()) {
        for (const auto& [name, edit] : unsent->second.settings) {
            const EngineValue current = GetOwnValue(engine, name);
            SetOwnValue(engine, name, MergeSetting(name, edit.before, edit.value, current));
        }
    }
    return engine;
}

OptionMap EngineEdits::GetOptions(const UID& id, const UID& product) const
{
    OptionMap options = GetLatestOptions(id)[product];
    const auto unsent = m_Unsent.find(id);
    if (unsent != m_Unsent.end() && unsent->second.options.contains(product)) {
        for (const auto& [name, edit] : unsent->second.options.at(product)) {
            if (edit.value)
                options[name] = *edit.value;
            else
                options.erase(name);
        }
    }
    return options;
}

ProductOptions EngineEdits::GetAllOptions(const UID& id) const
{
    ProductOptions all = GetLatestOptions(id);
    if (const auto unsent = m_Unsent.find(id); unsent != m_Unsent.end()) {
        for (const auto& [product, options] : unsent->second.options)
            all[product] = GetOptions(id, product);
    }
    std::erase_if(all, [](const auto& options) { return options.second.empty(); });
    return all;
}

// Editing

void EngineEdits::Change(const UID& id, const std::function<void(Engine&)>& change)
{
    Change(id, change, GetEngine(id));
}

void EngineEdits::Change(const UID& id, const std::function<void(Engine&)>& change,
                         const Engine& shown)
{
    Engine before = shown;
    before.ConformDefaults();
    Engine after = before;
    change(after);
    if (const unsigned cores = after.MaxCores()) {
        LimitChange(before, after, p_UseCores, cores);
        LimitChange(before, after, p_RestrictedCores, cores - 1);
    }
    after.ConformDefaults(); // such as a field that was emptied, if the default is empty too

    const Engine recorded = GetLatestEngine(id);
    const Engine current = GetEngine(id);
    for (const char* const name : Settings()) {
        const EngineValue old = GetOwnValue(before, name);
        const EngineValue value = GetOwnValue(after, name);
        if (value != old) {
            m_Unsent[id].settings[name] = {
                MergeSetting(name, old, value, GetOwnValue(current, name)),
                GetOwnValue(recorded, name)};
        }
    }
}

void EngineEdits::SetOption(const UID& id, const UID& product, const String& name,
                            const String& value)
{
    const auto info = JobFactory::GetProduct(product);
    const bool isDefault = info && info->IsDefaultParam(name, value);
    m_Unsent[id].options[product][name].value = isDefault ? EngineValue() : EngineValue(value);
}

void EngineEdits::SetAllOptions(const UID& id, const ProductOptions& options)
{
    for (const auto& [product, current] : GetAllOptions(id)) {
        for (const auto& [name, value] : current) {
            if (JobFactory::GetProduct(product))
                m_Unsent[id].options[product][name].value = std::nullopt;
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
    for (const auto& [id, edits] : m_Unsent) {
        const auto pools = edits.settings.find(p_Pools);
        if (pools != edits.settings.end() && pools->second.value)
            Change(id, [&pool](Engine& engine) { engine.RemovePool(pool); });
    }
}

// Sending

void EngineEdits::SendSettings(const UID& id)
{
    const Engine before = GetLatestEngine(id);
    const Engine engine = GetEngine(id);
    const bool changed = std::ranges::any_of(m_Unsent.at(id).settings, [&](const auto& edit) {
        return GetOwnValue(engine, edit.first) != GetOwnValue(before, edit.first);
    });
    if (changed)
        EngineList::SendEngine(engine);
}

void EngineEdits::SendOptions(const UID& id, const UID& product)
{
    const OptionMap options = GetOptions(id, product);
    if (options != GetLatestOptions(id)[product])
        EngineList::SendOptions({id}, product, options);
}

vector<UID> EngineEdits::Send(const vector<UID>& engines)
{
    vector<UID> edited;
    vector<UID> removed;
    for (const UID& id : engines) {
        if (m_Unsent.contains(id))
            (EngineList::FindEngine(id) ? edited : removed).push_back(id);
    }
    set<UID> products;
    for (const UID& id : edited) {
        for (const auto& [product, options] : m_Unsent.at(id).options)
            products.insert(product);
        SendSettings(id);
    }
    for (const UID& product : products) {
        for (const UID& id : edited)
            SendOptions(id, product);
    }
    for (auto& [id, edits] : std::exchange(m_Unsent, {})) {
        m_Sent[id].settings.merge(edits.settings);
        for (auto& [product, options] : edits.options)
            m_Sent[id].options[product].merge(options);
    }
    return removed;
}

void EngineEdits::OnDisconnected()
{
    for (auto& [id, edits] : std::exchange(m_Sent, {})) {
        const std::shared_ptr<EngineInfo> record = EngineList::FindEngine(id);
        if (!record)
            continue;
        // An unsent edit of the same value started from one that may be lost.
        for (const auto& [name, values] : record->SentSettings()) {
            if (edits.settings.contains(name)) {
                Edit& unsent = m_Unsent[id].settings.try_emplace(name, values.back()).first->second;
                unsent.before = values.front();
            }
        }
        for (const auto& [product, options] : record->SentOptions()) {
            for (const auto& [name, values] : options) {
                if (edits.options[product].contains(name))
                    m_Unsent[id].options[product].try_emplace(name, values.back());
            }
        }
    }
}

void SendDefaultEngine(const Engine& engine, const ProductOptions& options)
{
    CommonEngine settings;
    for (const char* const name : Settings()) {
        if (const EngineValue value = GetOwnValue(engine, name))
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

void SaveEngineFile(const Path& path, const Engine& engine, const ProductOptions& options)
{
    const bool holdsSecret = std::ranges::any_of(options, [](const auto& values) {
        const auto product = JobFactory::GetProduct(values.first);
        return std::ranges::any_of(values.second, [&](const auto& option) {
            return !option.second.Empty() && IsSecret(option.first, product.get());
        });
    });
    IniFile file;
    engine.ToEngineINI(file, options);
    file.Save(path, holdsSecret ? 0600 : 0);
}

}
