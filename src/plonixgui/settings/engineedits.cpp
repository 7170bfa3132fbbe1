#include "settings/engineedits.h"

#include <algorithm>
#include <ranges>

#include <plonix/engineevents.h>
#include <plonix/enginemessages.h>
#include <plonix/enginevalues.h>
#include <plonix/jobfactory.h>
#include <plonix/messenger.h>
#include <plonix/product.h>
#include <plonix/stringhelpers.h>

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

EngineEdits::Value OwnValue(const Engine& engine, const String& name)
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

EngineEdits::Value FindOption(const OptionMap& options, const String& name)
{
    const auto found = options.find(name);
    return found == options.end() ? std::nullopt : EngineEdits::Value(found->second);
}

void SetOrErase(OptionMap& options, const String& name, const EngineEdits::Value& value)
{
    if (value)
        options[name] = *value;
    else
        options.erase(name);
}

/// Ends the edits that the master has reported, and those that somebody else has replaced.
void EndReported(auto& edits, auto getReported)
{
    for (auto& [name, values] : edits)
        values.erase(values.begin(), std::ranges::find(values, getReported(name)));
    std::erase_if(edits, [](const auto& edit) { return edit.second.size() <= 1; });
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
EngineEdits::Value MergeSetting(const String& name, const EngineEdits::Value& before,
                                const EngineEdits::Value& edited, const EngineEdits::Value& current)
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

EngineEdits::EngineEdits()
{
    EngineUpdatedEvt::AddHandler(this, [this](EngineUpdatedEvt& event) { OnReport(event.ID()); });
    EngineOptionsMsg::s_Signal.Connect(this, [this](auto& message) {
        for (const UID& engine : message->m_Engines)
            OnReport(engine);
    });
}

EngineEdits::~EngineEdits()
{
    DisconnectAll();
}

// Reading

Engine EngineEdits::GetSentEngine(const UID& id) const
{
    Engine engine;
    if (const std::shared_ptr<EngineInfo> record = EngineList::FindEngine(id))
        engine.Clone(*record);
    if (const auto sent = m_Sent.find(id); sent != m_Sent.end()) {
        for (const auto& [name, values] : sent->second.settings)
            SetOwnValue(engine, name, values.back());
    }
    return engine;
}

Engine EngineEdits::GetEngine(const UID& id) const
{
    Engine engine = GetSentEngine(id);
    if (const auto unsent = m_Unsent.find(id); unsent != m_Unsent.end()) {
        for (const auto& [name, edit] : unsent->second.settings) {
            const Value current = OwnValue(engine, name);
            SetOwnValue(engine, name, MergeSetting(name, edit.before, edit.value, current));
        }
    }
    return engine;
}

OptionMap EngineEdits::GetSentOptions(const UID& id, const UID& product) const
{
    const ProductOptions& recorded = RecordedOptions(id);
    const auto found = recorded.find(product);
    OptionMap options = found == recorded.end() ? OptionMap() : found->second;
    const auto sent = m_Sent.find(id);
    if (sent != m_Sent.end() && sent->second.options.contains(product)) {
        for (const auto& [name, values] : sent->second.options.at(product))
            SetOrErase(options, name, values.back());
    }
    return options;
}

OptionMap EngineEdits::GetOptions(const UID& id, const UID& product) const
{
    OptionMap options = GetSentOptions(id, product);
    const auto unsent = m_Unsent.find(id);
    if (unsent != m_Unsent.end() && unsent->second.options.contains(product)) {
        for (const auto& [name, edit] : unsent->second.options.at(product))
            SetOrErase(options, name, edit.value);
    }
    return options;
}

ProductOptions EngineEdits::GetAllOptions(const UID& id) const
{
    ProductOptions all = RecordedOptions(id);
    const auto add = [&](const auto& edits) {
        if (const auto found = edits.find(id); found != edits.end()) {
            for (const auto& [product, options] : found->second.options)
                all[product] = GetOptions(id, product);
        }
    };
    add(m_Sent);
    add(m_Unsent);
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

    const Engine recorded = GetSentEngine(id);
    const Engine current = GetEngine(id);
    for (const char* const name : Settings()) {
        const Value old = OwnValue(before, name);
        const Value value = OwnValue(after, name);
        if (value != old) {
            m_Unsent[id].settings[name] = {MergeSetting(name, old, value, OwnValue(current, name)),
                                           OwnValue(recorded, name)};
        }
    }
}

void EngineEdits::SetOption(const UID& id, const UID& product, const String& name,
                            const String& value)
{
    const auto info = JobFactory::GetProduct(product);
    const bool isDefault = info && info->IsDefaultParam(name, value);
    m_Unsent[id].options[product][name].value = isDefault ? Value() : Value(value);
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
    const Engine before = GetSentEngine(id);
    const Engine engine = GetEngine(id);
    bool changed = false;
    for (const auto& [name, edit] : m_Unsent.at(id).settings) {
        if (OwnValue(engine, name) == OwnValue(before, name))
            continue;
        changed = true;
        Sent& values = m_Sent[id].settings[name];
        if (values.empty())
            values.push_back(OwnValue(before, name));
        values.push_back(OwnValue(engine, name));
    }
    if (!changed)
        return;
    const auto message = EngineMsg::Create();
    message->Fill(engine);
    Messenger::Send(message);
}

void EngineEdits::SendOptions(const UID& id, const UID& product)
{
    const auto unsent = m_Unsent.at(id).options.find(product);
    if (unsent == m_Unsent.at(id).options.end())
        return;
    const OptionMap before = GetSentOptions(id, product);
    const OptionMap options = GetOptions(id, product);
    if (options == before)
        return;
    for (const auto& [name, edit] : unsent->second) {
        const Value old = FindOption(before, name);
        if (edit.value == old)
            continue;
        Sent& values = m_Sent[id].options[product][name];
        if (values.empty())
            values.push_back(old);
        values.push_back(edit.value);
    }
    const auto message = EngineOptionsMsg::Create();
    message->AddEngine(id);
    message->AddOptions(product, options);
    Messenger::Send(message);
}

void EngineEdits::Send(const vector<UID>& engines)
{
    vector<UID> edited = engines;
    std::erase_if(edited, [this](const UID& id) { // or removed from the farm
        return !m_Unsent.contains(id) || !EngineList::FindEngine(id);
    });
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
    m_Unsent.clear();
}

void EngineEdits::OnReport(const UID& id)
{
    const auto sent = m_Sent.find(id);
    const std::shared_ptr<EngineInfo> record = EngineList::FindEngine(id);
    if (sent == m_Sent.end() || !record)
        return;
    EndReported(sent->second.settings, [&](const String& name) { return OwnValue(*record, name); });
    for (auto& [product, edits] : sent->second.options) {
        const auto found = record->Options().find(product);
        const OptionMap options = found == record->Options().end() ? OptionMap() : found->second;
        EndReported(edits, [&](const String& name) { return FindOption(options, name); });
    }
}

void EngineEdits::OnDisconnected()
{
    for (const auto& [id, edits] : std::exchange(m_Sent, {})) {
        for (const auto& [name, values] : edits.settings)
            m_Unsent[id].settings.try_emplace(name, Unsent{values.back(), values.front()});
        for (const auto& [product, options] : edits.options) {
            for (const auto& [name, values] : options)
                m_Unsent[id].options[product].try_emplace(name, Unsent{values.back(), {}});
        }
    }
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
